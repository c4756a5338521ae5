/*
 * Warns about pharmacists whose registration is no longer plainly valid, one line each with a
 * button that opens the person. The state decides who is listed; the days left only choose the
 * wording.
 */
import { t } from '../../../../shared/texts/index.ts'
import type { RowOf } from '../../../kit/clients/writer-client.ts'
import { formatDay } from '../../../kit/formats/days.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'

interface RegistrationWarningsProps {
  pharmacists: readonly RowOf<'pharmacists'>[]
  onShow: (staffMemberId: string) => void
}

const warningText = (name: string, { state, expiry, daysLeft }: RowOf<'pharmacists'>['registration']): string => {
  const date = formatDay(expiry ?? '')
  // Settled first, because the lines below look only at daysLeft and would word an expired
  // registration as one that is still running.
  if (state === 'expired') return t('registration.warnExpired', { name, date })
  // Catches 0 as well as a count that isn't there. A count of 1 has its own wording, and 12 goes
  // into the general text as a number.
  if (!daysLeft) return t('registration.warnExpiringToday', { name })
  if (daysLeft === 1) return t('registration.warnExpiringOne', { name, date })
  return t('registration.warnExpiring', { name, date, count: daysLeft })
}

/** The pharmacists whose registration has expired, or soon will. */
export const RegistrationWarnings = ({ pharmacists, onShow }: RegistrationWarningsProps) => {
  // Any state other than 'valid' is listed, so a new state would show up here with the expiring
  // texts.
  const due = pharmacists.filter(({ registration }) => registration.state !== 'valid')
  // Without this, an empty section would still be announced by its label.
  if (due.length === 0) return null
  return (
    <section className="to-decide staff-renewals" aria-label={t('registration.warningsLabel')}>
      {due.map(({ staffMemberId, name, registration }) => (
        <p key={staffMemberId}>
          <Icon name="alert" />
          <span>{warningText(name, registration)}</span>
          <button type="button" className="button button-quiet" onClick={() => onShow(staffMemberId)}>
            {t('registration.show', { name })}
          </button>
        </p>
      ))}
    </section>
  )
}
