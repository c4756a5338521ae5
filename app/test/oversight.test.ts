/** An owner looks through what happened in the pharmacy. */

import { openBrowser } from '@corvessa/testing/counter-page'
import type { Browser } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { NOT_REGISTERED } from '../src/shared/backups.ts'
import { expectUsableInEveryWindow, holdDown, press, untilRead } from './counter.ts'
import { openEventfulPharmacy } from './eventful-pharmacy.ts'
import { openToldPage } from './told-page.ts'

let browser: Browser
beforeAll(async () => {
  browser = await openBrowser()
})
afterAll(() => browser?.close())

const openOversight = async () => {
  const { pc, pcs, close } = await openEventfulPharmacy()
  const counter = await openToldPage(browser, { pc })
  counter.says.pcs = pcs
  const { page } = counter
  await page.getByRole('textbox', { name: 'Find a product' }).waitFor()
  await press(page, 'Control+5')
  await page.getByText('10 of 10').waitFor()
  return { ...counter, page, close: () => counter.close().then(close) }
}

test('missing MoMo References are typed in a row, and the exceptions seen one by one to the last', async () => {
  const { page, pc, close, ...counter } = await openOversight()
  counter.takes = 50
  const picked = page.locator('.exceptions-list [aria-pressed="true"]')
  await press(page, 'ArrowDown', 'ArrowDown')
  await page.getByRole('heading', { name: '5 MoMo payments' }).waitFor()
  await expectUsableInEveryWindow(page)
  const boxes = page.getByRole('textbox', { name: /^MoMo Reference for/ })
  await boxes.nth(2).focus()
  // All keys at once: the clock of this page would let some come too late for a scanner's.
  await boxes.nth(2).evaluate(box => {
    for (const key of [...'4006381333931', 'Enter'])
      box.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
  })
  await page.getByRole('alert').filter({ hasText: 'That was a barcode' }).waitFor()
  // Typed by a person it may well be an ID.
  await press(
    page,
    'Control+A',
    '4006381333931',
    'Enter',
    'MP 4',
    'Enter',
    'MP 5',
    'Enter',
    'MP 1',
    'Enter',
    'MP 2',
    'Enter',
  )
  await page.getByText('5 added after close, Every one has its MoMo Reference now').waitFor()
  const [row] = (await pc.core.query({ type: 'exceptions', kind: 'momoReferencesMissing' })).rows
  expect(row?.momoPayments?.map(({ references }) => references.map(({ reference }) => reference))).toEqual([
    ...[['MP 1'], ['MP 2'], ['4006381333931'], ['MP 4'], ['MP 5']],
  ])

  const markSeen = page.getByRole('button', { name: 'Mark seen' })
  for (let left = 10; left > 0; left--) {
    await page.getByText(`${left} of ${left}`).waitFor()
    await untilRead(page) // to see which one it is now
    await markSeen.focus()
    if (left === 10) {
      // A Tab that comes before the answer goes on from the next one, too.
      await press(page, 'Enter', 'Tab')
      await page.getByText('9 of 9').waitFor()
      await expect.poll(() => markSeen.evaluate(button => button === document.activeElement)).toBe(true)
      continue
    }
    await holdDown(page, 'Enter', 3)
    if (left === 1) break
    await page.getByText(`${left - 1} of ${left - 1}`).waitFor()
    expect(await picked.evaluate(button => button === document.activeElement)).toBe(true)
  }
  await page.getByText('Nothing new to look at. New Exceptions appear here.').waitFor()
  expect(await pc.core.query({ type: 'exceptionSummary' })).toMatchObject({ unseen: 0 })
  await close()
})

