import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { openTill, sell, stockShelves } from '@corvessa/testing'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Counter, expectUsableInEveryWindow, press, scan, startCounter } from './counter.ts'
import { pageCore, setUpOwner } from './page-core.ts'

let userData: string
let counter: Counter

beforeAll(async () => {
  userData = await mkdtemp(path.join(tmpdir(), 'counter-'))
  counter = await startCounter(userData)
  const pc = pageCore(counter.page)
  await setUpOwner(counter.page)
  const goods = await stockShelves(pc, ['Soap', 'Gauze', 'Zinc'])
  await openTill(pc)
  for (const item of goods) await sell(pc, [{ ...item, quantity: 2 }])
})
afterAll(async () => {
  await counter?.program.stop()
  await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
})

const row = (text: RegExp) =>
  counter.page.getByRole('group', { name: 'This till’s Sales' }).getByRole('button', { name: text })

test('a sale is voided by keyboard alone, by somebody who never waits', async () => {
  const { page } = counter
  await press(page, 'Control+2')
  await row(/000003/).waitFor()
  await expectUsableInEveryWindow(page)
  // After an Escape the focus is back on the button.
  await press(page, 'ArrowDown', 'ArrowDown', 'Tab', 'Tab', 'Enter', 'Escape')
  await page.getByRole('button', { name: 'Void this Sale' }).and(page.locator(':focus')).waitFor()
  await press(page, 'Enter', '2')
  await scan(page, '5901234123457') // none of its digits is a reason
  await press(page, 'Enter')
  await scan(page, '5901234123457') // nor part of a PIN, though a digit leads there
  await press(page, '4071', 'Enter')
  await page.getByText(/-000002 is Voided. Hand back GHS 10.00./).waitFor()
  await row(/000002.*Voided/).waitFor()
  await page.getByText(/Voided at \d\d:\d\d, Wrong quantity/).waitFor()
  await expectUsableInEveryWindow(page)

  // From wherever the focus is, the arrows lead back to the sale.
  await press(page, 'ArrowDown', 'ArrowDown')
  await page.getByRole('heading', { name: /000001/ }).waitFor()
})

/** A printer's address at which nothing listens. */
const PRINTER_OFF = { printer: { kind: 'network', host: '127.0.0.1', port: 9 }, paper: '80mm', drawerPin: 2 } as const

test('cash is paid out once somebody has said why, and their PIN is right', async () => {
  const { page } = counter
  const step = (name: string) => page.getByRole('heading', { name }).waitFor()
  const request = { type: 'setHardware', setup: PRINTER_OFF } as const
  await page.evaluate(asked => corvessaWriter.call({ kind: 'hardware', request: asked }), request)
  await page.getByRole('button', { name: 'Cash payouts (0)' }).click()
  await page.getByRole('button', { name: 'Cash payout', exact: true }).focus()
  const amountNeeded = page.getByRole('alert').filter({ hasText: 'Type the amount paid out.' })
  await press(page, 'Enter')
  await scan(page, '5603101500000')
  await amountNeeded.waitFor()
  await press(page, '0')
  await amountNeeded.waitFor({ state: 'hidden' })
  await press(page, 'Enter')
  await amountNeeded.waitFor()
  await expectUsableInEveryWindow(page)
  await press(page, 'Backspace', '45.5', 'Enter')

  await step('Why?')
  await press(page, '6', 'Enter', '4071', 'Enter') // a PIN that comes too soon is no reason
  await step('Why?')
  await expectUsableInEveryWindow(page)
  await press(page, 'Ice for the fridge', 'Enter')
  await step('Who approves?')
  await expectUsableInEveryWindow(page)
  await scan(page, '5603101500000')
  await step('Ama Mensah’s PIN')
  await press(page, '4072', 'Enter')
  await page.getByRole('alert').filter({ hasText: 'That isn’t the right PIN. 4 tries left.' }).waitFor()
  await expectUsableInEveryWindow(page)
  await press(page, 'Escape', 'Escape')
  await step('Why?')
  await press(page, '2', 'Enter', '4071', 'Enter')

  await page.getByText('Paid out GHS 45.50. Take it from the drawer.').waitFor()
  await page.getByText('Transport: Ice for the fridge').waitFor()
  await page.getByRole('button', { name: 'Cash payouts (1)' }).waitFor()
  await page.getByText('The drawer didn’t open: the printer didn’t answer.').waitFor()
  await page.getByRole('button', { name: 'Try again' }).click()
  await page.getByText('The drawer didn’t open: the printer didn’t answer.').waitFor()
  await expectUsableInEveryWindow(page)

  // A number in the note may be an invoice's. The approver's own PIN is no part of what everybody can read.
  for (const note of ['4512', '4071']) {
    await page.getByRole('button', { name: 'Cash payout', exact: true }).focus()
    await press(page, 'Enter', '5', 'Enter', '2')
    await page.getByLabel('Add a note (optional)').fill(note)
    await press(page, 'Enter', '4071', 'Enter')
    await page.getByRole('dialog').waitFor({ state: 'detached' })
  }
  const { rows } = await pageCore(page).core.query({ type: 'cashPayouts' })
  expect(rows.map(({ approval }) => approval.note)).toEqual([null, '4512', 'Ice for the fridge'])
})
