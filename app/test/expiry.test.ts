/** Stock is checked, put right and taken off before and after it expires, while the records take their time. */
import { gtinOf, sell, stockShelves } from '@corvessa/testing'
import { openBrowser } from '@corvessa/testing/counter-page'
import type { Browser } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { expectUsableInEveryWindow, press } from './counter.ts'
import { openToldPage } from './told-page.ts'

const DAY_MS = 86_400_000

let browser: Browser
let counter: Awaited<ReturnType<typeof openToldPage>>

beforeAll(async () => {
  browser = await openBrowser()
  counter = await openToldPage(browser)
  const { pc, goods } = counter
  const dayIn = (days: number) => new Date(pc.clock.now + days * DAY_MS).toISOString().slice(0, 10)
  const lines = [
    { ...goods, quantity: 5, batchNumber: 'SOON', expiry: dayIn(20), costPerPack: 300 },
    { ...goods, quantity: 3, batchNumber: 'GONE', expiry: dayIn(-3), costPerPack: 300 },
  ]
  await pc.core.execute({ type: 'recordDelivery', supplierInvoiceNumber: 'INV 2', lines })
  const { rows } = await pc.core.query({ type: 'products', text: 'paracetamol' })
  const productId = rows[0]?.productId ?? ''
  await pc.core.execute({ type: 'linkBarcode', gtin: gtinOf(7), productId, packLevel: 'strip' })
  await counter.page.getByRole('button', { name: /^Stock/ }).waitFor()
  counter.takes = 300
})
afterAll(async () => {
  await counter?.close()
  await browser?.close()
})

const held = async () => {
  const { pc, goods } = counter
  const { batches } = await pc.core.query({ type: 'stockItemBatches', stockItemId: goods.stockItemId })
  return Object.fromEntries(batches.map(({ batchNumber, quantity }) => [batchNumber, quantity]))
}

test('a batch is counted before it expires: found, counted and recorded without a pause', async () => {
  const { page } = counter
  await press(page, 'Control+4')
  await page.getByRole('tab', { name: /^Expiring/ }).click()
  await page.getByRole('searchbox').waitFor()
  // The wrong one was opened: the next number takes its place.
  await press(page, 'GONE', 'Enter', 'Backspace', 'SOON', 'Enter')
  await page.getByRole('dialog').waitFor()
  await press(page, 'Escape', 'para')
  expect(await page.getByRole('searchbox').inputValue()).toBe('para')
  await press(page, 'Escape')
  // The last Enter, pressed twice, opens no batch.
  await press(page, 'para', 'Enter', '2', 'Tab', '4', 'Enter', 'Enter')
  await page.getByText('26 tablets fewer than on record: stock on record went down, and the owner is told.').waitFor()
  expect(await held()).toMatchObject({ SOON: 24 })
  await expectUsableInEveryWindow(page)
  await press(page, 'Enter')
  await page.getByText('Batch SOON of Paracetamol 500mg has had its Expiry Check already.').waitFor()
})

test('packs that were sold before their delivery was recorded are said to be, checked or written off', async () => {
  const { page, pc } = counter
  const [zinc] = await stockShelves(pc, ['Zinc'], { quantity: 0 })
  const none = [{ parts: [{ quantity: 0 }] }]
  await pc.core.execute({ type: 'recordOpeningCount', stockItemId: zinc.stockItemId, batches: none })
  await sell(pc, [{ ...zinc, quantity: 3 }])
  const expiry = new Date(pc.clock.now + 30 * DAY_MS).toISOString().slice(0, 10)
  const lines = [{ ...zinc, quantity: 10, batchNumber: 'Z1', expiry, costPerPack: 300 }]
  await pc.core.execute({ type: 'recordDelivery', supplierInvoiceNumber: 'INV 3', lines })
  await page.getByRole('searchbox').fill('zinc')
  await page.getByText('Zinc').waitFor()
  await press(page, 'Enter', '8', 'Enter')
  await page
    .getByText('Batch Z1 holds less than on record: 20 tablets had been sold before a delivery was recorded.')
    .waitFor()
  await page.getByRole('button', { name: 'Write off batch Z1 of Zinc' }).click()
  await press(page, 'Enter', '1', 'Enter', 'Enter', '4071', 'Enter')
  await page
    .getByText('Wrote off 80 tablets of Zinc. 10 of them had been sold before a delivery was recorded.')
    .waitFor()
  await page.getByRole('searchbox').fill('para')
})

