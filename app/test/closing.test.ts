import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { gtinOf, openTill, sell, stockShelves } from '@corvessa/testing'
import { openReceiptPrinter, type ReceiptPrinter } from '@corvessa/testing/paper'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Counter, expectUsableInEveryWindow, press, scan, startCounter, untilRead } from './counter.ts'
import { pageCore, setUpOwner } from './page-core.ts'

let userData: string
let counter: Counter
let printer: ReceiptPrinter

beforeAll(async () => {
  userData = await mkdtemp(path.join(tmpdir(), 'counter-'))
  counter = await startCounter(userData)
  const pc = pageCore(counter.page)
  await setUpOwner(counter.page)
  printer = await openReceiptPrinter()
  const network = { kind: 'network', host: '127.0.0.1', port: printer.port } as const
  const request = { type: 'setHardware', setup: { printer: network, paper: '80mm', drawerPin: 2 } } as const
  await counter.page.evaluate(asked => corvessaWriter.call({ kind: 'hardware', request: asked }), request)
  const [soap] = await stockShelves(pc, ['Soap'])
  const { rows } = await pc.core.query({ type: 'products', text: 'soap' })
  const { productId = '', packLevels = [] } = rows[0] ?? {}
  await pc.core.execute({ type: 'linkBarcode', gtin: gtinOf(7), productId, packLevel: packLevels[0]?.name ?? '' })
  await openTill(pc)
  await sell(pc, [{ ...soap, quantity: 1 }])
  for (let sale = 0; sale < 3; sale++) await sell(pc, [{ ...soap, quantity: 1 }], { payments: [{ method: 'momo' }] })
  await counter.page.reload()
  await counter.page.getByRole('textbox', { name: 'Find a product' }).waitFor()
})
afterAll(async () => {
  await counter?.program.stop()
  await printer?.switchOff()
  await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
})

test('a till is closed by keyboard: it is counted blind, and then says what is missing', async () => {
  const { page } = counter
  const heading = (name: string) => page.getByRole('heading', { name }).waitFor()
  const alert = (text: string) => page.getByRole('alert').filter({ hasText: text }).waitFor()
  const says = (text: string) => page.getByText(text).waitFor()
  const leaveSale = async () => {
    await heading('There is an ongoing sale')
    await untilRead(page) // sooner, an Enter belongs to the press that asked
    await press(page, 'Enter')
  }

  await press(page, 'soap', 'Enter')
  await says('1 line')
  await page.getByRole('button', { name: /^Till Session: Till open/ }).focus()
  await press(page, 'Enter')
  await leaveSale()

  await heading('MoMo payments with no MoMo Reference')
  await expectUsableInEveryWindow(page)
  await scan(page, '5603101500000')
  await alert('That was a barcode, not a MoMo Reference.')
  // This scanner types no quicker than a person.
  await press(page, gtinOf(7), 'Enter')
  const reference = page.getByRole('textbox', { name: /^MoMo Reference for/ }).first()
  await expect.poll(() => reference.inputValue()).toBe('')
  await alert('That was a barcode, not a MoMo Reference.')
  // Nobody waits until the first is saved. An Enter too many doesn't pass by the next payment, whose reference is typed then.
  await press(page, '73492155081', 'Enter', 'Enter', '7349')
  await expect.poll(() => reference.inputValue()).toBe('7349')
  await press(page, 'Escape')
  await says('1 line')
  await page.getByRole('button', { name: /^Till Session: Till open/ }).focus()
  // A double Enter, however busy this machine is, asks and doesn't answer.
  await scan(page, '', ['Enter', 'Enter'])
  await leaveSale()
  await heading('MoMo payments with no MoMo Reference')
  await says('2 MoMo payments still without one')
  // What was typed is saved without Enter too.
  await press(page, '73492155082')
  await page.getByRole('button', { name: 'Count the cash' }).click()

  await heading('Count the till')
  expect(await page.getByRole('dialog').innerText()).not.toContain('105')
  const openDrawer = async () => {
    await page.getByRole('button', { name: 'Open the drawer to count' }).focus()
    await press(page, 'Enter')
  }
  await openDrawer()
  await says('Drawer opened.')
  // A customer comes in between.
  await press(page, 'Escape', 'Escape')
  await page.getByRole('button', { name: /^Till Session: Till open/ }).focus()
  await press(page, 'Enter')
  await leaveSale()
  await press(page, 'Enter', 'Enter')
  await openDrawer()
  await says('The drawer was opened already.')
  expect(printer.jobs).toHaveLength(1)
  await press(page, '-', ...Array(9).fill('Enter'))
  await alert('Count the cash in the drawer first.')
  await press(
    page,
    'ArrowDown',
    '+',
    'ArrowDown',
    'ArrowDown',
    'ArrowDown',
    'ArrowDown',
    'ArrowDown',
    '2',
    '-',
    'Enter',
  )
  // A count is put right by going back to it.
  await press(page, '3', 'Enter', 'ArrowUp', '1', 'Enter', '1.505', 'Enter')
  await alert('The coins aren’t an amount')
  await press(page, '1.50', 'Enter')
  await says('The count can’t be changed once the till is closed.')
  await expectUsableInEveryWindow(page)
  await scan(page, '5603101500000')
  await alert('That was a barcode, not a count.')
  await press(page, 'Enter')
  await says('The count can’t be changed once the till is closed.')
  await press(page, 'ArrowUp')
  await page.locator('[aria-label="Number of GHS 1 notes"]:focus').waitFor()
  await press(page, 'Enter', 'Enter')
  await says('The count can’t be changed once the till is closed.')
  await press(page, 'Escape')
  await heading('Count the till')
  // One Escape too many doesn't lose the count.
  await press(page, 'Escape')
  await heading('MoMo payments with no MoMo Reference')
  await press(page, 'Enter', 'Enter')
  await heading('Count the till')
  // A double Enter asks, and doesn't answer.
  await press(page, ...Array(10).fill('Enter'))
  await says('The count can’t be changed once the till is closed.')
  await untilRead(page)
  // An Enter too many doesn't close the result.
  await press(page, 'Enter', 'Enter')

  await heading('Short by GHS 0.50')
  await says('1 MoMo payment (GHS 5.00) has no MoMo Reference.')
  await expectUsableInEveryWindow(page)
  await untilRead(page)
  await press(page, 'Enter')
  await heading('Who’s at the counter?')
  await press(page, 'ama', 'Enter', '4071', 'Enter')
  await heading('Open the till')
  await says('GHS 104.50')
})
