/*
 * Edits the three texts as one form with its own button, so that they are saved together and not
 * with each key. The boxes start from the saved settings, the form tracks which of them differ,
 * and just those go to onSave. What was typed is dropped once saving has worked, and the boxes
 * then follow the settings again.
 */
import { PHARMACY_ADDRESS_MAX, PHARMACY_NAME_MAX, PHARMACY_PHONE_MAX } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import { Field } from '../../../kit/inputs/field.tsx'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import { useForm } from '../../../kit/inputs/use-form.ts'
import type { PharmacySettings } from './choice-texts.ts'

interface ReceiptDetailsProps {
  settings: PharmacySettings
  /** Saves the details, and answers whether that worked. */
  onSave: (details: Partial<PharmacySettings>) => Promise<boolean>
}

/** The pharmacy's name, address and phone at the top of each receipt. */
export const ReceiptDetails = ({ settings, onSave }: ReceiptDetailsProps) => {
  // Boxes hold text, so a detail that isn't set becomes an empty string. Saving turns it back into
  // null.
  const read = {
    pharmacyName: settings.pharmacyName ?? '',
    pharmacyAddress: settings.pharmacyAddress ?? '',
    pharmacyPhone: settings.pharmacyPhone ?? '',
  }
  const form = useForm(read, { meanwhile: 'othersGoOn' })
  const typed = Object.entries(form.changed)
  const save = () => {
    // Clearing the phone and leaving the rest alone sends just { pharmacyPhone: null }, so the
    // other details aren't written again.
    const details = Object.fromEntries(typed.map(([name, text]) => [name, text || null]))
    // The button is only marked with aria-disabled, which doesn't stop a click or Enter from
    // submitting. This check does, when nothing has changed.
    if (typed.length === 0) return
    // If onSave answers false, forget isn't called and the typed text stays for another try.
    form.send(
      () => onSave(details),
      saved => saved && form.forget(),
    )
  }
  return (
    <form
      className="settings-details"
      ref={form.formRef}
      onSubmit={event => {
        // Otherwise the browser would submit the form itself and load the page anew.
        event.preventDefault()
        save()
      }}
    >
      <p className="help">{t('settings.detailsHelp')}</p>
      <Field label={t('settings.pharmacyName')} maxLength={PHARMACY_NAME_MAX} {...form.box('pharmacyName')} />
      <div className="side-by-side">
        <Field
          label={t('settings.pharmacyAddress')}
          maxLength={PHARMACY_ADDRESS_MAX}
          {...form.box('pharmacyAddress')}
        />
        <Field label={t('settings.pharmacyPhone')} maxLength={PHARMACY_PHONE_MAX} {...form.box('pharmacyPhone')} />
      </div>
      <div className="buttons">
        <button type="submit" className="button" aria-disabled={form.busy || typed.length === 0}>
          {t('settings.saveDetails')}
        </button>
        {form.problem && <ErrorLine>{form.problem}</ErrorLine>}
      </div>
    </form>
  )
}
