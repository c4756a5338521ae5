import { t } from '../../../shared/texts/index.ts'
import { TIME_ZONE } from '../../kit/formats/country.ts'
import { formatTime } from '../../kit/formats/days.ts'
import type { Duty } from './duty.ts'

const MINUTE_MS = 60_000

export const dutyLengthText = (from: number, to: number): string => {
  const minutes = Math.max(0, Math.floor((to - from) / MINUTE_MS))
  return minutes < 60
    ? t('duty.lengthMinutes', { minutes })
    : t('duty.lengthHours', { hours: Math.floor(minutes / 60), minutes: String(minutes % 60).padStart(2, '0') })
}

const noticeOf = (duty: Duty, now: number): { text: string; warns: boolean } => {
  if (duty?.registration?.state === 'expired')
    return { text: t('duty.expiredWarning', { name: duty.name }), warns: true }
  if (!duty?.confirmDue) return { text: t('duty.recorded'), warns: false }
  const length = dutyLengthText(duty.confirmedAt ?? duty.startedAt, now)
  return { text: t('duty.confirmDue', { name: duty.name, length }), warns: true }
}

/** The pharmacist on duty, since when, and what that means for the records. */
export const DutySummary = ({ duty, now }: { duty: Duty; now: number }) => {
  const { text, warns } = noticeOf(duty, now)
  const facts = duty
    ? [
        [t('duty.onDuty'), duty.name],
        [t('duty.registration'), duty.registrationNumber],
        [
          t('duty.since'),
          [formatTime(duty.startedAt, TIME_ZONE), dutyLengthText(duty.startedAt, now)].join(t('list.separator')),
        ],
        ...(duty.confirmedAt === null ? [] : [[t('duty.confirmed'), formatTime(duty.confirmedAt, TIME_ZONE)]]),
      ]
    : []

  return (
    <section className="side-ground asked">
      {duty ? (
        <dl className="facts">
          {facts.map(([label, value]) => (
            <div key={label}>
              <dt>{label}</dt>
              <dd>{value}</dd>
            </div>
          ))}
        </dl>
      ) : (
        <p className="asked-intro">{t('duty.noneIntro')}</p>
      )}
      <p className={warns ? 'warning' : 'intro'}>{text}</p>
    </section>
  )
}
