/** Goods come in, are ordered and paid for, by somebody who never waits while each answer takes its time. */
import { gtinOf, stockShelves } from '@corvessa/testing'
import { openBrowser } from '@corvessa/testing/counter-page'
import type { Browser } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { expectUsableInEveryWindow, press, scan, untilRead } from './counter.ts'
import { askWriter } from './page-core.ts'
import { openToldPage } from './told-page.ts'

let browser: Browser
let counter: Awaited<ReturnType<typeof openToldPage>>

beforeAll(async () => {
  browser = await openBrowser()
})
afterAll(() => browser?.close())

const GOODS = [
  'Amoxicillin',
  'Bitters',
  'Cetirizine',
  'Diclofenac',
  'Eye drops',
  'Folic acid',
  'Gauze',
  'Honey',
] as const

beforeEach(async () => {
  counter = await openToldPage(browser, { goods: [...GOODS] })
  await counter.page.getByText('Tap a tile, type or scan to start a Sale').waitFor()
  counter.takes = 300
  counter.says.hardware = { ok: true, paper: '80mm' }
  return () => counter.close()
})

const said = (text: string | RegExp) => counter.page.getByText(text).waitFor()
const refused = (text: string) => counter.page.getByRole('alert').filter({ hasText: text }).waitFor()
const pressOn = async (name: string) => {
  await counter.page.getByRole('button', { name, exact: true }).focus()
  await press(counter.page, 'Enter')
}

test('a delivery of ten lines is typed in on credit', async () => {
  const { page, pc } = counter
  await press(page, 'Control+4')
  const tab = page.getByRole('tab', { name: 'Deliveries' })
  await tab.click()
  await page.getByLabel('Supplier invoice number').waitFor()
  await tab.click() // it is open already: the keyboard stays in it
  await press(page, 'INV-7', 'Enter')
  // A scan is no supplier, not even from a scanner that types as slowly as a person.
  await press(page, '4006381333931', 'Enter')
  const add = async (name: string) => {
    await said(`Add “${name}” as a new Supplier`)
    await untilRead(page) // it is read
    await press(page, 'Enter')
    await page.getByRole('heading', { name: 'Add a Supplier' }).waitFor()
    await press(page, 'Enter')
  }
  await said('Add “4006381333931” as a new Supplier')
  await expectUsableInEveryWindow(page)
  await add('4006381333931')
  await refused('Type the Supplier’s name.')
  // Who types ahead takes the supplier for one that is there: what comes next is no part of a new one's name.
  await press(page, 'Escape', 'Escape', 'osu', 'Enter', 'gauz', 'Enter')
  await said('Add “osugauz” as a new Supplier')
  await press(page, 'Escape', 'osu')
  await add('osu')
  const lines = [...GOODS, 'Amoxicillin', 'Bitters']
  for (const [at, name] of lines.entries()) {
    const next = at % 2 === 0 ? 'Enter' : 'Tab'
    await press(page, name.slice(0, 4), 'Enter', `${at + 1}`, next, `NEW${at}`, next, '31122030', next, '2.5', 'Enter')
  }
  await said('GHS 137.50')
  await expectUsableInEveryWindow(page)
  await pressOn('On credit')
  await said('GHS 137.50 goes on osu’s balance.')
  await pressOn('Record Delivery')
  await press(page, 'Enter', 'Enter')
  await said('Delivery recorded from invoice INV-7. osu is now owed GHS 137.50.')
  expect((await pc.core.query({ type: 'suppliers' })).rows).toMatchObject([{ name: 'osu', balance: 13_750 }])
  expect(await pc.db.selectFrom('batches').select('id').where('batch_number', 'like', 'NEW%').execute()).toHaveLength(
    10,
  )
  // What is typed ahead of a supplier's matches is for the line after them, and an Enter passes by a batch without a number.
  await page.getByLabel('Supplier invoice number').focus()
  await press(page, 'INV-8', 'Enter', 'osu', 'Enter', 'gauz', 'Enter', '12', 'Enter', 'Enter', '31122030', 'Enter', '7')
  await expect.poll(() => page.getByLabel('Cost per pack, line 1').inputValue()).toBe('7')
  expect(await page.getByLabel('Packs, line 1').inputValue()).toBe('12')
  await press(page, 'Shift+Tab', '31022030', 'Enter')
  await page.getByRole('cell', { name: /^That date doesn’t exist/ }).waitFor()
  expect(await page.getByLabel('Cost per pack, line 1').inputValue()).toBe('7.00')
  // The press that takes a line out may be what leaves a wrong day, whose warning moves the lines below.
  await press(page, 'Enter', 'hone', 'Enter')
  await page.getByLabel('Packs, line 2').waitFor()
  await page.getByLabel('Expiry, line 1').fill('30022030')
  await untilRead(page) // it is read
  await page.getByRole('button', { name: 'Remove line 1, Gauze' }).click()
  await page.getByRole('button', { name: 'Remove line 1, Honey' }).waitFor()
})

