/** Selling, as people and their scanners do it, in the running program. */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { ghanaCatalogueFixture } from '@corvessa/country-pack-ghana'
import { openTill, stockShelves } from '@corvessa/testing'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import {
  type Counter,
  expectUsableInEveryWindow,
  holdDown,
  placeOf,
  press,
  scan,
  startCounter,
  untilRead,
  WINDOWS,
} from './counter.ts'
import { pageCore, setUpOwner } from './page-core.ts'

let userData: string
let counter: Counter
let page: Page
let pc: ReturnType<typeof pageCore>

/** On the shelf, each with a price; none needs a prescription. */
const SHELF = [
  { name: 'Paracetamol', strength: '500mg', prices: { strip: 250, box: 2200 } },
  { name: 'Cetirizine', strength: '10mg', prices: { strip: 700 } },
  { name: 'Zinc sulphate dispersible', strength: '20mg', prices: { strip: 800 } },
]

const listed = (name: string, strength: string) =>
  ghanaCatalogueFixture.products.find(product => product.name === name && product.strength === strength)!
const barcodeOf = (name: string, strength: string, packLevel: string) =>
  listed(name, strength).barcodes.find(barcode => barcode.packLevel === packLevel)!.gtin

const paracetamol = barcodeOf('Paracetamol', '500mg', 'strip')
const cetirizine = barcodeOf('Cetirizine', '10mg', 'strip')
const lines = () => page.getByRole('complementary', { name: 'Basket' }).getByRole('listitem')
const lineTexts = async () =>
  (await lines().allInnerTexts()).map(text => text.replaceAll(/\s+/g, ' ').replace(/ Batch.*| No batch.*/, ''))
const sales = async () => (await pc.core.query({ type: 'tillSales' })).rows
const selling = () => page.getByText('Tap a tile, type or scan to start a Sale').waitFor()

beforeAll(async () => {
  userData = await mkdtemp(path.join(tmpdir(), 'sale-'))
  counter = await startCounter(userData)
  page = counter.page
  pc = pageCore(page)
  await setUpOwner(page)
  for (const { name, strength, prices } of SHELF) {
    await pc.core.execute({
      type: 'addStockItem',
      productId: listed(name, strength).productId,
      prices: Object.entries(prices).map(([packLevel, price]) => ({ packLevel, price })),
    })
  }
  await openTill(pc)
})
afterAll(async () => {
  await counter?.program.stop()
  await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
})

/** A fresh page: nobody else's basket. */
beforeEach(async () => {
  await page.reload()
  await selling()
})

test('products are scanned, searched for, counted and sold, and the next scan begins the next sale', async () => {
  await scan(page, paracetamol)
  await press(page, '3 cetir', 'Enter')
  await press(page, 'zinc', 'ArrowDown', 'ArrowUp', 'Enter')
  await scan(page, paracetamol)
  await expect
    .poll(lineTexts)
    .toEqual([
      'Paracetamol 500mg 2 GHS 5.00 strip, GHS 2.50',
      'Cetirizine 10mg 3 GHS 21.00 strip, GHS 7.00',
      'Zinc sulphate dispersible 20mg 1 GHS 8.00 strip, GHS 8.00',
    ])
  await expectUsableInEveryWindow(page)
  // The second press of a double one leaves the change where it is.
  await press(page, 'Enter', 'Enter', 'Enter')
  await page.getByText('No change').waitFor()
  await expectUsableInEveryWindow(page)
  await page.getByText('Type or scan to start the next Sale').waitFor()
  expect((await sales())[0]).toMatchObject({ total: 3400 })

  await scan(page, cetirizine)
  await expect.poll(lineTexts).toEqual(['Cetirizine 10mg 1 GHS 7.00 strip, GHS 7.00'])
})

test('Enter in the menu of more groups picks the marked one, and pays nothing', async () => {
  await page.setViewportSize(WINDOWS[1]!)
  await scan(page, paracetamol)
  await lines().first().waitFor()
  await press(page, 'Alt+9', 'ArrowDown', 'Enter')
  await page.locator('.pill-more').getByRole('button', { pressed: true, expanded: false }).waitFor()
  expect(await page.getByRole('dialog').count()).toBe(0)
  await press(page, 'Alt+1')
})

