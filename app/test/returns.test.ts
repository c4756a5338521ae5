import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { readEscPos } from '@corvessa/receipt'
import { openReceiptPrinter, type ReceiptPrinter } from '@corvessa/testing/paper'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Counter, expectUsableInEveryWindow, press, scan, startCounter, untilRead } from './counter.ts'
import { pageCore, setUpOwner } from './page-core.ts'
import { tradeWithReturns } from './returned-goods.ts'

let userData: string
let counter: Counter
let printer: ReceiptPrinter

beforeAll(async () => {
  userData = await mkdtemp(path.join(tmpdir(), 'counter-'))
  printer = await openReceiptPrinter()
  counter = await startCounter(userData)
  const { page } = counter
  await setUpOwner(page)
  await press(page, '100', 'Enter')
  await tradeWithReturns(pageCore(page))
  await setPrinter(printer.port)
})
afterAll(async () => {
  await counter?.program.stop()
  await printer?.switchOff()
  await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
})

const setPrinter = async (port: number): Promise<void> => {
  const setup = { printer: { kind: 'network', host: '127.0.0.1', port }, paper: '58mm', drawerPin: 2 } as const
  const request = { type: 'setHardware', setup } as const
  await counter.page.evaluate(asked => corvessaWriter.call({ kind: 'hardware', request: asked }), request)
}

const printed = (job: number): string =>
  readEscPos(printer.jobs[job] ?? new Uint8Array())
    .map(item => (item.kind === 'text' ? item.text : item.kind))
    .join('\n')

test('a receipt is found by its number and printed again, as a copy that opens no drawer', async () => {
  const { page } = counter
  await page.getByRole('button', { name: 'Receipts' }).click()
  await page.getByText('30 of 42').waitFor()
  await expectUsableInEveryWindow(page)

  // The sale that was voided, typed by somebody who doesn't wait for the list.
  await press(page, '000039', 'Enter', 'F7')
  await page.getByText('Copy printed').waitFor()
  await page.getByText('Voided since. A copy says so.').waitFor()
  await page.getByText('As it prints on 58mm paper, 32 characters across.').waitFor()
  await expectUsableInEveryWindow(page)
  expect(printer.jobs).toHaveLength(1)
  expect(printed(0)).toMatch(/^COPY\nVOIDED\n/)
  expect(printed(0)).toContain('-000039')
  expect(printed(0)).not.toContain('drawer')

  await page.getByRole('button', { name: 'Returns', exact: true }).click()
  await press(page, 'ArrowDown')
  await page.getByRole('figure', { name: /R000004/ }).waitFor()
  await expect.poll(() => page.getByText('Copy printed').count()).toBe(0)
  await expectUsableInEveryWindow(page)
})

test('a sale is found, and part of it taken back, by somebody who never waits', async () => {
  const { page } = counter
  const approve = ['3', 'Enter', 'Enter', '4071', 'Enter']
  await press(page, 'Control+1')
  await page.getByRole('button', { name: 'Returns' }).click()
  await page.getByText('30 of 42').waitFor()
  await expectUsableInEveryWindow(page)

  // Nothing listens there, so the drawer stays shut.
  await setPrinter(9)
  await press(page, '000040', 'Enter', '2', 'Enter', ...approve)
  await page.getByText(/R000005 recorded. Hand back GHS 10.00./).waitFor()
  await page.getByText('The printer didn’t answer.').waitFor()
  await page.getByRole('button', { name: /000040.*Part returned/ }).waitFor()
  await page.getByText('2 Paracetamol 500mg').waitFor()
  await expectUsableInEveryWindow(page)

  await setPrinter(printer.port)
  const job = printer.jobs.length
  await press(page, 'F7')
  await page.getByText('Drawer opened. No receipt printed.').waitFor()
  expect(printed(job)).toBe('drawer')
  await press(page, 'F7')
  await page.getByText('Receipt printed', { exact: true }).waitFor()
  await expect.poll(() => printed(job + 1)).toMatch(/^RETURN\n/)

  // The search has the focus again, and what stands in it gives way.
  await press(page, '000040', 'Enter', '4', 'Enter')
  await page.getByRole('alert').filter({ hasText: 'Only 3 of Paracetamol 500mg can still be returned.' }).waitFor()
  await press(page, '1', 'ArrowDown', 'Enter') // the 1 takes the place of the 4
  await page.getByRole('alert').filter({ hasText: 'Choose how many of a line come back.' }).waitFor()
  await press(page, 'Escape')
  await expect.poll(() => page.getByRole('searchbox').evaluate(box => box.matches(':focus'))).toBe(true)
})