test('a click waits for the line that was typed before it, while its product is still being looked for', async () => {
  const { page, pc } = counter
  const [gauze] = await pc.core.query({ type: 'searchProducts', text: 'gauze' })
  await pc.core.execute({ type: 'linkBarcode', gtin: gtinOf(1), productId: gauze!.productId, packLevel: 'strip' })
  await press(page, 'Control+4')
  await page.getByRole('tab', { name: 'Deliveries' }).click()
  const record = async (invoice: string, find: () => Promise<void>) => {
    await page.getByLabel('Supplier invoice number').fill(invoice)
    await page.getByLabel('Find a product').focus()
    counter.takes = 2000
    await find()
    await press(page, '12', 'Enter', invoice, 'Enter', '31122030', 'Enter', '2.5', 'Enter')
    await page.getByRole('button', { name: 'Record Delivery' }).click()
  }
  await record('B7', () => press(page, 'gauz', 'Enter'))
  await said('Delivery recorded: 1 batch from invoice B7.')
  await record('B8', () => scan(page, gtinOf(1)))
  await said('Delivery recorded: 1 batch from invoice B8.')
  const batches = pc.db.selectFrom('batches').select('cost_per_pack').where('batch_number', 'in', ['B7', 'B8'])
  expect(await batches.execute()).toEqual([{ cost_per_pack: 250 }, { cost_per_pack: 250 }])
  // So does one into another box, with what is typed there.
  await page.getByLabel('Find a product').focus()
  await press(page, 'gauz', 'Enter')
  await page.getByLabel('Supplier invoice number').click()
  await press(page, '10')
  await expect.poll(() => page.getByLabel('Supplier invoice number').inputValue()).toBe('10')
  expect(await page.getByLabel('Packs, line 1').inputValue()).toBe('')
  await page.getByRole('button', { name: 'Remove line 1, Gauze' }).click()

  // Of a product that isn't found there is nothing to record.
  await record('B9', () => scan(page, gtinOf(2)))
  await said(/^Nothing found for “12/)
  const invoice = page.getByLabel('Supplier invoice number')
  expect(await invoice.inputValue()).toBe('B9')
  await page.getByLabel('Find a product').fill('')
  await scan(page, gtinOf(2))
  await invoice.click()
  await press(page, '7')
  await expect.poll(() => invoice.inputValue()).toBe('B97')
})

test('every match for the next line is in sight, also in the smallest window', async () => {
  const { page, pc } = counter
  await stockShelves(pc, ['Zinc 10mg', 'Zinc 20mg', 'Zinc 40mg'], { quantity: 0 })
  await page.setViewportSize({ width: 911, height: 464 })
  await press(page, 'Control+4')
  await page.getByRole('tab', { name: 'Deliveries' }).click()
  await page.getByLabel('Find a product').focus()
  await press(page, 'gauz', 'Enter')
  await page.getByLabel('Packs, line 1').waitFor()
  await page.getByLabel('Find a product').focus()
  await press(page, 'zinc')
  await page.getByRole('option').nth(2).waitFor()
  const isInSight = (option: Element) => {
    const { x, bottom } = option.getBoundingClientRect()
    return option.contains(document.elementFromPoint(x + 9, bottom - 9))
  }
  await expect.poll(() => page.getByRole('option').nth(2).evaluate(isInSight)).toBe(true)
})

