import { expect, test } from 'vitest'
import { type BackupStatus, NOT_REGISTERED } from '../../../shared/backups.ts'
import {
  backupCountText,
  backupHideKey,
  backupSinceDay,
  backupTitles,
  lastBackedUpLine,
  lastCheckedText,
  offersConnect,
} from './backup-words.ts'

const DAY_MS = 86_400_000
const now = Date.UTC(2026, 11, 23, 9, 30)
const done = { ...NOT_REGISTERED, registered: true, backedUpAt: now, checkedAt: now }
const waitingFor = (days: number, more: Partial<BackupStatus> = {}): BackupStatus => ({
  ...done,
  entries: 5,
  sales: 3,
  oldestAt: now - days * DAY_MS,
  ...more,
})

test.each<[string, BackupStatus, { short: string; title?: string; line: string | null; since: string | null }]>([
  ['held', done, { short: 'Backed up today, 09:30', line: null, since: '2026-12-23' }],
  [
    'held up to yesterday, minutes before midnight',
    { ...done, backedUpAt: now - DAY_MS / 2, checkedAt: now },
    { short: 'Backed up yesterday', line: 'Last backed up: 22 Dec 2026, 21:30', since: '2026-12-22' },
  ],
  [
    'what waits is older than the cloud’s last word',
    waitingFor(13),
    { short: 'Backed up 13 days ago', line: 'Last backed up: 10 Dec 2026, 09:30', since: '2026-12-10' },
  ],
  [
    'two weeks',
    waitingFor(14),
    { short: 'Backed up 9 Dec 2026', line: 'Last backed up: 9 Dec 2026, 09:30', since: '2026-12-09' },
  ],
  ['never', waitingFor(2, { backedUpAt: null }), { short: 'Not backed up yet', line: null, since: null }],
  [
    'overdue',
    waitingFor(20.9, { overdue: true }),
    {
      short: 'Backed up 2 Dec 2026',
      title: 'This PC hasn’t backed up to Corvessa online for 20 days',
      line: 'Last backed up: 2 Dec 2026, 11:54',
      since: '2026-12-02',
    },
  ],
])('up to when everything is online: %s', (_, status, { short, title = short, line, since }) => {
  expect(backupTitles(status)).toEqual({ short, title })
  expect([lastBackedUpLine(status), backupSinceDay(status)]).toEqual([line, since])
})

test.each([
  [0, 0, null],
  [1, 1, '1 sale'],
  [3, 3, '3 sales'],
  [1, 0, '1 change'],
  [1204, 0, '1,204 changes'],
  [3, 2, '2 sales and 1 change'],
])('%d records, %d of them sales', (entries, sales, what) => {
  const text = what && `Since then: ${what} recorded on this PC`
  expect(backupCountText({ ...done, entries, sales })).toBe(text)
})

test.each([
  [null, null],
  [{ at: now, entries: 9, sales: 1 }, 'Last backup checked: 09:30, 1 sale'],
  [{ at: now - DAY_MS, entries: 9, sales: 0 }, 'Last backup checked: 22 Dec 2026, 09:30, 0 sales'],
])('the last backup file %#', (lastBackup, text) => {
  expect(lastCheckedText({ ...done, lastBackup })).toBe(text)
})

test('connecting is offered while something waits that can still go, or nothing was ever held', () => {
  const retired = waitingFor(0, { retired: true })
  const offered = [done, waitingFor(0), { ...done, backedUpAt: null }, NOT_REGISTERED, retired].map(offersConnect)
  expect(offered).toEqual([false, true, true, false, false])
})

test('what was hidden shows again after midnight, and when another whole day has passed', () => {
  const overdueAt = (hours: number) =>
    backupHideKey({ ...waitingFor(20, { overdue: true }), checkedAt: now + hours * 3_600_000 })
  expect(overdueAt(14.4)).toBe(overdueAt(0))
  expect(new Set([0, 14.5, 24].map(overdueAt)).size).toBe(3)
  expect(backupHideKey(waitingFor(13))).toBeNull()
})
