/*
 * Turns the state of a person into short tags behind the name. StaffTags decides which ones apply,
 * and the registration and the lock, which need more than a yes or no, have components of their
 * own.
 */
import { t } from '../../../../shared/texts/index.ts'
import { useClock } from '../../../kit/formats/clock.ts'
import { TIME_ZONE } from '../../../kit/formats/country.ts'
import { formatTime } from '../../../kit/formats/days.ts'
import type { Person } from '../../../kit/reads/staff-and-roles.ts'
import { registrationExpiringText } from '../../../words/people.ts'

/** Tags behind a person's name, as "You". */
export const StaffTags = ({ person, you }: { person: Person; you: boolean }) => {
  // A lockedUntil that isn't null may still lie in the past, so LockTag compares it with the
  // clock. Being a component of its own, it uses the clock only for people who have such a time.
  const { pharmacistRegistration, mustChangePin, lockedUntil } = person
  return (
    <span className="staff-tags">
      {you && <span className="tag">{t('staff.you')}</span>}
      {pharmacistRegistration && <RegistrationTag registration={pharmacistRegistration} />}
      {mustChangePin && <span className="tag">{t('staff.mustChangePin')}</span>}
      {lockedUntil !== null && <LockTag until={lockedUntil} />}
    </span>
  )
}

/** Disappears by itself when the lock ends. */
const LockTag = ({ until }: { until: number }) =>
  until > useClock() && <span className="tag">{t('staff.locked', { time: formatTime(until, TIME_ZONE) })}</span>

type Registration = NonNullable<Person['pharmacistRegistration']>

/**
 * Any state other than expired or valid gets the warning with the days left.
 */
export const RegistrationTag = ({ registration: { state, daysLeft } }: { registration: Registration }) => {
  if (state === 'expired') return <span className="tag tag-bad">{t('registration.tagExpired')}</span>
  if (state === 'valid') return <span className="tag">{t('registration.tag')}</span>
  return <span className="tag tag-warn">{registrationExpiringText(daysLeft)}</span>
}