test('the cash of a lost PC is counted from here, and what is being typed stays at its exception', async () => {
  const { page, pc, close, unread, says } = await openOversight()
  unread.add('tillSession')
  await page.getByRole('button', { name: 'Front counter was retired' }).click()
  await page.getByRole('alert').filter({ hasText: 'This couldn’t be read just now.' }).waitFor()
  expect(await page.getByText('nothing to count').count()).toBe(0)
  unread.clear()
  await page.getByRole('button', { name: 'Try again' }).click()
  await page.getByRole('button', { name: 'Count its cash' }).click()
  await page
    .getByRole('heading', { name: /Front counter/ })
    .last()
    .waitFor()
  // Another PC may be quicker.
  const retiredDeviceId = says.pcs!.retired[0]!.deviceId
  await pc.core.execute({ type: 'closeTillSession', countedCash: 11_500, retiredDeviceId })
  await press(page, 'Escape')
  await page.getByText('Its till isn’t open: nothing to count.').waitFor()

  await page.getByRole('button', { name: '5 MoMo payments' }).click()
  const box = page.getByRole('textbox', { name: /^MoMo Reference for/ }).first()
  const notAdded = page.getByText('A MoMo Reference is typed, but not added.')
  for (const leadsAway of ['Till short by', 'Mark seen']) {
    await box.fill('')
    await notAdded.waitFor({ state: 'detached' })
    await box.fill('MP 77')
    await page.getByRole('button', { name: leadsAway }).click()
    await notAdded.waitFor()
  }
  const { rows } = await pc.core.query({ type: 'exceptions', kind: 'momoReferencesMissing' })
  await pc.core.execute({ type: 'markExceptionSeen', entryId: rows[0]!.entryId })
  await page.getByRole('searchbox').fill('wanted')
  await page.getByText('1 of 1').waitFor()
  expect(await box.inputValue()).toBe('MP 77')
  await page.getByText('Seen by Ama Mensah').waitFor()
  await close()
})

test('an exception that holds no more goes when it is marked seen, and the next one is there', async () => {
  const { page, pc, close } = await openOversight()
  const kind = page.getByRole('combobox', { name: 'Kind' })
  await page.getByRole('button', { name: 'Till short by' }).click()
  // An exception that is no longer on the list can't be marked.
  await kind.selectOption('Voids')
  await page.getByRole('heading', { name: 'Void of' }).waitFor()
  await kind.selectOption('Every kind')
  await page.getByRole('button', { name: 'Till short by' }).click()
  await pc.db.deleteFrom('exceptions').where('kind', '=', 'tillVariance').execute()
  await untilRead(page) // to see which one it is
  await page.getByRole('button', { name: 'Mark seen' }).click()
  await page.getByText('9 of 9').waitFor()
  await page.getByRole('heading', { name: 'Price change on' }).waitFor()
  await close()
})

test('the log is narrowed and turned by keyboard, and shows what came since the last backup', async () => {
  const { page, says, close, later } = await openOversight()
  await page.getByRole('tab', { name: 'Activity log' }).click()
  await page.getByText(/^1–50 of/).waitFor()
  await expectUsableInEveryWindow(page)

  // The warning of a wrong day lies over the table, and PageDown in a day's box turns no page.
  await page.getByRole('combobox', { name: 'When' }).selectOption('Pick days')
  await page.getByLabel('From', { exact: true }).focus()
  await press(page, '31022026', 'Tab')
  const inSight = await page.getByText('That date doesn’t exist.').evaluate(warning => {
    const { left, bottom } = warning.getBoundingClientRect()
    return document.elementFromPoint(left + 9, bottom - 9) === warning
  })
  expect(inSight).toBe(true)
  await press(page, 'PageDown')
  await page.locator('.list[aria-busy="false"]').waitFor()
  expect(await page.getByText(/^1–50 of/).count()).toBe(1)
  await page.getByRole('button', { name: 'Clear When' }).click()
  await page.locator('.list[aria-busy="false"]').waitFor()

  await press(page, 'PageDown')
  await page.getByText(/^51–/).waitFor()
  await page.getByRole('searchbox').focus()
  await press(page, 'wanted')
  await page.getByText('Voided Sale KA-000006, GHS 20.00, Wrong Product: Wanted the soap').waitFor()
  await press(page, 'Escape')
  await page.getByText(/^1–50 of/).waitFor()

  says.backup = { ...NOT_REGISTERED, registered: true, backedUpAt: Date.UTC(2026, 8, 1, 7), checkedAt: Date.now() }
  await later(600_000)
  await page.getByRole('button', { name: /back/i }).first().click()
  await page.getByRole('button', { name: /recorded since/ }).click()
  await page.getByText(/^1–50 of/).waitFor()
  await expect.poll(() => page.getByLabel('From', { exact: true }).inputValue()).toBe('01/09/2026')
  expect(await page.getByRole('searchbox').inputValue()).toBe('')
  await close()
})