test('a key held down is one press, and a press on a button that Tab has reached is that button’s', async () => {
  await scan(page, paracetamol)
  await lines().first().waitFor()
  await holdDown(page, 'F1', 10)
  await page.getByRole('dialog').waitFor()
  await press(page, 'Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await press(page, 'Tab', 'Tab', 'Enter') // past "Dispensing"
  await page.getByRole('heading', { name: 'Receipts' }).waitFor()
  await press(page, 'Control+1')
  await expect.poll(lineTexts).toHaveLength(1)
})

test('a double click is one press: its second half is not for what the first has brought up', async () => {
  const doubleClick = async (name: RegExp) => {
    const { x, y, width, height } = await placeOf(page.getByRole('button', { name }).last())
    await page.mouse.dblclick(x + width / 2, y + height / 2, { delay: 50 })
  }
  await pc.core.execute({ type: 'addCreditAccount', name: 'Adom Transport' })
  const before = await sales()
  await scan(page, paracetamol)
  await lines().first().waitFor()
  await untilRead(page) // to see where it stands
  await doubleClick(/^One more strip/)
  await expect.poll(lineTexts).toEqual(['Paracetamol 500mg 3 GHS 7.50 strip, GHS 2.50'])
  for (const [keys, button, opens] of [
    [[], /^Split the payment/, 'Complete sale'],
    [['F1'], /^MoMo/, 'Payment received'],
    [['F1'], /^Credit/, 'Put on account'],
  ] as const) {
    await press(page, ...keys)
    await doubleClick(button)
    await page.getByRole('dialog').getByRole('button', { name: opens }).waitFor()
    expect(await sales()).toEqual(before)
    await press(page, 'Escape', 'Escape')
  }
  await press(page, 'F1')
  await doubleClick(/^Complete sale/)
  await page.getByText('No change').waitFor()
  expect(await sales()).toHaveLength(before.length + 1)

  await page.reload()
  await page.getByRole('button', { name: /^Till Session: Till open/ }).click()
  await page.getByRole('button', { name: 'One total' }).click()
  await press(page, '50')
  await doubleClick(/^Close till/)
  await page.getByText('The count can’t be changed once the till is closed.').waitFor()
  await doubleClick(/^Back/)
  await selling()
  expect(await pc.core.query({ type: 'session' })).not.toBeNull()
})

test('a click beside the change leads back to the tiles, and the next one there presses the tile', async () => {
  await scan(page, paracetamol)
  await press(page, 'Enter', 'Enter')
  const { x, y } = await placeOf(page.getByRole('button', { name: /^Paracetamol 500mg, add/ }))
  await page.getByText('Type or scan to start the next Sale').waitFor()
  await page.mouse.click(x + 20, y + 20)
  await page.waitForTimeout(600) // sooner it would be a double click
  await page.mouse.click(x + 20, y + 20)
  await expect.poll(lineTexts).toHaveLength(1)
})

test('a pointer that rests where the matches appear picks none of them', async () => {
  await press(page, 'parac')
  const second = await placeOf(page.getByRole('button', { name: 'Paracetamol 120mg/5ml, add one bottle' }))
  await press(page, 'Escape')
  await page.mouse.move(second.x + 20, second.y + 20)
  await press(page, 'parac', 'Enter')
  await expect.poll(lineTexts).toEqual(['Paracetamol 500mg 1 GHS 2.50 strip, GHS 2.50'])
})

test('a quantity is typed over; a scan into its box is another product', async () => {
  await scan(page, paracetamol)
  const quantity = page.getByRole('button', { name: /^Type a new quantity of strip of Paracetamol/ })
  await quantity.click()
  await press(page, '12', 'Enter')
  await expect.poll(lineTexts).toEqual(['Paracetamol 500mg 12 GHS 30.00 strip, GHS 2.50'])
  await quantity.click()
  await scan(page, cetirizine)
  await expect
    .poll(lineTexts)
    .toEqual(['Paracetamol 500mg 12 GHS 30.00 strip, GHS 2.50', 'Cetirizine 10mg 1 GHS 7.00 strip, GHS 7.00'])
  await quantity.click()
  await press(page, '0', 'Enter')
  await expect.poll(lineTexts).toHaveLength(1)
  await untilRead(page) // a sooner click was aimed at the line that has gone
  await page.getByRole('button', { name: /^Type a new quantity of strip of Cetirizine/ }).click()
  await press(page, '4')
  await scan(page, paracetamol) // without an Enter before it
  await expect
    .poll(lineTexts)
    .toEqual(['Cetirizine 10mg 4 GHS 28.00 strip, GHS 7.00', 'Paracetamol 500mg 1 GHS 2.50 strip, GHS 2.50'])
  // Nor does a name need one. What is no quantity is told of before anything is paid.
  await quantity.click()
  await press(page, '29cet', 'Enter')
  await expect
    .poll(lineTexts)
    .toEqual(['Cetirizine 10mg 5 GHS 35.00 strip, GHS 7.00', 'Paracetamol 500mg 29 GHS 72.50 strip, GHS 2.50'])
  await quantity.click()
  await press(page, '2.5', 'F1')
  await page.getByRole('alert').filter({ hasText: 'Type a whole number from 0 to 9999.' }).waitFor()
  expect(await page.getByRole('dialog').count()).toBe(0)
})

test('who keeps the sale after a press above it goes on by keyboard: Enter pays, and clears no basket', async () => {
  await scan(page, paracetamol)
  await page.getByRole('button', { name: /^Type a new quantity of strip of Paracetamol/ }).click()
  await press(page, '12')
  await page.getByRole('button', { name: 'Switch staff' }).click()
  await page.getByRole('alertdialog').getByText('(1 line, GHS 30.00)').waitFor()
  await press(page, 'Escape')
  await page.getByRole('button', { name: 'Sale', exact: true }).click()
  await press(page, 'Enter')
  await page.getByRole('dialog').getByText('GHS 30.00').first().waitFor()
})

test('a name typed on by heart after an Enter too many is the next product’s', async () => {
  for (const keyMs of [100, 450]) {
    await press(page, 'zinc', 'Enter')
    await expect.poll(lineTexts).toHaveLength(1)
    await scan(page, '', ['Enter', ...'2 cetir', 'Enter', 'F1', '5', '0', 'Enter'], keyMs)
    await page.getByText('Type or scan to start the next Sale').waitFor()
    expect((await sales())[0], `${keyMs} ms a key`).toMatchObject({ total: 2200 })
  }
})

test('who paid without seeing that a name was mistyped is told, and types it anew', async () => {
  await press(page, 'zinc', 'Enter', 'cetirzine', 'Enter', 'F1', '50', 'Enter')
  await page.getByRole('alert').filter({ hasText: 'Not added to the basket: “cetirzine”. Go back' }).waitFor()
  await press(page, 'Escape', 'cetir', 'Enter')
  await expect.poll(lineTexts).toHaveLength(2)
})

test('who scans on without seeing that a name was mistyped is told of it before they are paid', async () => {
  await press(page, 'zinc', 'Enter', 'cetirzine', 'Enter')
  await scan(page, paracetamol)
  await press(page, 'F1', '50')
  await scan(page, '', ['Enter', 'Enter'], 450)
  await page.getByRole('alert').filter({ hasText: 'Not added to the basket: “cetirzine”. Go back' }).waitFor()
  await press(page, 'Escape')
  await scan(page, cetirizine)
  await press(page, 'F1', '50', 'Enter')
  await expect.poll(async () => (await sales())[0]).toMatchObject({ lines: { length: 3 } })
})

test('a scan counts whatever was typed before it', async () => {
  await press(page, 'cet')
  await scan(page, paracetamol)
  await expect.poll(lineTexts).toEqual(['Paracetamol 500mg 1 GHS 2.50 strip, GHS 2.50'])
})

test('what a scanner misread, and what nobody lists, is said; a number alone sells nothing; what is asked for in vain is noted', async () => {
  await scan(page, '6031000000016')
  await page.getByRole('alert').filter({ hasText: "That scan didn't read properly." }).waitFor()
  await scan(page, '4006381333931')
  await scan(page, paracetamol)
  await expect.poll(lineTexts).toHaveLength(1)
  await page.getByRole('alert').filter({ hasText: 'Not added to the basket: “4006381333931”.' }).waitFor()
  await press(page, '500', 'Enter')
  await page.getByRole('alert').filter({ hasText: 'Nothing found for “500”' }).waitFor()
  await press(page, '2 xylometazoline', 'F9')
  await page.getByText('Noted: xylometazoline, asked for by 2 customers').waitFor()
})

test('a price is changed by keyboard, with the PIN of who may approve it', async () => {
  await scan(page, paracetamol)
  await scan(page, cetirizine)
  await expect.poll(lineTexts).toHaveLength(2)
  await press(page, 'F4')
  await scan(page, paracetamol)
  await page.getByRole('alert').filter({ hasText: 'That was a barcode, not a price.' }).waitFor()
  await press(page, '%', '500', 'Enter')
  await page.getByRole('alert').filter({ hasText: 'Type a new price, or a share from 0.01 to 100.' }).waitFor()
  await press(page, '10', 'Enter', '1', 'Enter', 'Enter', '4071', 'Enter')
  await page.getByText('10% off').waitFor()
  await expectUsableInEveryWindow(page)
  await press(page, 'Enter', 'Enter')
  await page.getByRole('alert').filter({ hasText: 'Go back, or complete this Sale as it is.' }).waitFor()
  await untilRead(page)
  await press(page, 'Enter')
  await page.getByText('Type or scan to start the next Sale').waitFor()
  expect((await sales())[0]).toMatchObject({ total: 250 + 630 })
})

test('a sale comes out of the batch that somebody picked, and a double press sells once', async () => {
  const [soap] = await stockShelves(pc, ['Aloe soap'])
  const later = { ...soap, quantity: 5, batchNumber: 'LATER', expiry: '2029-12-31', costPerPack: 300 }
  await pc.core.execute({ type: 'recordDelivery', supplierInvoiceNumber: '2', lines: [later] })
  const before = (await sales()).length
  await press(page, 'aloe', 'Enter')
  await page.getByRole('button', { name: /Change the batch of/ }).click()
  await page.getByText(/LATER/).click()
  await page.getByRole('button', { name: /Change the batch of.*LATER/ }).waitFor()
  await press(page, 'F1')
  await page.getByRole('button', { name: /Complete sale/ }).dblclick()
  await page.getByText('No change').waitFor()
  await page.waitForTimeout(500)
  const { batches } = await pc.core.query({ type: 'stockItemBatches', stockItemId: soap.stockItemId })
  expect(batches.map(({ batchNumber, quantity }) => [batchNumber, quantity])).toEqual([
    ['B1', 1000],
    ['LATER', 40],
  ])
  expect(await sales()).toHaveLength(before + 1)
})

test('whatever a line offers is 40 by 40 for a finger', async () => {
  await pc.core.execute({
    type: 'recordOpeningCount',
    productId: listed('Paracetamol', '500mg').productId,
    batches: [{ batchNumber: 'PC2291', expiry: '2031-02-28', parts: [{ quantity: 40 }] }],
  })
  await scan(page, paracetamol)
  await scan(page, cetirizine)
  await lines().getByText('Batch PC2291').waitFor()
  for (const size of WINDOWS) {
    await page.setViewportSize(size)
    const reached = await lines()
      .first()
      .getByRole('button')
      .evaluateAll(buttons =>
        buttons.map(button => {
          button.scrollIntoView({ block: 'center' })
          const { left, right, top, bottom } = button.getBoundingClientRect()
          const [x, y] = [(left + right) / 2, (top + bottom) / 2]
          const far = (across: number, down: number) => {
            let steps = 0
            while (button.contains(document.elementFromPoint(x + across * steps, y + down * steps))) steps++
            return steps
          }
          return Math.min(far(-1, 0) + far(1, 0), far(0, -1) + far(0, 1)) - 1
        }),
      )
    expect(Math.min(...reached), `${size.width}: ${reached}`).toBeGreaterThanOrEqual(40)
  }
})
