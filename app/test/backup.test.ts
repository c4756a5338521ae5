/** What a counter is told of its backup, and does about it, by keyboard. */

import { DomainError } from '@corvessa/domain-core'
import { nameOf, openBrowser, openCounterPage, owner, ready } from '@corvessa/testing/counter-page'
import type { Browser } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type BackupExported, type BackupStatus, NOT_REGISTERED } from '../src/shared/backups.ts'
import { expectUsableInEveryWindow, press } from './counter.ts'

const DAY_MS = 86_400_000
const now = Date.now()
const held: BackupStatus = { ...NOT_REGISTERED, registered: true, backedUpAt: now, checkedAt: now }
/**
 * The half day keeps the count steady: 20.5 days are told as 20, and it would take another twelve
 * hours of running to make them 21.
 */
const overdue = { ...held, entries: 40, sales: 12, oldestAt: now - 20.5 * DAY_MS, overdue: true }
const title = 'This PC hasn’t backed up to Corvessa online for 20 days'

let browser: Browser

beforeAll(async () => {
  browser = await openBrowser()
})
afterAll(() => browser?.close())

const open = async (backup: BackupStatus, session: object = owner) => {
  const says = {
    session,
    backup,
    backupConnect: async () => ({ reached: false }),
    backupExport: async (): Promise<BackupExported> => ({ saved: false }),
  }
  const page = await openCounterPage(browser, {
    status: ready,
    answer: request => {
      // An entry is found by the request's name. A function is called anew for each request, which
      // lets it fail or wait; anything else is the answer itself.
      const answer = says[nameOf(request) as keyof typeof says]
      return typeof answer === 'function' ? answer() : answer
    },
  })
  await page.getByRole('heading', { name: 'Open the till' }).waitFor()
  return { page, says }
}

test('an overdue backup is told until it is put away; the dialog connects, exports and says what came of it', async () => {
  const { page, says } = await open(overdue)
  await page.getByRole('status').filter({ hasText: title }).waitFor()
  await expectUsableInEveryWindow(page)
  await page.getByRole('button', { name: 'Hide until tomorrow' }).focus()
  await press(page, 'Enter')
  await page.getByText(title).waitFor({ state: 'detached' })

  // The second click of a double click must leave one dialog open. It is then closed and opened
  // again by keyboard, since focus inside it matters for the presses below.
  await page.getByRole('button', { name: `Backup: ${title}` }).dblclick()
  const dialog = page.getByRole('dialog', { name: title })
  await dialog.getByRole('button', { name: 'Close' }).click()
  await page.getByRole('button', { name: `Backup: ${title}` }).focus()
  await press(page, 'Enter')
  await expectUsableInEveryWindow(page)
  const said = (text: string) => dialog.getByRole('status').filter({ hasText: text }).waitFor()
  // Where the dialog's buttons are, taken before any message and compared after several. A message
  // that pushed them about would put another button under the pointer.
  const places = () =>
    dialog.getByRole('button').evaluateAll(buttons => buttons.map(button => button.getBoundingClientRect().toJSON()))
  const before = await places()

  // Choosing no file says nothing.
  await press(page, 'Tab', 'Enter')
  // The buttons are enabled again once the export has answered. Without this wait the status could
  // be read while it is empty simply because no answer has come.
  await expect.poll(() => dialog.getByRole('button', { disabled: true }).count()).toBe(0)
  expect(await dialog.getByRole('status').innerText()).toBe('')
  says.backupExport = async () => ({ saved: false, unchecked: true })
  await press(page, 'Enter')
  await said('This backup couldn’t be checked, so it wasn’t kept.')
  says.backupExport = async () => {
    throw new Error('The drive is full.')
  }
  await press(page, 'Enter')
  await said('The backup couldn’t be saved there.')
  // An error with a known code gets a sentence of its own, unlike the plain error above, whose own
  // text isn't what the dialog shows.
  says.backupExport = async () => {
    throw new DomainError('databaseDamaged', '')
  }
  await press(page, 'Enter')
  await said('A part of this PC’s records can’t be read.')
  says.backupExport = async () => ({ saved: true, entries: 1250, sales: 400 })
  // The export's answer has no time in it; the time of the last backup comes from the status. Both
  // are therefore in place before the press.
  says.backup = { ...overdue, lastBackup: { at: now, entries: 1250, sales: 400 } }
  await press(page, 'Enter')
  await said('Backup saved and checked: 400 sales, 1,250 changes in all')
  await dialog.getByText('Last backup checked:').waitFor()

  await press(page, 'Tab', 'Enter')
  await said('Couldn’t reach Corvessa online.')
  expect(await places()).toEqual(before)
  // The answer is held back so that the state in between can be seen, and so that the second Enter
  // falls while the first is still waiting.
  const reached = Promise.withResolvers<{ reached: boolean }>()
  says.backupConnect = () => reached.promise
  await press(page, 'Enter', 'Enter')
  await said('Reaching Corvessa online…')
  // The status changes before the answer is let go, so a page that reads it upon the answer finds
  // the backup in order. The dialog's name changes with it, which is why `dialog`, found by the
  // old title, isn't used from here on.
  says.backup = held
  reached.resolve({ reached: true })
  await page.getByRole('dialog', { name: 'Backed up today' }).waitFor()
  await page.getByRole('status').filter({ hasText: 'Reached Corvessa online.' }).waitFor()
  await page
    .locator(':focus')
    .filter({ hasText: /^Close/ })
    .waitFor()
  await press(page, 'Escape')
  expect(await page.getByRole('dialog').count()).toBe(0)

  // This Enter opens the dialog again only if Escape gave the focus back to the button that had
  // opened it. From there one step back leads to the way into the activity log.
  await press(page, 'Enter', 'Shift+Tab', 'Enter')
  await page.getByRole('heading', { name: 'Activity log' }).waitFor()
})

test('who sells is told whom to ask; a PC without the cloud says nothing of backups', async () => {
  const { page } = await open(overdue, { ...owner, owner: false, roleNames: ['Counter staff'], permissions: ['sell'] })
  const button = page.getByRole('button', { name: /^Backup: / })
  await button.focus()
  // Counting doesn't wait, so it comes after the button has taken the focus: by then the page is
  // drawn, and a notice would be there to count.
  expect(await page.getByText(title).count()).toBe(0)
  await press(page, 'Enter')
  await page.getByText('An Owner or manager can make an online copy from here.').waitFor()
  expect(await page.getByRole('dialog').getByRole('button').allInnerTexts()).toEqual([expect.stringMatching(/^Close/)])

  // `open` waits for the till's heading, so the count of zero below isn't that of an empty page.
  const unregistered = await open(NOT_REGISTERED)
  expect(await unregistered.page.getByRole('button', { name: /^Backup: / }).count()).toBe(0)
})