test('what another PC corrected meanwhile is not put back with a new batch number', async () => {
  const { page, pc } = counter
  await page.getByRole('button', { name: 'Correct batch SOON of Paracetamol 500mg' }).click()
  await page.getByLabel('Batch number').fill('SOON-2')
  const { rows } = await pc.core.query({ type: 'expiringSoon' })
  const change = { batchId: rows[0]?.batchId ?? '', batchNumber: 'SOON', expiry: '2029-05' }
  const approvalId = await pc.approve({ kind: 'batchCorrection', ...change })
  await pc.core.execute({ type: 'correctBatch', ...change, approvalId })
  await expectUsableInEveryWindow(page)
  await press(page, 'Enter')
  await page.getByText('31 May 2029').waitFor()
  await press(page, '1', 'Enter', 'Enter', '4071', 'Enter', 'Enter')
  await page.getByText('Corrected batch SOON-2 of Paracetamol 500mg.').waitFor()
  const { batches } = await pc.core.query({ type: 'stockItemBatches', stockItemId: counter.goods.stockItemId })
  expect(batches.find(({ batchNumber }) => batchNumber === 'SOON-2')?.expiry).toBe('2029-05-31')
})

test('expired stock is written off, and so is any other batch that is scanned', async () => {
  const { page, pc } = counter
  await page.getByRole('button', { name: 'Expired stock, 1 expired' }).click()
  await page.getByRole('button', { name: 'Write off batch GONE of Paracetamol 500mg' }).click()
  await expectUsableInEveryWindow(page)
  await press(page, '31', 'Enter')
  await page.getByText('That is more than the batch holds on record.').waitFor()
  await press(page, '30', 'Enter', '1', 'Enter', 'Enter', '4071', 'Enter', 'Enter')
  await page.getByText('Wrote off 30 tablets of Paracetamol 500mg.').waitFor()
  await page.getByText('No expired stock on record.').waitFor()
  expect(await held()).not.toHaveProperty('GONE')

  await page.getByRole('button', { name: 'Write off', exact: true }).click()
  await page.getByRole('searchbox').waitFor()
  await press(page, gtinOf(7), 'Enter')
  await page.getByRole('button', { name: 'Write off from batch SOON-2' }).click()
  // The answer is lost, and the write-off is approved again.
  counter.loses = 'adjustStock'
  await press(page, 'Tab', '4', 'Enter', '1', 'Enter', 'Enter', '4071', 'Enter')
  await page.getByText('The approval couldn’t be saved. Please try again.').waitFor()
  // With another number it would be a second write-off: it is refused.
  const howMany = page.getByText('How many to take off?')
  await press(page, 'Escape', 'Escape', 'Escape')
  await howMany.waitFor()
  await press(page, 'Tab', '3', 'Enter', '1', 'Enter', 'Enter', '4071', 'Enter')
  await page.getByText('This is on record already, as you typed it before.').waitFor()
  expect(await held()).toMatchObject({ 'SOON-2': 20 })
  await press(page, 'Escape', 'Escape', 'Escape')
  await howMany.waitFor()
  await press(page, 'Tab', '4', 'Enter', '1', 'Enter', 'Enter', '4071', 'Enter')
  await page.getByText('Wrote off 4 tablets of Paracetamol 500mg.').waitFor()
  expect(await held()).toMatchObject({ 'SOON-2': 20 })

  // Another PC writes most of it off while the approver types.
  await page.getByRole('button', { name: 'Write off from batch SOON-2' }).click()
  await press(page, 'Tab', '4', 'Enter', '1', 'Enter', 'Enter', '407')
  await page.getByLabel('PIN for Ama Mensah').waitFor()
  const { stockItemId } = counter.goods
  const { batches } = await pc.core.query({ type: 'stockItemBatches', stockItemId })
  const batchId = batches.find(({ batchNumber }) => batchNumber === 'SOON-2')?.batchId ?? ''
  const elsewhere = { stockItemId, batchId, quantity: 18 }
  const approvalId = await pc.approve({ kind: 'stockAdjustment', ...elsewhere })
  await pc.core.execute({ type: 'adjustStock', ...elsewhere, approvalId })
  await press(page, '1', 'Enter')
  await page.getByText('That is more than the batch holds on record.').waitFor()
  await press(page, 'Escape', 'Escape', 'Escape')
  await page.getByText('Batch SOON-2 of Paracetamol 500mg holds 2 tablets on record.').waitFor()
  await press(page, 'Escape')
  await expectUsableInEveryWindow(page)
})
