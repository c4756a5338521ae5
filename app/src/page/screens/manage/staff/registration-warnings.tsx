import { t } from '../../../../shared/texts/index.ts'
import type { RowOf } from '../../../kit/clients/writer-client.ts'
import { formatDay } from '../../../kit/formats/days.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'

interface RegistrationWarningsProps {
  pharmacists: readonly RowOf<'pharmacists'>[]
  onShow: (staffMemberId: string) => void
}

/** The pharmacists whose registration has expired, or soon will. */
export const RegistrationWarnings = ({ pharmacists, onShow }: RegistrationWarningsProps) => {
  const due = pharmacists.filter(({ registration }) => registration.state !== 'valid')
  if (due.length === 0) return null
  return (
    <section className="to-decide" aria-label={t('registration.warningsLabel')}>
      {due.map(({ staffMemberId, name, registration: { state, expiry, daysLeft } }) => (
        <p key={staffMemberId}>
          <Icon name="alert" />
          <span>
            {state === 'expired'
              ? t('registration.warnExpired', { name, date: formatDay(expiry ?? '') })
              : t('registration.warnExpiring', { name, date: formatDay(expiry ?? ''), count: daysLeft ?? 0 })}
          </span>
          <button type="button" className="button button-quiet" onClick={() => onShow(staffMemberId)}>
            {t('registration.show', { name })}
          </button>
        </p>
      ))}
    </section>
  )
}
