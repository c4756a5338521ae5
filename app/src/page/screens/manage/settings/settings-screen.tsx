/*
 * Lays out the pharmacy's settings in lines, each with its own sign of saving. Once the settings
 * are read, Settings keeps them through useSettings, which sends each change as a request; after a
 * save the lost changes are read again and the screen's owner is told. PCs and pharmacists are
 * read apart from the settings, so what depends on them fills in later. A link can ask for one
 * question, which is kept in the screen memory until its line is there.
 */
import { COVER_TARGET_MAX_DAYS } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import { type RowOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { ChoicesField } from '../../../kit/inputs/choices.tsx'
import { CheckField, SelectField } from '../../../kit/inputs/field.tsx'
import { HelpLine } from '../../../kit/inputs/help-line.tsx'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { NumberSetting } from '../../../kit/inputs/number-setting.tsx'
import { SettingLine, useSettings } from '../../../kit/inputs/setting-line.tsx'
import { hasSeveralPcs, usePcsList } from '../../../kit/reads/pcs-list.ts'
import { ReadFailed, ReadPlace } from '../../../kit/reads/read-place.tsx'
import { useScreenMemory } from '../../../kit/reads/screen-memory.ts'
import { type Read, useRead } from '../../../kit/reads/use-read.ts'
import type { ScreenProps } from '../../screen-props.ts'
import { SETTINGS_QUESTION } from '../../views.ts'
import { choicesOf, PAYMENT_LAYOUT_TEXTS, type PharmacySettings, RECEIPT_PRINTING_TEXTS } from './choice-texts.ts'
import { LostSettingChanges } from './lost-setting-changes.tsx'
import { MainPcChoice } from './main-pc-choice.tsx'
import { PaymentLayoutSketch } from './payment-layout-sketch.tsx'
import { ReceiptDetails } from './receipt-details.tsx'
import { TaxRegistrationSettings } from './tax-registration.tsx'
import './settings.css'

const { execute, query } = writerClient

/** The settings of the pharmacy. Each is saved by itself, as soon as it is changed. */
export const SettingsScreen = ({ onChanged }: ScreenProps) => {
  const read = useRead(() => query({ type: 'pharmacySettings' }))
  return (
    <section className="side-ground one-side settings">
      <header>
        <h1>{t('settings.title')}</h1>
        <p className="intro">{t('settings.intro')}</p>
      </header>
      <ReadPlace read={read}>
        {settings => <Settings read={settings} refresh={read.refresh} onSaved={() => onChanged('counter')} />}
      </ReadPlace>
      <HelpLine />
    </section>
  )
}

/** The lost changes, without those of settings that an owner has changed since. */
const stillInForce = (changes: readonly RowOf<'lostChanges'>[], values: PharmacySettings) => {
  // Lost changes name a setting with the prefix `pharmacy.`, while the values have bare names, so
  // the prefix is added before comparing.
  const now = new Map(Object.entries(values).map(([name, value]) => [`pharmacy.${name}`, value]))
  // If 21 was kept and the setting is still 21, the change is listed. Once it has been set to 30,
  // an owner has decided and the change drops out.
  return changes.filter(({ setting, kept }) => now.get(setting) === kept.value)
}

interface SettingsProps {
  read: PharmacySettings
  refresh: () => Promise<boolean>
  onSaved: () => void
}

const Settings = ({ read, refresh, onSaved }: SettingsProps) => {
  // This read and the next don't hold up the settings: until they have a value, an empty list
  // stands in for it.
  const lost = useRead(() => query({ type: 'lostChanges', subject: 'pharmacy' }))
  const pharmacists = useRead(() => query({ type: 'pharmacists' }))
  const settings = useSettings(read, {
    // Sends just the settings that were changed, so a save doesn't write back the others as this
    // page last read them.
    save: changes => execute({ type: 'setPharmacySettings', ...changes }),
    refresh,
    // A save can settle a lost change, so these are read again. The read isn't waited for, and the
    // owner of the screen hears of the save at once.
    onSaved: () => {
      void lost.refresh()
      onSaved()
    },
  })
  const { values, busy } = settings
  // The text is 'true' or 'false', and so changes whenever a save starts or ends.
  const pcs = usePcsList(String(busy))
  // Each group of settings gets a line of its own, so that a save shows at the group it belongs
  // to.
  const till = settings.line('till')
  const payment = settings.line('payment')
  const medicines = settings.line('medicines')
  const stock = settings.line('stock')
  const receipts = settings.line('receipts')
  const mainPc = settings.line('mainPc')
  // The question that a link asked for, or null once it has been shown.
  const [question, goTo] = useScreenMemory(SETTINGS_QUESTION)
  /**
   * Scrolls to the question that a link led to, as soon as its line is there. The line of the Main PC comes after the others.
   */
  const whenAsked = (of: typeof question) => (line: HTMLElement | null) => {
    // React calls a ref with null when the line goes away, and calls a new ref function again
    // after a render. Both calls have to pass without scrolling.
    if (!line || of !== question) return
    // Marks the line in the page as the one that the link led to. The mark stays when the question
    // is cleared below.
    line.dataset.ledTo = ''
    line.scrollIntoView()
    // Focuses the first box that isn't a radio button, or the checked one among radio buttons, so
    // that an unchecked choice doesn't get the focus. preventScroll keeps the place that
    // scrollIntoView has just set.
    line.querySelector<HTMLElement>('input:not([type="radio"]), input:checked')?.focus({ preventScroll: true })
    // Forgets the question. Otherwise a later render would scroll the page back to it and take the
    // focus away from where the owner is working.
    goTo(null)
  }

  return (
    <>
      <LostSettingChanges
        changes={stillInForce(lost.value ?? [], values)}
        pcs={pcs}
        pharmacists={pharmacists.value ?? []}
      />
      <SettingLine title={t('settings.till')} saving={till.saving}>
        <CheckField
          label={t('settings.splitTill')}
          help={t('settings.splitTillHelp')}
          {...till.box('splitTillAtHandover')}
        />
      </SettingLine>
      <SettingLine title={t('settings.payment')} saving={payment.saving}>
        <ChoicesField
          label={t('settings.paymentLayout')}
          choices={choicesOf(PAYMENT_LAYOUT_TEXTS).map(layout => ({
            value: layout,
            name: t(PAYMENT_LAYOUT_TEXTS[layout].name),
            help: t(PAYMENT_LAYOUT_TEXTS[layout].help),
            aside: <PaymentLayoutSketch layout={layout} />,
          }))}
          {...payment.box('paymentLayout')}
        />
        <p className="key-hint">
          <Icon name="keyboard" size={16} />
          {t('settings.layoutKeys')}
        </p>
      </SettingLine>
      <SettingLine title={t('settings.medicines')} saving={medicines.saving}>
        <Superintendent pharmacists={pharmacists} box={medicines.box('superintendentPharmacistId')} />
        <CheckField
          label={t('settings.requirePharmacist')}
          help={t('settings.requirePharmacistHelp')}
          {...medicines.box('requirePharmacistForClassA')}
        />
      </SettingLine>
      <SettingLine title={t('settings.stock')} saving={stock.saving}>
        <NumberSetting
          label={t('settings.coverTarget')}
          unit={t('settings.coverTargetUnit')}
          help={t('settings.coverTargetHelp')}
          value={values.coverTargetDays}
          min={1}
          max={COVER_TARGET_MAX_DAYS}
          onSave={coverTargetDays => stock.change({ coverTargetDays })}
        />
      </SettingLine>
      <SettingLine ref={whenAsked('receipts')} title={t('settings.receipts')} saving={receipts.saving}>
        <ReceiptDetails settings={values} onSave={receipts.change} />
        <ChoicesField
          label={t('settings.receiptPrinting')}
          choices={choicesOf(RECEIPT_PRINTING_TEXTS).map(printing => ({
            value: printing,
            name: t(RECEIPT_PRINTING_TEXTS[printing].name),
            help: t(RECEIPT_PRINTING_TEXTS[printing].help),
          }))}
          {...receipts.box('receiptPrinting')}
        />
        <p className="key-hint">
          <Icon name="printer" size={16} />
          {t('settings.receiptHardware')}
        </p>
      </SettingLine>
      <TaxRegistrationSettings />
      {pcs && hasSeveralPcs(pcs) && (
        <SettingLine ref={whenAsked('mainPc')} title={t('settings.mainPc.title')} saving={mainPc.saving}>
          <p className="help">{t('settings.mainPc.help')}</p>
          <MainPcChoice list={pcs} box={mainPc.box('mainPc')} />
        </SettingLine>
      )}
    </>
  )
}

interface SuperintendentProps {
  /**
   * The whole read is passed, not just its value, because ReadFailed needs it to show a failure
   * below the field.
   */
  pharmacists: Read<RowOf<'pharmacists'>[]>
  box: { value: string | null; readOnly: boolean; onChange: (staffMemberId: string | null) => void }
}

/**
 * Chooses the superintendent from the registered pharmacists. The field works with text, so ''
 * stands for nobody and is turned back into null on a change. It is disabled until the pharmacists
 * are known, and a pharmacist whose registration has expired is listed but can't be picked.
 */
const Superintendent = ({ pharmacists, box: { value, readOnly, onChange } }: SuperintendentProps) => {
  const known = pharmacists.value
  // With 'kofi' saved and just 'ama' known, this adds a disabled option for 'kofi'. The field can
  // then show that someone is set who is no longer in the list, without offering that person
  // again.
  const gone = known && value !== null && !known.some(({ staffMemberId }) => staffMemberId === value)
  return (
    <>
      <SelectField
        label={t('settings.superintendent')}
        help={t(known?.length === 0 ? 'settings.superintendentNoPharmacists' : 'settings.superintendentHelp')}
        value={known ? (value ?? '') : ''}
        options={[
          { value: '', label: known ? t('settings.superintendentNone') : '' },
          ...(gone ? [{ value, label: t('settings.superintendentGone'), disabled: true }] : []),
          ...(known ?? []).map(({ staffMemberId, name, registration: { number, state } }) => ({
            value: staffMemberId,
            label: t('settings.superintendentOption', { name, number }),
            disabled: state === 'expired',
          })),
        ]}
        disabled={!known}
        readOnly={readOnly}
        onChange={staffMemberId => onChange(staffMemberId || null)}
      />
      <ReadFailed read={pharmacists} />
    </>
  )
}
