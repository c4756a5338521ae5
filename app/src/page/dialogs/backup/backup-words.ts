/** The texts about this PC's online backup. Days are those of the pharmacy's time zone, and today is the day of `checkedAt`. */
import { calendarDateAt, daysBetween } from '@corvessa/domain-core/rules'
import type { BackupStatus } from '../../../shared/backups.ts'
import { t } from '../../../shared/texts/index.ts'
import { TIME_ZONE } from '../../kit/formats/country.ts'
import { formatCount, formatDay, formatTime } from '../../kit/formats/days.ts'

const DAY_MS = 86_400_000

const dayOf = (instant: number): string => calendarDateAt(instant, TIME_ZONE)

export const backupStateOf = ({ overdue, entries }: BackupStatus): 'overdue' | 'waiting' | 'done' => {
  if (overdue) return 'overdue'
  return entries > 0 ? 'waiting' : 'done'
}

/** For how many whole days the oldest record has waited. */
const overdueDays = ({ oldestAt, checkedAt }: BackupStatus): number =>
  oldestAt === null ? 0 : Math.max(0, Math.floor((checkedAt - oldestAt) / DAY_MS))

/** The time up to which everything is backed up. The cloud's last word may be later than a record that it lacks. */
const backedUpUntil = ({ backedUpAt, entries, oldestAt }: BackupStatus): number | null =>
  backedUpAt !== null && entries > 0 && oldestAt !== null ? Math.min(oldestAt, backedUpAt) : backedUpAt

const backedUpText = (status: BackupStatus): string => {
  const until = backedUpUntil(status)
  if (until === null) return t('backup.never')
  const days = daysBetween(dayOf(until), dayOf(status.checkedAt))
  if (days <= 0) return t('backup.backedUpToday', { time: formatTime(until, TIME_ZONE) })
  if (days === 1) return t('backup.backedUpYesterday')
  if (days < 14) return t('backup.backedUpDaysAgo', { days: formatCount(days) })
  return t('backup.backedUpOn', { date: formatDay(dayOf(until)) })
}

export const backupTitles = (status: BackupStatus): { title: string; short: string } => {
  const short = backedUpText(status)
  if (!status.overdue || status.oldestAt === null) return { title: short, short }
  return { title: t('backup.notBackedUp', { days: formatCount(overdueDays(status)) }), short }
}

const backupWhenText = (instant: number, today: string): string => {
  const [date, time] = [dayOf(instant), formatTime(instant, TIME_ZONE)]
  return date === today ? time : t('backup.dayAndTime', { date: formatDay(date), time })
}

/** The line that says when the last backup was; null when the title says it already. */
export const lastBackedUpLine = (status: BackupStatus): string | null => {
  const [until, today] = [backedUpUntil(status), dayOf(status.checkedAt)]
  if (until === null || (dayOf(until) === today && !status.overdue)) return null
  return t('backup.backedUpAt', { when: backupWhenText(until, today) })
}

export const backupSinceDay = (status: BackupStatus): string | null => {
  const until = backedUpUntil(status)
  return until === null ? null : dayOf(until)
}

/** How many sales and changes the cloud doesn't have yet, if any. */
export const waitingText = ({ entries, sales }: BackupStatus): string => {
  const changes = Math.max(0, entries - sales)
  const parts = [
    sales === 1 && t('backup.countSaleOne'),
    sales > 1 && t('backup.countSales', { count: formatCount(sales) }),
    changes === 1 && t('backup.countChangeOne'),
    changes > 1 && t('backup.countChanges', { count: formatCount(changes) }),
  ]
  return parts.filter(Boolean).join(t('backup.and'))
}

export const backupCountText = (status: BackupStatus): string | null =>
  status.entries === 0 ? null : t('backup.since', { what: waitingText(status) })

export const lastCheckedText = ({ lastBackup, checkedAt }: BackupStatus): string | null => {
  if (!lastBackup) return null
  const when = backupWhenText(lastBackup.at, dayOf(checkedAt))
  return lastBackup.sales === 1
    ? t('backup.lastCheckedOne', { when })
    : t('backup.lastChecked', { when, count: formatCount(lastBackup.sales) })
}

export const offersConnect = ({ registered, retired, entries, overdue, backedUpAt }: BackupStatus): boolean =>
  registered && !retired && (entries > 0 || overdue || backedUpAt === null)

/**
 * The key under which the strip is hidden. It changes each day, and when the records have waited a day longer: then the
 * strip comes back.
 */
export const backupHideKey = (status: BackupStatus): string | null =>
  status.overdue && status.oldestAt !== null ? `${dayOf(status.checkedAt)}:${overdueDays(status)}` : null
