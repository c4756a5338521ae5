/*
 * Shows a pharmacist's registration, and lets those who may record it change or clear it. Saving
 * goes through form.send: `save` merges the changes with the person as stored now and writes them,
 * then `finish` reports through onSaved. Clearing goes around the form and gives its write to
 * onSaved instead. In both cases the typed values are forgotten only once onSaved answers true.
 */
import { REGISTRATION_NUMBER_MAX } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { formatDay } from '../../../kit/formats/days.ts'
import { DayField, Field } from '../../../kit/inputs/field.tsx'
import { LockedLine } from '../../../kit/inputs/notice.tsx'
import { refuseForm } from '../../../kit/inputs/sending.ts'
import { useForm } from '../../../kit/inputs/use-form.ts'
import { type Person, readPerson } from '../../../kit/reads/staff-and-roles.ts'
import { StaffPartForm, type StaffPartProps } from './staff-form.tsx'
import { RegistrationTag } from './staff-tags.tsx'

const { execute } = writerClient

/** A pharmacist's registration. Only owners may change it. */
export const RegistrationPart = ({ mayRecord, ...part }: StaffPartProps & { mayRecord: boolean }) => {
  // Someone who may record gets the form even without a registration, so that a first one can be
  // entered. Others see the facts with a note that they are locked, or nothing at all if there are
  // none.
  const { pharmacistRegistration } = part.person
  if (mayRecord) return <RegistrationForm {...part} />
  if (!pharmacistRegistration) return null
  return (
    <section className="part">
      <h2>{t('registration.title')}</h2>
      <RegistrationFacts registration={pharmacistRegistration} />
      <LockedLine>{t('registration.ownerOnly')}</LockedLine>
    </section>
  )
}

const RegistrationFacts = ({ registration }: { registration: Person['pharmacistRegistration'] }) => {
  // Reached only from the form, because the read-only part isn't drawn without a registration.
  if (!registration) return <p className="help">{t('registration.help')}</p>
  const { number, expiry } = registration
  return (
    <p className="staff-registration">
      <RegistrationTag registration={registration} />{' '}
      {expiry === null
        ? t('registration.noExpiry', { number })
        : t('registration.validUntil', { number, date: formatDay(expiry) })}
    </p>
  )
}

const RegistrationForm = ({ person, busy, saidAt, onSaved }: StaffPartProps) => {
  const { staffMemberId, name, pharmacistRegistration: registration } = person
  // Missing values become empty strings for the boxes. boxOf ignores the code, so any refusal it
  // is asked about is shown at the number.
  const form = useForm(
    { number: registration?.number ?? '', expiry: registration?.expiry ?? '' },
    { otherProblem: 'error.staffOther', boxOf: () => 'number' },
  )
  const changed = Object.keys(form.changed).length > 0

  const save = async () => {
    if (form.typed.number.trim() === '') refuseForm(t('registration.numberNeeded'), 'number')
    // The person is read again, so that a box left alone here doesn't overwrite what was saved
    // elsewhere. If only the number was changed, the expiry is sent as it is stored now. If the
    // registration has been cleared meanwhile, the number falls back to the one in the form.
    const held = (await readPerson(staffMemberId))?.pharmacistRegistration
    const now = { number: held?.number ?? form.typed.number, expiry: held?.expiry ?? '', ...form.changed }
    // The expiry is optional, and an emptied day is sent as null.
    await execute({
      type: 'setPharmacistRegistration',
      staffMemberId,
      number: now.number.trim(),
      expiry: now.expiry || null,
    })
  }
  // Goes up by one after each successful clearing. Only the change matters, since it serves as the
  // key of the day field.
  const [cleared, setCleared] = useState(0)
  const finish = async () => {
    // No write is passed along, because `save` has already done it. If the answer is false, the
    // typed values stay in the form.
    if (await onSaved('registration', t('registration.saved', { name }))) form.forget()
  }
  const clear = async () => {
    const done = t('registration.cleared', { name })
    // Null for both fields is what clears the registration. `as const` keeps the type as a
    // literal, which the command needs to be recognised.
    const nothing = { type: 'setPharmacistRegistration', staffMemberId, number: null, expiry: null } as const
    // The write is handed over so that onSaved can run it. Stopping on false keeps the form as it
    // was when the clearing didn't go through.
    if (!(await onSaved('registration', done, () => execute(nothing)))) return
    form.forget()
    setCleared(times => times + 1)
  }

  // Without a registration, an untouched form is still sent on save, so that `save` can answer
  // that a number is needed. With one, an unchanged form sends nothing.
  return (
    <StaffPartForm
      form={form}
      title={t('registration.title')}
      said={saidAt('registration')}
      busy={busy}
      ready={changed}
      saveLabel={t('registration.save')}
      onSave={() => (changed || !registration) && form.send(save, () => void finish())}
      beside={
        registration && (
          <button
            type="button"
            className="button button-quiet"
            disabled={busy || form.busy}
            onClick={() => void clear()}
          >
            {t('registration.clear')}
          </button>
        )
      }
    >
      <RegistrationFacts registration={registration} />
      <Field
        label={t('registration.number')}
        placeholder={t('registration.numberPlaceholder')}
        maxLength={REGISTRATION_NUMBER_MAX}
        {...form.box('number')}
      />
      {/* The key draws the field anew, so that a date that was only half typed is cleared too. */}
      <DayField key={cleared} label={t('registration.expiry')} note={t('rx.optional')} {...form.box('expiry')} />
    </StaffPartForm>
  )
}
