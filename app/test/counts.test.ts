/** Counting the shelves by scanner and keyboard, while the records take their time. */
import { gtinOf, openStaffedPcs, openTill, type StaffedPc, sell, stockShelves } from '@corvessa/testing'
import { nameOf, openBrowser, openCounterPage } from '@corvessa/testing/counter-page'
import type { Browser, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { expectUsableInEveryWindow, press, scan, untilRead } from './counter.ts'

const GOODS = Array.from({ length: 60 }, (_, at) => `Soap ${at + 1}`)

let browser: Browser
let page: Page
let pc: StaffedPc
/** How long each answer of the records takes, in milliseconds. */
let takes = 0
/** The query that takes two seconds. */
let slowest = ''
/** The command that is recorded next while its answer is lost. */
let loses = ''

beforeAll(async () => {
  browser = await openBrowser()
  ;[pc] = await openStaffedPcs('ka')
  const { core } = pc
  await stockShelves(pc, ['Zinc', ...GOODS])
  for (const [at, name] of GOODS.entries()) {
    const { rows } = await core.query({ type: 'products', text: name })
    const productId = rows.find(product => product.name === name)?.productId ?? ''
    await core.execute({ type: 'linkBarcode', gtin: gtinOf(at), productId, packLevel: 'strip' })
  }
  await openTill(pc)
  page = await openCounterPage(browser, {
    status: { kind: 'ready', registered: true, ownerToSetUp: null },
    answer: async request => {
      const ms = nameOf(request) === slowest ? 2000 : takes
      if (ms > 0) await new Promise(resolve => setTimeout(resolve, ms))
      if (request.kind === 'execute') {
        const answer = await core.execute(request.command as never)
        if (nameOf(request) !== loses) return answer
        loses = ''
        throw new Error('The writer went away.')
      }
      if (request.kind === 'query') return core.query(request.query as never)
      return request.kind === 'hardware' ? { drawer: null, receipt: null } : undefined
    },
  })
})
afterAll(async () => {
  await browser?.close()
  await pc?.close()
})

const openCounts = async () => {
  await page
    .getByRole('button', { name: /^Stock/ })
    .first()
    .waitFor()
  await press(page, 'Control+4')
  await page.getByRole('tab', { name: 'Counts' }).click()
}

const lines = async (countId: string) => {
  const { rows } = await pc.core.query({ type: 'stockCountLines', countId, sort: 'name', limit: 200 })
  return new Map(rows.map(({ name, parts }) => [name, parts.map(({ packLevel, quantity }) => [packLevel, quantity])]))
}

test('sixty stock items are counted ahead of the records, and each count is its own', {
  timeout: 600_000, // each answer takes its time, and a busy machine much more
}, async () => {
  await openCounts()
  await page.getByText('No Stock Counts yet').waitFor()
  await expectUsableInEveryWindow(page)
  takes = 300
  await page.getByRole('button', { name: 'Start a Stock Count' }).click()
  for (const at of GOODS.keys()) {
    await scan(page, gtinOf(at))
    await press(page, String(at), 'Enter')
  }
  await page.getByText('60 counted').waitFor({ timeout: 500_000 })
  takes = 0
  const count = await pc.core.query({ type: 'stockCountInProgress' })
  const counted = await lines(count?.countId ?? '')
  expect(counted).toEqual(new Map(GOODS.map((name, at) => [name, [['strip', at]]])))
  await page.getByText('Counted Soap 60: 59 strips.').waitFor()
  await expectUsableInEveryWindow(page)
})

test('no count is replaced unnoticed, and a scan into a count leaves it as it was typed', async () => {
  await scan(page, gtinOf(3)) // nothing is typed: the next scan is for the next one
  await page.getByText('Counted already: 3 strips.').waitFor()
  await scan(page, gtinOf(4), ['Enter'], 90) // long since out of the lines that are shown
  await page.getByText('Counted already: 4 strips.').waitFor()
  await press(page, 'Tab', '7')
  await page.getByRole('button', { name: 'Finish counting' }).click()
  await page.getByRole('alert').filter({ hasText: 'This count isn’t recorded yet.' }).waitFor()
  // A customer comes in between.
  await press(page, 'Control+1')
  await page.getByText('Tap a tile, type or scan to start a Sale').waitFor()
  await press(page, 'Control+4')
  await expect.poll(() => page.getByLabel('How many tablet of Soap 5').inputValue()).toBe('7')
  await page.getByLabel('How many tablet of Soap 5').focus()
  await scan(page, gtinOf(5))
  await page.getByRole('alert').filter({ hasText: 'That scan didn’t count.' }).waitFor()
  // Nor does a count that is typed for the scanned product without a look: 72 tablets were never there. The next scan waits too.
  await press(page, '2', 'Enter')
  await page.getByText('No Stock Item matches “2”.').waitFor()
  await scan(page, gtinOf(6))
  await page
    .getByRole('button', { name: /^Record count/ })
    .and(page.locator(':focus'))
    .waitFor()
  await untilRead(page)
  await press(page, 'Enter')
  await page.getByText('Counted Soap 5: 4 strips, 7 tablets. Before, it was 4 strips.').waitFor()

  await scan(page, gtinOf(5))
  await press(page, '1.5', 'Enter')
  await page.getByRole('alert').filter({ hasText: 'Counts are whole numbers.' }).waitFor()
  await expectUsableInEveryWindow(page)
  // Nor does a count for a product whose name was typed into the box, after a forgotten Enter.
  await press(page, '3', 'zinc', 'Enter', '8', 'Enter')
  await expect.poll(() => page.getByLabel('How many strip of Soap 6').inputValue()).toBe('3zinc8')
  await press(page, 'Escape')

  // A count stands for the minute it was taken in: what is only looked at isn't counted anew.
  await press(page, 'soap 7')
  await page.getByRole('option', { name: /^Soap 7/ }).waitFor()
  await press(page, 'Enter', 'Enter')
  await page.getByText('Counted already: 6 strips.').waitFor()
  await press(page, 'Escape')

  // What is looked for in the sheet changes nothing about the count.
  await page.getByRole('searchbox').fill('soap 33')
  await page.getByText('1 of 1').waitFor()
  await page.getByRole('button', { name: 'Take Soap 33 out of the count' }).click({ delay: 600 })
  await page.getByText('Took Soap 33 out of the count.').waitFor()
  const counting = await pc.core.query({ type: 'stockCountInProgress' })
  const latest = await pc.core.query({ type: 'stockCountLines', countId: counting?.countId ?? '', limit: 1 })
  expect(latest.rows[0]?.name).toBe('Soap 5')
  // The click waits for the count that was typed before it.
  takes = 500
  await scan(page, gtinOf(7))
  await press(page, '7', 'Enter')
  await page.getByRole('button', { name: 'Finish counting' }).click()
  await page.getByText('59 Stock Items counted.').waitFor()
  takes = 0
  await page.getByText('Counted Soap 8: 7 strips.').waitFor()
  await press(page, 'Enter')
  await page.getByText('Counting finished: the count waits for approval.').waitFor()
  expect(await pc.core.query({ type: 'stockCountInProgress' })).toBeNull()
})

test('the count is approved, and is the stock on record from then on', async () => {
  await page.getByText('−953 tablets').waitFor()
  await expectUsableInEveryWindow(page)
  await page.getByRole('button', { name: 'Approve the count' }).click()
  await press(page, '1', 'Enter', 'Enter', '4071', 'Enter')
  await page.getByText('Stock Count approved. 59 Stock Items adjusted to their counts.').waitFor()
  const [soap] = await pc.core.query({ type: 'searchStockItems', text: 'soap 5' })
  expect(await pc.core.query({ type: 'stockItemQuantity', stockItemId: soap?.stockItemId ?? '' })).toBe(47)

  await sell(pc, [{ stockItemId: soap?.stockItemId ?? '', packLevel: 'strip', quantity: 5 }])
  await page.getByRole('button', { name: 'Missing Stock' }).click()
  await page.getByText('−3 tablets').waitFor()
  await expectUsableInEveryWindow(page)
  await page.getByTitle('Count Soap 5 in a Stock Count').click()
  await press(page, '2', 'Enter')
  await page.getByText('Counted Soap 5: 2 strips.').waitFor()
})

test('a barcode that nobody knows is linked to its pack, and counted at once', async () => {
  const { rows } = await pc.core.query({ type: 'products', text: 'zinc' })
  const box = { name: 'box', baseUnits: 100 }
  await pc.core.execute({ type: 'addPackLevel', productId: rows[0]?.productId ?? '', packLevel: box })
  await scan(page, gtinOf(999))
  await page.getByText('That barcode isn’t on record.').waitFor()
  await press(page, 'Alt+l')
  await page.getByRole('heading', { name: 'Link this barcode' }).waitFor()
  await expectUsableInEveryWindow(page)
  await press(page, 'zinc', 'Enter', 'Enter')
  await page.getByText('Printed on one').waitFor()
  await untilRead(page) // sooner, the second Enter would link a pack that nobody has seen
  await press(page, 'Enter')
  await page.getByText('Linked: a scan of it is one strip of Zinc.').waitFor()
  // The typed number counts strips, though the field for boxes comes first.
  await press(page, '5', 'Enter')
  await page.getByText('Counted Zinc: 5 strips.').waitFor()

  // A product that was never counted begins with what is on the shelf, in as many batches as there are.
  await pc.core.execute({
    type: 'addLocalProduct',
    name: 'Gauze',
    baseUnit: 'roll',
    packLevels: [{ name: 'roll', baseUnits: 1 }],
  })
  await page.getByRole('button', { name: 'Opening Count' }).click()
  takes = 300
  await press(page, 'gauze', 'Enter', '12', 'Enter')
  await page.getByRole('alert').filter({ hasText: 'Type the price it sells for.' }).waitFor()
  await press(page, '4.50', 'Enter')
  await page.getByText('Counted Gauze: 12 rolls on the shelf.').waitFor()
  await expectUsableInEveryWindow(page)
  takes = 0
})

test('whoever counts on without a look gives no product the next one’s count as its price', async () => {
  const { core } = pc
  const packLevels = [{ name: 'pair', baseUnits: 1 }]
  const { productId } = await core.execute({ type: 'addLocalProduct', name: 'Gloves', baseUnit: 'pair', packLevels })
  await core.execute({ type: 'linkBarcode', gtin: gtinOf(950), productId, packLevel: 'pair' })
  // A scan goes to the search, though the mouse was elsewhere last.
  await page.getByRole('button', { name: 'Not yet counted', exact: true }).click()
  await scan(page, gtinOf(950))
  await press(page, '12', 'Enter')
  await page.getByRole('alert').filter({ hasText: 'Type the price it sells for.' }).waitFor()
  await press(page, 'soap', 'Enter', '7', 'Enter')
  const price = page.getByLabel(/^Selling price of one pair/)
  await expect.poll(() => price.inputValue()).toBe('soap7')
  await scan(page, gtinOf(1))
  await press(page, '7', 'Enter')
  await page.getByRole('alert').filter({ hasText: 'No Stock Item matches “7”.' }).waitFor()
  expect(await price.inputValue()).toBe('soap7')
  await price.focus()
  await press(page, 'Control+a', '3.50', 'Enter')
  await page.getByText('Counted Gloves: 12 pairs on the shelf.').waitFor()
  const [gloves] = await core.query({ type: 'searchStockItems', text: 'gloves' })
  expect(gloves?.prices).toEqual([{ packLevel: 'pair', price: 350 }])
})

test('who counts what another PC has stocked meanwhile reads which price stands', async () => {
  const { core } = pc
  const packLevels = [{ name: 'jar', baseUnits: 1 }]
  const { productId } = await core.execute({
    type: 'addLocalProduct',
    name: 'Shea butter',
    baseUnit: 'jar',
    packLevels,
  })
  await press(page, 'shea', 'Enter', '12')
  await core.execute({ type: 'addStockItem', productId, prices: [{ packLevel: 'jar', price: 500 }] })
  await page.getByLabel(/^Selling price of one jar/).focus()
  await press(page, '6', 'Enter')
  await page.getByText('12 jars on the shelf. It was stocked meanwhile and keeps its price: GHS 5.00 a jar.').waitFor()
})

test('what is scanned while the list is still being read is what is counted', async () => {
  const { core } = pc
  const packLevels = [{ name: 'bottle', baseUnits: 1 }]
  for (const [at, name] of ['Honey', 'Iodine', 'Jelly 4', 'Kohl', 'Lint', 'Maize', 'Nuts'].entries()) {
    const { productId } = await core.execute({ type: 'addLocalProduct', name, baseUnit: 'bottle', packLevels })
    await core.execute({ type: 'addStockItem', productId, prices: [{ packLevel: 'bottle', price: 500 }] })
    await core.execute({ type: 'linkBarcode', gtin: gtinOf(900 + at), productId, packLevel: 'bottle' })
  }
  await openCounts()
  await page.getByRole('button', { name: 'Opening Count', exact: true }).click()
  await page.getByRole('heading', { name: 'Opening Count' }).waitFor()
  await page.getByRole('searchbox').focus()
  // A count that is typed into the search goes nowhere, and the screen says so.
  await press(page, '6', 'Enter')
  await page.getByRole('alert').filter({ hasText: 'No Stock Item matches “6”.' }).waitFor()
  slowest = 'countItems'
  await press(page, 'honey', 'Enter', '3', 'Tab', 'Space', 'Tab', 'B7', 'Enter')
  await scan(page, gtinOf(901))
  await press(page, '4', 'Enter')
  await page.getByText('Counted Iodine: 4 bottles on the shelf.').waitFor()
  expect(await pc.db.selectFrom('batches').select('id').where('batch_number', '=', 'B7').execute()).toHaveLength(1)
  // A product that is counted already takes no count, and the digits that are typed for it find no other product.
  await scan(page, gtinOf(900))
  await press(page, '4', 'Enter')
  await scan(page, gtinOf(902))
  await press(page, '5', 'Enter')
  await page.getByText('Counted Jelly 4: 5 bottles on the shelf.').waitFor()
  slowest = ''

  // Two scans in a row: no count was typed for the first product. The scanner is slow, and the person never waits.
  takes = 300
  await scan(page, gtinOf(903))
  await scan(page, gtinOf(904), ['Enter'], 90)
  await press(page, '12')
  await expect.poll(() => page.getByLabel('How many bottle of Lint').inputValue()).toBe('12')
  takes = 0
  await page.getByRole('button', { name: 'Another batch' }).click()
  // When a batch too many is taken out, the keyboard goes on in the one that is left.
  await page.getByRole('button', { name: 'Remove batch 2' }).focus()
  await press(page, 'Enter', '12')
  await page.getByRole('button', { name: 'Another batch' }).click()
  // The Enter, pressed twice, opens nothing else.
  await press(page, '345', 'Enter', 'Enter')
  await page.getByText('Counted Lint: 357 bottles on the shelf.').waitFor()
  await page.getByRole('searchbox').and(page.locator(':focus')).waitFor()
  // Whoever presses an item while another one is being recorded is shown that one, not the next of the list.
  await page.getByRole('button', { name: /^Kohl/ }).click()
  await page.getByLabel('How many bottle of Kohl').fill('2')
  takes = 500
  await page.getByRole('button', { name: 'Record Opening Count' }).click()
  await page.getByRole('button', { name: /^Nuts/ }).click()
  await page.getByText('Counted Kohl: 2 bottles on the shelf.').waitFor()
  await page.getByRole('heading', { name: 'Nuts' }).waitFor()
  takes = 0
})

test.each([
  ['stocked', 'Kenkey'],
  ['not stocked yet', 'Lozenges'],
])('an opening count of what is %s stands though its answer was lost, and is shown to', async (state, name) => {
  const { core } = pc
  const packLevels = [{ name: 'bottle', baseUnits: 1 }]
  const { productId } = await core.execute({ type: 'addLocalProduct', name, baseUnit: 'bottle', packLevels })
  const prices = [{ packLevel: 'bottle', price: 500 }]
  if (state === 'stocked') await core.execute({ type: 'addStockItem', productId, prices })
  await openCounts()
  await page.getByRole('button', { name: 'Opening Count', exact: true }).click()
  await page.getByRole('searchbox').focus()
  const row = page.getByRole('button', { name: new RegExp(name) })
  await press(page, 'Control+a', name)
  await row.waitFor()
  loses = 'recordOpeningCount'
  await press(page, 'Enter', '3', 'Enter')
  if (state !== 'stocked') {
    await page.getByRole('alert').filter({ hasText: 'Type the price it sells for.' }).waitFor()
    await press(page, '5', 'Enter')
  }
  await page.getByText('Counted already. Its stock is on record now: correct it with a Stock Count.').waitFor()
  await row.getByText('Counted', { exact: true }).waitFor()
  // The keyboard is back in the search, for the next product.
  await press(page, 'soap 9')
  await expect.poll(() => page.getByRole('searchbox').inputValue()).toBe('soap 9')
})
