/*
 * Shows whether the pharmacy is registered for VAT and lets that be changed. The stored record is
 * read once for display, and formOf turns it into plain form values. TaxForm keeps what is typed
 * and hands only the changed fields to the `tax` setting line, whose save lays them over a freshly
 * queried record and writes all three fields together. The day in the form follows the yes or no
 * answer until someone types another day.
 */
import { isBlank, tinOf } from '@corvessa/domain-core/rules'
import type { SyntheticEvent } from 'react'
import { levyName } from '../../../../shared/paper-words.ts'
import { t } from '../../../../shared/texts/index.ts'
import { type AnswerOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { useToday } from '../../../kit/formats/clock.ts'
import { LEVIES, TIME_ZONE } from '../../../kit/formats/country.ts'
import { formatDay, formatDayAt } from '../../../kit/formats/days.ts'
import { percent } from '../../../kit/formats/money.ts'
import { ChoicesField } from '../../../kit/inputs/choices.tsx'
import { DayField, Field } from '../../../kit/inputs/field.tsx'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import { refuseForm } from '../../../kit/inputs/sending.ts'
import { SettingLine, useSettings } from '../../../kit/inputs/setting-line.tsx'
import { useForm } from '../../../kit/inputs/use-form.ts'
import { ReadPlace } from '../../../kit/reads/read-place.tsx'
import { useRead } from '../../../kit/reads/use-read.ts'

const { query, execute } = writerClient

type Registration = AnswerOf<'taxRegistration'>

const TIN_TYPED_MAX = 30

/**
 * With no record, the form starts as not registered, without a TIN, from today. A null TIN becomes
 * an empty string for the text box; save turns a blank one back into null.
 */
const formOf = (standing: Registration, today: string) => ({
  vatRegistered: standing?.vatRegistered ?? false,
  tin: standing?.tin ?? '',
  from: standing?.from ?? today,
})

/** Whether the pharmacy charges tax. The form sends only what was changed in it. */
export const TaxRegistrationSettings = () => {
  // The answer sits inside an object, so that a pharmacy with no record (standing is null) can be
  // told from a read that has no value yet.
  const read = useRead(async () => ({ standing: await query({ type: 'taxRegistration' }) }))
  const today = useToday(TIME_ZONE)
  const settings = useSettings(formOf(read.value?.standing ?? null, today), {
    save: async changes => {
      // The record is queried again just before the write, because the command carries all three
      // fields. If only the TIN was changed here, vatRegistered and from are sent as they are
      // stored now, not as they were when the screen was drawn.
      const now = formOf(await query({ type: 'taxRegistration' }), today)
      const { vatRegistered, tin, from } = { ...now, ...changes }
      return execute({ type: 'setTaxRegistration', vatRegistered, tin: tin.trim() || null, from })
    },
    refresh: read.refresh,
  })
  const tax = settings.line('tax')
  return (
    <SettingLine title={t('settings.tax.title')} saving={tax.saving}>
      <p className="help">{t('settings.tax.lead')}</p>
      <ReadPlace read={read}>
        {now => (
          <>
            <Standing registration={now.standing} />
            <TaxForm registration={settings.values} today={today} onSave={tax.change} />
          </>
        )}
      </ReadPlace>
      <p className="key-hint">
        <Icon name="download" size={16} />
        {t('settings.tax.export')}
      </p>
    </SettingLine>
  )
}

const Standing = ({ registration }: { registration: Registration }) => (
  <div>
    <p className="settings-standing">
      <Icon name="receipt" size={16} />
      <b>{standingText(registration)}</b>
    </p>
    {registration && (
      <p className="help">
        {registration.byName === null
          ? t('settings.tax.fromSignup')
          : t('settings.tax.setBy', {
              name: registration.byName,
              date: formatDayAt(registration.setAt, TIME_ZONE),
            })}
      </p>
    )}
  </div>
)

const standingText = (registration: Registration): string => {
  if (!registration) return t('settings.tax.notRegistered')
  const { vatRegistered, tin, from } = registration
  const date = formatDay(from)
  // Registered wording needs both the answer yes and a TIN, since the text shows the number. Any
  // other record gets the not-registered text with its day.
  return vatRegistered && tin !== null
    ? t('settings.tax.registered', { date, tin })
    : t('settings.tax.notRegisteredFrom', { date })
}

/**
 * The total adds up the raw rates and is formatted once, so rounding in the single rates doesn't
 * build up in it.
 */
const taxRatesText = (): string =>
  t('settings.tax.rates', {
    rates: LEVIES.map(({ code, rate }) => t('settings.tax.rate', { name: levyName(code), rate: percent(rate) })).join(
      t('list.separator'),
    ),
    total: percent(LEVIES.reduce((sum, { rate }) => sum + rate, 0)),
  })

interface TaxFormProps {
  registration: { vatRegistered: boolean; tin: string; from: string }
  today: string
  onSave: (changes: Partial<TaxFormProps['registration']>) => Promise<boolean>
}

const TaxForm = ({ registration, today, onSave }: TaxFormProps) => {
  const form = useForm(registration, { meanwhile: 'othersGoOn' })
  const { vatRegistered, tin, from } = form.typed
  // An empty box isn't marked as wrong while someone is still filling in the form; `ready` deals
  // with a TIN that is needed but missing.
  const wrongTin = !isBlank(tin) && tinOf(tin) === null
  /** The day that the form proposes: another answer than before holds from today. */
  const dayOf = (answer: boolean) => (answer === registration.vatRegistered ? registration.from : today)
  // Something must have changed, a typed TIN must be well formed, and a yes needs a TIN. Switching
  // from no to yes with the TIN box empty is a change, but it can't be saved yet.
  const ready = Object.keys(form.changed).length > 0 && !wrongTin && !(vatRegistered && isBlank(tin))
  const save = (event: SyntheticEvent) => {
    event.preventDefault()
    // The button is only aria-disabled, which doesn't stop a click or the Enter key from
    // submitting, so the check is needed here too.
    if (!ready) return
    // What was typed is forgotten only when onSave answers true. After a save that didn't go
    // through, it stays in the form for another try.
    form.send(
      async () => {
        // `ready` doesn't look at the day, so an empty one is refused here, at its own box, before
        // anything is handed to onSave.
        if (from === '') refuseForm(t('date.doesNotExist'), 'from')
        return onSave(form.changed)
      },
      saved => saved && form.forget(),
    )
  }
  return (
    <form className="settings-details" noValidate ref={form.formRef} onSubmit={save}>
      <ChoicesField
        label={t('settings.tax.question')}
        value={vatRegistered ? 'yes' : 'no'}
        choices={[
          { value: 'yes', name: t('settings.tax.yes'), help: t('settings.tax.yesHelp') },
          { value: 'no', name: t('settings.tax.no'), help: t('settings.tax.noHelp') },
        ]}
        onChange={answer => {
          const isYes = answer === 'yes'
          // The day moves with the answer only while it is still the proposed one. Say the record
          // is no from the 3rd and today is the 20th: choosing yes proposes the 20th, and going
          // back to no gives the 3rd again. A 15th typed by hand matches neither proposal and
          // stays.
          form.change({ vatRegistered: isYes, from: from === dayOf(vatRegistered) ? dayOf(isYes) : from })
        }}
        readOnly={form.busy}
      />
      <div className="side-by-side">
        <Field
          label={t('settings.tax.tin')}
          help={t('settings.tax.tinHelp')}
          problem={wrongTin && t('error.invalidTaxRegistration')}
          maxLength={TIN_TYPED_MAX}
          {...form.box('tin')}
        />
        <DayField label={t('settings.tax.from')} help={t('settings.tax.fromHelp')} {...form.box('from')} />
      </div>
      <p className="key-hint">
        <Icon name="sheet" size={16} />
        {taxRatesText()}
      </p>
      <div className="buttons">
        <button type="submit" className="button" aria-disabled={form.busy || !ready}>
          {t('settings.tax.save')}
        </button>
        {form.problem && <ErrorLine>{form.problem}</ErrorLine>}
      </div>
    </form>
  )
}