test('by mouse, what comes back is pressed together, and Enter asks who approves it', async () => {
  const { page } = counter
  const name = 'Paracetamol 500mg'
  const box = page.getByLabel(`strips of ${name} to return`)
  const more = page.getByRole('button', { name: `One more of ${name}` })
  await page.getByRole('searchbox').fill('000041')
  await page.getByRole('button', { name: /000041/ }).click()
  for (const button of [more, page.getByRole('button', { name: 'Write off' })]) {
    await more.click()
    await button.click()
    await untilRead(page)
    const quantity = await box.inputValue()
    await press(page, 'Enter')
    await page.getByRole('heading', { name: 'Why?' }).waitFor()
    await press(page, 'Escape')
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    expect(await box.inputValue()).toBe(quantity)
  }
  // What is typed then takes the place of what was pressed.
  await press(page, '2')
  expect(await box.inputValue()).toBe('2')
  await press(page, 'Escape')
})

test('repaid credit is paid in cash only for what it was approved for', async () => {
  const { page } = counter
  const rowOf = (label: string) => page.locator('footer div').filter({ hasText: label })
  await press(page, '000042', 'Enter')
  await page.getByRole('heading', { name: /000042/ }).waitFor()
  await page.getByRole('button', { name: 'Return everything' }).click()
  await page.getByRole('button', { name: 'Pay GHS 10.00 in cash' }).click()
  await press(page, '1', 'Enter', 'Enter', '4071', 'Enter')
  await rowOf('Cash to hand back').getByText('50.00').waitFor()
  await expectUsableInEveryWindow(page)

  await page.getByLabel('strips of Paracetamol 500mg to return').focus()
  await press(page, 'ArrowDown')
  await rowOf('Cash to hand back').getByText('35.00').waitFor()
  await page.getByRole('button', { name: 'Pay GHS 10.00 in cash' }).focus()
  await press(page, 'Enter', '1', 'Enter', 'Enter', '4071', 'Enter')
  await rowOf('Cash to hand back').getByText('45.00').waitFor()
  await press(page, 'Enter', '3', 'Enter', 'Enter', '4071', 'Enter')
  await page.getByText(/Hand back GHS 45.00; GHS 10.00 taken off .* which now owes GHS 0.00. GHS 10.00 of it/).waitFor()

  await page.getByRole('button', { name: 'Returns made' }).click()
  await page.getByText('Of it, repaid credit paid in cash').waitFor()
  await expectUsableInEveryWindow(page)
})

test('a sale that this PC has not seen comes back by its receipt, unless it has arrived meanwhile', async () => {
  const { page } = counter
  await page.getByRole('button', { name: 'New Return' }).click()
  await press(page, 'qx-000051')
  await page.getByRole('button', { name: 'Return QX-000051 by its Receipt Number' }).focus()
  await press(page, 'Enter', 'vita', 'Enter')
  await page.getByLabel('How many of line 1').waitFor()
  await press(page, '3', 'Tab', '4.505', 'Enter')
  await page.getByRole('alert').filter({ hasText: 'Line 1: give how many' }).waitFor()
  await scan(page, '5603101500000')
  await page.getByRole('alert').filter({ hasText: 'That was a barcode.' }).waitFor()
  await expectUsableInEveryWindow(page)
  await press(page, 'Backspace', 'ArrowDown', 'Enter', 'ArrowDown', 'Enter', 'Enter', '4071', 'Enter')
  await page.getByText(/recorded. Hand back GHS 13.50. It waits to match Sale QX-000051./).waitFor()

  // Every PC's receipts begin with letters of its own.
  const [known] = (await pageCore(page).core.query({ type: 'pharmacySales', text: '000041' })).rows
  await page.getByRole('button', { name: 'Return QX-000051 by its Receipt Number' }).click()
  const [letters = '', digits = ''] = known?.receiptNumber.toLowerCase().split('-') ?? []
  await page.getByLabel('Receipt Number', { exact: true }).fill(digits)
  await press(page, 'Home', `${letters}-`)
  await page.getByLabel('What came back').focus()
  await press(page, 'zzz', 'Backspace', 'Backspace', 'Backspace', 'vita', 'Enter', 'Enter')
  await press(page, '2', 'Enter', 'Enter', '4071', 'Enter')
  await page.getByRole('alert').filter({ hasText: 'That Sale is on this PC' }).waitFor()
})