test('a supplier is paid partly from the till, and never more than they are owed', async () => {
  const { page, pc } = counter
  const { supplierId } = await pc.core.execute({ type: 'addSupplier', name: 'Osu Wholesale', phone: '030 222' })
  const line = { ...counter.goods, quantity: 2, batchNumber: 'NEW', expiry: '2031-01-31', costPerPack: 5000 }
  const delivery = { supplierInvoiceNumber: 'INV-7', supplierId, onCredit: true, lines: [line] }
  await pc.core.execute({ type: 'recordDelivery', ...delivery })
  const balance = async () => (await pc.core.query({ type: 'supplier', supplierId })).balance

  await press(page, 'Control+4')
  await page.getByRole('tab', { name: 'Suppliers' }).click()
  await said('Delivery INV-7 on credit')
  await expectUsableInEveryWindow(page)
  await pressOn('Pay Supplier')
  await press(page, '100.01', 'Enter')
  await refused('Osu Wholesale is owed GHS 100.00: pay that or less.')
  await expectUsableInEveryWindow(page)
  // Another PC pays some of it first: that is said before anybody is called over.
  await pc.core.execute({ type: 'recordSupplierPayment', supplierId, amount: 4000, method: 'cash' })
  await press(page, 'Control+a', 'Backspace', 'Enter')
  await refused('Osu Wholesale is owed GHS 60.00: pay that or less.')
  // Another PC may also pay while the approver is called over.
  await press(page, '60', 'Enter', 'Enter', 'Enter')
  await said('Owed after')
  await pc.core.execute({ type: 'recordSupplierPayment', supplierId, amount: 100, method: 'cash' })
  await press(page, '4071', 'Enter')
  await said('That’s more than the Supplier is owed.')
  await said(/^Owed now ?GHS 59.00$/)
  await press(page, 'Escape', 'Escape', 'Escape')
  await pressOn('Pay Supplier')
  // The answer is lost, and the payment is approved again.
  counter.loses = 'recordSupplierPayment'
  await press(page, '24', 'Enter', 'Enter', 'Enter', '4071', 'Enter')
  await said('The approval couldn’t be saved. Please try again.')
  await press(page, '4071', 'Enter')
  await said('Paid Osu Wholesale GHS 24.00 from the till. Now owed GHS 35.00.')
  expect(await balance()).toBe(3500)

  await pressOn('Adjust balance')
  await pc.core.execute({ type: 'recordSupplierPayment', supplierId, amount: 500, method: 'cash' })
  await press(page, '35', 'Enter')
  await refused('Osu Wholesale is owed only GHS 30.00.')
  await press(page, 'Escape')

  // What another PC changed meanwhile is not put back.
  await pressOn('Change details')
  await pc.core.execute({ type: 'changeSupplier', supplierId, phone: '024 555 0100' })
  await press(page, ' Ltd', 'Enter')
  await said('Saved.')
  const { rows } = await pc.core.query({ type: 'suppliers' })
  expect(rows).toMatchObject([{ name: 'Osu Wholesale Ltd', phone: '024 555 0100' }])

  // Who types the next one's name may press "Pay Supplier" at once. Enter names one of whose name the last one's is a part.
  await pc.core.execute({ type: 'addSupplier', name: 'Tema Drugs' })
  await press(page, 'tema')
  await page.getByRole('heading', { name: 'Tema Drugs' }).waitFor()
  await pc.core.execute({ type: 'addSupplier', name: 'Tema' })
  await press(page, 'Control+a', 'tem', 'Enter')
  await page.getByRole('heading', { name: 'Tema', exact: true }).waitFor()
})

