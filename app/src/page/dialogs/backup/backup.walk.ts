import { nameOf, openBrowser, openCounterPage, owner, ready } from '@corvessa/testing/counter-page'
import type { Walk } from '@corvessa/testing/walk'
import { press } from '../../../../test/counter.ts'
import { type BackupStatus, NOT_REGISTERED } from '../../../shared/backups.ts'
import type { WriterRequest } from '../../../shared/writer-requests.ts'

const DAY_MS = 86_400_000

const asksFor = (request: WriterRequest, count: string) =>
  request.kind === 'query' && 'of' in request.query && request.query.of === count

/** The writer's answers are made up, since nobody can wait until a backup is 14 days overdue. */
export const walk: Walk = {
  args: [],
  go: async (_, picture) => {
    await using browser = await openBrowser()
    const now = Date.now()
    const done = { ...NOT_REGISTERED, registered: true, backedUpAt: now, checkedAt: now }
    const waiting = { ...done, entries: 31, sales: 12, oldestAt: now - 3 * DAY_MS }
    const overdue = { ...done, entries: 2310, sales: 1204, oldestAt: now - 20 * DAY_MS, overdue: true }

    const open = async (status: BackupStatus, session: object = owner) => {
      let lastBackup = status.lastBackup
      const page = await openCounterPage(browser, {
        status: ready,
        answer: request => {
          if (request.kind === 'backupExport') lastBackup = { at: now, entries: 48_213, sales: 17_902 }
          const answers: Record<string, unknown> = {
            session,
            ownChain: { state: 'ok' },
            backup: { ...status, lastBackup },
            backupConnect: { reached: false },
            backupExport: { saved: true, ...lastBackup },
            pharmacistOnDuty: { staffMemberId: 'kofi', name: 'Kofi Boateng', startedAt: now, confirmDue: false },
            waitingCount: Object.entries({ unseen: 211, expired: 88 }).find(([of]) => asksFor(request, of))?.[1] ?? 0,
            pharmacists: [{ registration: { state: 'expired' } }],
          }
          return answers[nameOf(request)]
        },
      })
      await page.getByRole('button', { name: /^Backup/ }).focus()
      return page
    }

    const held = await open(done)
    await press(held, 'Enter')
    await picture('backup-done', held)

    const waits = await open(waiting)
    await picture('backup-button', waits)
    await press(waits, 'Enter')
    await picture('backup-waiting', waits)
    await press(waits, 'Tab', 'Tab', 'Enter')
    await waits.getByText('Couldn’t reach Corvessa online.').waitFor()
    await picture('backup-not-reached', waits)

    const late = await open(overdue)
    await picture('backup-strip', late)
    await late.getByRole('button', { name: 'Try to connect' }).click()
    await late.getByText('Couldn’t reach Corvessa online.').waitFor()
    await picture('backup-strip-not-reached', late)
    await late.getByRole('button', { name: /^Backup/ }).focus()
    await press(late, 'Enter')
    await picture('backup-overdue', late)
    await press(late, 'Tab', 'Enter')
    await late.getByText('Backup saved and checked').waitFor()
    await late.getByText('Last backup checked').waitFor()
    await picture('backup-exported', late)

    const counterStaff = await open(overdue, {
      ...owner,
      owner: false,
      roleNames: ['Counter staff'],
      permissions: ['sell', 'sellOnCredit', 'receiveStock'],
    })
    await picture('backup-button-staff', counterStaff)
    await press(counterStaff, 'Enter')
    await picture('backup-ask-owner', counterStaff)
  },
}