test('an order is typed in, made once, printed and copied', async () => {
  const { page, pc } = counter
  await pc.core.execute({ type: 'addSupplier', name: 'Osu Wholesale' })
  await stockShelves(pc, ['Zinc 20mg'], { quantity: 0 })
  await press(page, 'Control+4')
  await page.getByRole('tab', { name: 'Suppliers' }).click()
  await said('No Deliveries or payments yet.')
  await pressOn('New Purchase Order')
  // Where no number is typed, one is ordered.
  await press(
    page,
    'gauz',
    'Enter',
    '12',
    'Enter',
    'hone',
    'Enter',
    '0',
    'Enter',
    'bitt',
    'Enter',
    'Enter',
    'gauz',
    'Enter',
  )
  await page.getByLabel('Quantity, line 2').waitFor()
  // What a scan didn't find is not ordered: nor is another product, for having that number in its name.
  await page.locator('[aria-label="Quantity, line 1"]:focus').waitFor()
  await press(page, 'Enter')
  await scan(page, gtinOf(999))
  await press(page, '20', 'Enter')
  await said('Nothing found for “20”')
  await expectUsableInEveryWindow(page)
  await pressOn('Make Purchase Order')
  await refused('Line 2: type how many, a whole number above zero.')
  await press(page, '3')
  // Nor is it forgotten: it may be for a line that an Enter, pressed twice, has passed by.
  await pressOn('Make Purchase Order')
  await refused('“20” is typed, but nothing is picked. Pick it, or clear the box.')
  await press(page, 'Escape')
  await pressOn('Make Purchase Order')
  await press(page, 'Enter', 'Enter')
  await said(/^Purchase Order \S+-P000001 made for Osu Wholesale\.$/)
  await said('1. Gauze: 12')
  expect(await pc.core.query({ type: 'purchaseOrders' })).toMatchObject({ total: 1, rows: [{ lineCount: 3 }] })
  await expectUsableInEveryWindow(page)

  await pressOn('Copy for WhatsApp')
  await said('Copied. Paste it into the Supplier’s WhatsApp chat.')
  await pressOn('Print')
  await said('Purchase Order printed.')
})

test('a product that isn’t stocked yet gets its first price on the way into a delivery', async () => {
  const { page, pc } = counter
  const packLevels = [
    { name: 'vial', baseUnits: 1 },
    { name: 'box', baseUnits: 5 },
  ]
  await pc.core.execute({ type: 'addLocalProduct', name: 'Insulin', baseUnit: 'vial', packLevels })
  await press(page, 'Control+4')
  await page.getByRole('tab', { name: 'Deliveries' }).click()
  await page.getByLabel('Supplier invoice number').waitFor()
  // The packs, typed on by heart, are no price.
  await press(page, 'INV-7', 'Tab', 'Tab', 'insu', 'Enter', '3', 'Enter')
  await page.getByRole('heading', { name: 'Stock Insulin' }).waitFor()
  await refused('A key you typed wasn’t read. Type it again.')
  await page.waitForTimeout(1100) // then they type anew
  // Nor is the count of the product that is scanned next.
  await press(page, '3')
  await scan(page, gtinOf(1))
  await refused('That was a barcode, not a price.')
  await untilRead(page)
  await press(page, 'Enter')
  await refused('Type the selling price, like 12 or 12.50')
  await press(page, '850')
  await said('GHS 850.00, and it can’t be changed later.')
  await expectUsableInEveryWindow(page)
  // The line comes in the pack that was priced, and its expiry as the pack says it.
  await press(page, 'Control+a', '8.50', 'Enter', '20', 'Enter', 'NEW', 'Enter', '02/2028', 'Enter', '2')
  await said('20 vials')
  await pressOn('Record Delivery')
  await said('Delivery recorded: 1 batch from invoice INV-7.')
  const [insulin] = await pc.core.query({ type: 'searchStockItems', text: 'insulin' })
  expect(insulin).toMatchObject({ prices: [{ packLevel: 'vial', price: 850 }] })
  const { batches } = await pc.core.query({ type: 'stockItemBatches', stockItemId: insulin!.stockItemId })
  expect(batches).toMatchObject([{ quantity: 20, expiry: '2028-02-29' }])
  // The largest pack is for those who have named none.
  await press(page, 'INV-8', 'Tab', 'Tab', 'insu', 'Enter', '20')
  await said('100 vials')
  await press(page, 'Enter', 'Tab', 'Tab', 'Tab', 'Tab', 'lonart')
  await said('Nothing found for “lonart”. Add it as a Local Product under Stock › Products.')
})

test('who asks for an order from one supplier, and clears the half-typed one from another, gets what they asked for', async () => {
  const { page, pc } = counter
  const supplier = await pc.core.execute({ type: 'addSupplier', name: 'Osu Wholesale' })
  await pc.core.execute({ type: 'addSupplier', name: 'Tema Drugs' })
  const osu = { ...supplier, name: 'Osu Wholesale', balance: 0 }
  counter.says.draft = { purchaseOrderId: 'left', supplier: osu, lines: [], note: 'By Friday' }
  await press(page, 'Control+4')
  await page.getByRole('tab', { name: 'Suppliers' }).click()
  await page.getByRole('button', { name: /^Tema Drugs/ }).click()
  await page.getByRole('heading', { name: 'Tema Drugs' }).waitFor()
  await pressOn('New Purchase Order')
  await said('Picked up where you left off')
  await pressOn('Start fresh')
  await page.locator('dialog').getByRole('button', { name: 'Start fresh' }).click()
  await page.locator('.supplier-picked').getByText('Tema Drugs').waitFor()
})

test('a delivery picked up again comes in the packs that its product has by now', async () => {
  const { page, pc } = counter
  const packLevels = [
    { name: 'strip', baseUnits: 10 },
    { name: 'box', baseUnits: 120 },
  ]
  const { productId } = await pc.core.execute({ type: 'addLocalProduct', name: 'Zinc', baseUnit: 'tablet', packLevels })
  const prices = [{ packLevel: 'strip', price: 500 }]
  const { stockItemId } = await pc.core.execute({ type: 'addStockItem', productId, prices })
  const typed = {
    stockItemId,
    name: 'Zinc',
    baseUnit: 'tablet',
    quantityText: '2',
    expiry: '2031-01-31',
    costText: '3',
  }
  const before = [
    { name: 'blister', baseUnits: 10 },
    { name: 'box', baseUnits: 100 },
  ]
  const lines = before.map(({ name }, key) => ({
    ...typed,
    key,
    packLevels: before,
    packLevel: name,
    batchNumber: name,
  }))
  const form = { deliveryId: 'left', supplierInvoiceNumber: 'INV-7', supplier: null, onCredit: false, lines }
  counter.says.draft = form
  await press(page, 'Control+4')
  await page.getByRole('tab', { name: 'Deliveries' }).click()
  await said('Picked up where you left off')
  // They go on with the next line.
  await page.locator('[aria-label="Find a product to add a line"]:focus').waitFor()
  expect(await page.getByLabel('Pack Level, line 2').innerText()).toContain('box (120 tablets)')
  await pressOn('Record Delivery')
  await said('Delivery recorded: 2 batches from invoice INV-7.')
  expect(await pc.core.query({ type: 'stockItemQuantity', stockItemId })).toBe(260)
})

test('nobody hears that a delivery is recorded, since the answer is lost or they have left: the form says so', async () => {
  const { page, pc } = counter
  const openDeliveries = async () => {
    await press(page, 'Control+4')
    await page.getByRole('tab', { name: 'Deliveries' }).click()
    await page.getByLabel('Supplier invoice number').waitFor()
  }
  const typeDelivery = (invoice: string) =>
    press(page, invoice, 'Tab', 'Tab', 'gauz', 'Enter', '3', 'Enter', 'NEW', 'Enter', '31122030', 'Enter', '2')
  const [gauze] = await pc.core.query({ type: 'searchStockItems', text: 'gauze' })
  const stocked = () => pc.core.query({ type: 'stockItemQuantity', stockItemId: gauze?.stockItemId ?? '' })
  await openDeliveries()
  await typeDelivery('INV-7')
  const draft = () => askWriter(page, { kind: 'draft', request: { type: 'read', draft: 'delivery' } })
  await expect.poll(async () => JSON.stringify(await draft())).toContain('"costText":"2"')
  counter.loses = 'recordDelivery'
  await pressOn('Record Delivery')
  await expect.poll(stocked).toBe(1030)
  await page.reload()
  await said('Tap a tile, type or scan to start a Sale')
  await openDeliveries()
  await said('Delivery recorded: 1 batch from invoice INV-7.')
  expect(await page.getByLabel('Supplier invoice number').inputValue()).toBe('')
  expect(await stocked()).toBe(1030)

  // Somebody who leaves for a customer at once, and comes back, also sees that the delivery is recorded.
  await typeDelivery('INV-8')
  await page.evaluate(() => {
    const buttons = [...document.querySelectorAll('button')]
    for (const name of ['Record Delivery', 'Sale']) buttons.find(one => one.textContent === name)?.click()
  })
  await said('Tap a tile, type or scan to start a Sale')
  await expect.poll(stocked).toBe(1060)
  await openDeliveries()
  await said('Delivery recorded: 1 batch from invoice INV-8.')
})
