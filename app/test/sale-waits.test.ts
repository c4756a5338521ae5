/** Selling while the records take their time, or know something else by now than the page does. */
import { ghanaCatalogueFixture } from '@corvessa/country-pack-ghana'
import { chanceOf, openStaffedPcs, openTill, type StaffedPc, sell } from '@corvessa/testing'
import { nameOf, openBrowser, openCounterPage } from '@corvessa/testing/counter-page'
import type { Browser, Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { WriterRequest } from '../src/shared/writer-requests.ts'
import { expectUsable, press, scan, untilRead } from './counter.ts'

type Command = Parameters<StaffedPc['core']['execute']>[0]
type Query = Parameters<StaffedPc['core']['query']>[0]

let browser: Browser
let pc: StaffedPc

beforeAll(async () => {
  browser = await openBrowser()
})
afterAll(() => browser?.close())

/** All are of class C: none needs a prescription. */
const stocked = { Paracetamol: 250, Cetirizine: 700, 'Zinc sulphate dispersible': 800 }
const listed = (name: string) => ghanaCatalogueFixture.products.find(product => product.name === name)!
const barcodeOf = (name: string) => listed(name).barcodes.find(({ packLevel }) => packLevel === 'strip')!.gtin

beforeEach(async () => {
  ;[pc] = await openStaffedPcs('ka')
  await pc.core.loadMasterCatalogue(ghanaCatalogueFixture)
  for (const [name, price] of Object.entries(stocked)) {
    await pc.core.execute({
      type: 'addStockItem',
      productId: listed(name).productId,
      prices: [{ packLevel: 'strip', price }],
    })
  }
  await openTill(pc)
  return () => pc.close()
})

const openSale = async (between: (request: WriterRequest, answer: unknown) => unknown): Promise<Page> => {
  const ask = async (request: WriterRequest): Promise<unknown> => {
    if (request.kind === 'execute') return pc.core.execute(request.command as Command)
    if (request.kind === 'query') return pc.core.query(request.query as Query)
    return { ownChain: { state: 'ok' }, hardware: { drawer: null, receipt: null } }[request.kind as string]
  }
  const page = await openCounterPage(browser, {
    status: { kind: 'ready', registered: false, ownerToSetUp: null },
    answer: async request => between(request, await ask(request)),
  })
  await page.getByText('Tap a tile, type or scan to start a Sale').waitFor()
  return page
}

const sales = async () => (await pc.core.query({ type: 'tillSales' })).rows
const basket = (page: Page) => page.getByRole('complementary', { name: 'Basket' })

test('who never waits gets the one right sale, however slow the records are', async () => {
  let slow = false
  let searching = 0
  let searchesAtOnce = 0
  const page = await openSale(async (request, answer) => {
    const searches = request.kind === 'query' && (request.query as Query).type === 'searchProducts' ? 1 : 0
    searching += searches
    searchesAtOnce = Math.max(searchesAtOnce, searching)
    if (slow) await new Promise(resolve => setTimeout(resolve, 300))
    searching -= searches
    return answer
  })
  slow = true
  await scan(page, barcodeOf('Paracetamol'))
  await page.keyboard.type('2 cetir', { delay: 100 })
  await press(page, 'Enter')
  await scan(page, barcodeOf('Ibuprofen')) // nobody sells it here yet: it asks for its price
  await page.keyboard.type('4.50', { delay: 100 })
  await press(page, 'Enter')
  await page.keyboard.type('zinc', { delay: 100 })
  await press(page, 'ArrowDown', 'Enter', 'Enter', 'Enter', 'Enter')
  await page.getByText('No change').waitFor()
  await scan(page, barcodeOf('Cetirizine'))
  await basket(page).getByText('1 line').waitFor()
  expect(await basket(page).getByRole('listitem').innerText()).toContain('Cetirizine 10mg')
  expect(await sales()).toMatchObject([{ total: 250 + 2 * 700 + 450 + 800 }])
  expect(searchesAtOnce).toBe(1) // a sale would wait behind the others
})

/** The keys with which people pay by heart, after the last line. The banknote is more than any of these sales comes to. */
const WAYS_TO_PAY = [
  { by: 'cash', keys: ['Enter', 'Enter'] },
  { by: 'cash', keys: ['F1', '200', 'Enter'] },
  { by: 'momo', keys: ['F2', 'Enter'] },
  { by: 'credit', keys: ['F3', 'osu', 'Enter'] },
]

test.each([1, 2])(
  'whatever is typed ahead of whatever answers, each sale is the one that was meant: %i',
  async seed => {
    const chance = chanceOf(seed)
    for (const name of ['Adom Transport', 'Osu Clinic']) await pc.core.execute({ type: 'addCreditAccount', name })
    const page = await openSale(async (_, answer) => {
      await new Promise(resolve => setTimeout(resolve, chance.below(900)))
      return answer
    })
    const typed = chanceOf(seed)
    const type = async (...keys: string[]) => {
      for (const key of keys) {
        await page.waitForTimeout(40 + typed.below(120))
        if (/^(Enter|F\d)$/.test(key)) await page.keyboard.press(key)
        else await page.keyboard.type(key, { delay: 40 + typed.below(60) })
      }
    }
    const meant: object[] = []
    for (let sale = 0; sale < 5; sale++) {
      const names = typed.shuffled(Object.keys(stocked)).slice(typed.below(3))
      const lines = names.map(name => ({ name, quantity: 1 + typed.below(4) }))
      for (const { name, quantity } of lines) {
        const count = quantity > 1 ? `${quantity} ` : ''
        const entry = typed.pick(['name', 'Enter', 'Tab'])
        if (entry === 'name') await type(`${count}${name}`, 'Enter')
        else {
          await type(count)
          await scan(page, barcodeOf(name), [entry])
          if (entry === 'Tab') await type('Enter')
        }
      }
      const { by, keys } = typed.pick(WAYS_TO_PAY)
      await type(...keys)
      const total = lines.reduce((sum, { name, quantity }) => sum + quantity * stocked[name as keyof typeof stocked], 0)
      meant.unshift({
        total,
        [by]: total,
        lines: lines.map(({ name, quantity }) => ({ name: expect.stringContaining(name), quantity })),
      })
    }
    await expect.poll(async () => (await sales()).length).toBe(meant.length)
    expect(await sales()).toMatchObject(meant)
  },
)

const takingTheirTime = () =>
  openSale(async (_, answer) => {
    await new Promise(resolve => setTimeout(resolve, 300))
    return answer
  })

test('who signs in and scans at once loses nothing, however long the PIN and the new session take', async () => {
  const page = await takingTheirTime()
  await page.getByRole('button', { name: 'Switch staff' }).click()
  await page.getByRole('button', { name: 'Ama Mensah' }).waitFor()
  await press(page, 'am', 'Enter', '4071', 'Enter')
  await scan(page, barcodeOf('Paracetamol'))
  await press(page, '2 cetir', 'Enter', 'F1', '20', 'Enter')
  await page.getByText('GHS 3.50').waitFor()
  expect(await sales()).toMatchObject([{ total: 250 + 2 * 700 }])
})

test('who charges an account typed ahead charges that one; a banknote typed ahead is no first price', async () => {
  for (const name of ['Abena', 'Adom Transport']) await pc.core.execute({ type: 'addCreditAccount', name })
  // What would bring up something new to read is answered once all is typed, however long this machine takes for it.
  let typed = Promise.withResolvers<void>()
  const page = await openSale(async (request, answer) => {
    await new Promise(resolve => setTimeout(resolve, 300))
    const asked = JSON.stringify(request)
    if (asked.includes(barcodeOf('Ibuprofen')) || asked.includes('"text":"adomm"')) await typed.promise
    return answer
  })
  await scan(page, barcodeOf('Paracetamol'))
  await press(page, 'F3', 'adom', 'Enter')
  await page.getByText('Adom Transport now owes GHS 2.50').waitFor()

  await scan(page, barcodeOf('Cetirizine'))
  await scan(page, barcodeOf('Ibuprofen')) // nobody sells it here yet
  await press(page, 'F1', '20', 'Enter')
  typed.resolve()
  const price = page.getByRole('dialog').getByRole('textbox')
  await price.waitFor()
  await page.waitForTimeout(1000)
  expect([await price.inputValue(), (await sales()).length]).toEqual(['', 1])
  await press(page, '4.50', 'Enter')
  await page.getByRole('alert').filter({ hasText: 'Does it sell for GHS 4.50?' }).waitFor()
  await page.waitForTimeout(1100) // nobody reads it sooner
  await press(page, 'Enter', 'F1', '20', 'Enter')
  await page.getByText('GHS 8.50').waitFor()

  // A slip in the name makes no account before somebody has read that there is none, and charges none at the same press.
  const accounts = async () => (await pc.core.query({ type: 'creditAccounts' })).total
  typed = Promise.withResolvers()
  await scan(page, barcodeOf('Paracetamol'))
  await press(page, 'F3', 'adomm', 'Enter')
  typed.resolve()
  const offer = page.getByRole('button', { name: 'Add “adomm” as a Credit Account' })
  await offer.waitFor()
  await page.waitForTimeout(1000)
  expect(await accounts()).toBe(2)
  await press(page, 'Enter', 'Enter')
  await expect.poll(accounts).toBe(3)
  await page.waitForTimeout(1000)
  expect(await sales()).toHaveLength(2)
})

test('a count typed ahead for the next scan is no part of a first price', async () => {
  const typed = Promise.withResolvers<void>()
  const page = await openSale(async (request, answer) => {
    if (JSON.stringify(request).includes(barcodeOf('Ibuprofen'))) await typed.promise
    return answer
  })
  await scan(page, barcodeOf('Ibuprofen')) // nobody sells it here yet
  await press(page, '3')
  await scan(page, barcodeOf('Cetirizine'))
  typed.resolve()
  await page.getByRole('alert').filter({ hasText: 'That was a barcode, not a price.' }).waitFor()
  expect(await page.getByRole('dialog').getByRole('textbox').inputValue()).toBe('')
  await press(page, '12.50', 'Enter')
  await basket(page).getByText('GHS 12.50').first().waitFor()
})

test('of two packs of a product that nobody has priced, the second is missing until it is scanned again', async () => {
  const page = await openSale((_, answer) => answer)
  await scan(page, barcodeOf('Ibuprofen'))
  await page.getByRole('dialog').getByRole('textbox').waitFor()
  await scan(page, barcodeOf('Ibuprofen'))
  await page.getByRole('alert').filter({ hasText: 'That was a barcode, not a price.' }).waitFor()
  await press(page, '12.50', 'Enter')
  await page.getByRole('alert').filter({ hasText: 'Not added to the basket: one more Ibuprofen 400mg.' }).waitFor()
  await scan(page, barcodeOf('Ibuprofen'))
  await press(page, 'F1', '50', 'Enter')
  await expect.poll(sales).toMatchObject([{ total: 2500 }])
})

test('who pays by Enter, a banknote and Enter gives it to no product that nobody has priced', async () => {
  const typed = Promise.withResolvers<void>()
  const page = await openSale(async (request, answer) => {
    if (JSON.stringify(request).includes(barcodeOf('Ibuprofen'))) await typed.promise
    return answer
  })
  await scan(page, barcodeOf('Ibuprofen'))
  await scan(page, '', ['Enter', '5', '0', 'Enter'], 450)
  typed.resolve()
  await page.getByRole('alert').filter({ hasText: 'A key you typed wasn’t read.' }).waitFor()
  await page.waitForTimeout(1100) // then they type anew
  await press(page, '50', 'Enter')
  await page.getByRole('alert').filter({ hasText: 'Does it sell for GHS 50.00?' }).waitFor()
  await press(page, '12.50', 'Enter')
  await basket(page).getByText('GHS 12.50').first().waitFor()
})

test.each([
  { begins: 'F1', waits: 'for the customer’s money' },
  { begins: 'Enter', waits: 'before they pay' },
])('nor does who presses $begins and waits $waits', async ({ begins }) => {
  const page = await openSale((_, answer) => answer)
  await scan(page, barcodeOf('Ibuprofen'))
  const price = page.getByRole('dialog').getByRole('textbox')
  await price.waitFor()
  await page.waitForTimeout(1100)
  await press(page, begins)
  await page.waitForTimeout(1100)
  await press(page, '50', 'Enter', 'Enter')
  await page.getByRole('alert').filter({ hasText: 'Does it sell for GHS 50.00?' }).waitFor()
  await press(page, '12.50', 'Enter')
  await basket(page).getByText('GHS 12.50').first().waitFor()
})

test('who presses Enter twice behind a name is asked for its first price, and nothing more', async () => {
  const page = await openSale((_, answer) => answer)
  await press(page, 'ibuprofen 400', 'Enter', 'Enter')
  await page.getByRole('alert').filter({ hasText: 'A key you typed wasn’t read.' }).waitFor()
  await page.waitForTimeout(1100)
  await press(page, '12.50', 'Enter')
  await basket(page).getByText('GHS 12.50').first().waitFor()
})

test('a scanner may be as slow as a person, or end with Tab', async () => {
  const page = await takingTheirTime()
  const slowly = (code: string) => scan(page, code, ['Enter'], 70)
  await slowly(`2${barcodeOf('Paracetamol')}`)
  await basket(page).getByText('GHS 5.00').first().waitFor()
  await press(page, 'zinc', 'Enter') // still waits for its matches when the Tab comes
  await scan(page, barcodeOf('Cetirizine'), ['Tab'])
  await press(page, 'Enter')
  await basket(page).getByText('3 lines').waitFor()
  await slowly('6031000001')
  await page.getByRole('alert').filter({ hasText: 'Nothing found for “6031000001”' }).waitFor()

  await press(page, 'F2')
  await slowly(barcodeOf('Cetirizine'))
  await page.getByRole('alert').filter({ hasText: 'That was a barcode, not a MoMo Reference.' }).waitFor()
  expect(await sales()).toEqual([])
  await scan(page, '4006381333931', ['Enter'], 150) // a person's, which looks like a barcode
  await page.getByRole('alert').filter({ hasText: 'Go back, or complete this Sale as it is.' }).waitFor()
  await untilRead(page)
  await press(page, 'Enter')
  await page.getByText('MoMo Reference 4006381333931').waitFor()
})

test('a price that changed since the scan is shown before anybody pays it', async () => {
  const page = await openSale((request, answer) => {
    if (!JSON.stringify(request).includes('productByBarcode')) return answer
    return JSON.parse(JSON.stringify(answer).replaceAll('"price":250', '"price":200'))
  })
  await scan(page, barcodeOf('Paracetamol'))
  await basket(page).getByText('1 line').waitFor()
  await press(page, 'Enter', 'Enter')
  await page.getByText('Another price since it went into the basket: Paracetamol 500mg.').waitFor()
  expect(await sales()).toEqual([])
  await press(page, 'Enter')
  await page.getByText('No change').waitFor()
  expect(await sales()).toMatchObject([{ total: 250 }])
})

test('a product that was merged since it was found is sold, at the price that it has now', async () => {
  const { productId: twin, name, strength, form, baseUnit, packLevels } = listed('Ibuprofen')
  const own = { name, strength, form, baseUnit, packLevels: [...packLevels] }
  const { productId } = await pc.core.execute({ type: 'addLocalProduct', ...own })
  const prices = [{ packLevel: 'strip', price: 650 }]
  const { stockItemId } = await pc.core.execute({ type: 'addStockItem', productId, prices })
  const page = await openSale((request, answer) => {
    if (!JSON.stringify(request).includes('searchProducts')) return answer
    return JSON.parse(JSON.stringify(answer).replaceAll('"price":650', '"price":600'))
  })
  await press(page, 'ibupro', 'Enter')
  await basket(page).getByText('1 line').waitFor()
  await pc.core.execute({ type: 'mergeProduct', stockItemId, productId: twin })
  await press(page, 'Enter', 'Enter')
  await page.getByText('Another price since it went into the basket: Ibuprofen 400mg.').waitFor()
  await press(page, 'Enter')
  await page.getByText('No change').waitFor()
  expect(await sales()).toMatchObject([{ total: 650 }])
})

test('a medicine that has come to need a prescription since it was found asks for whom it is', async () => {
  const packLevels = [{ name: 'strip', baseUnits: 10 }]
  const { productId } = await pc.core.execute({
    type: 'addLocalProduct',
    name: 'Codeine',
    baseUnit: 'tablet',
    packLevels,
  })
  await pc.core.execute({ type: 'addStockItem', productId, prices: [{ packLevel: 'strip', price: 900 }] })
  const page = await openSale((_, answer) => answer)
  await press(page, 'codeine', 'Enter')
  await basket(page).getByText('1 line').waitFor()
  await pc.core.execute({ type: 'setRegulatoryAttributes', productId, medicineClass: 'A' })
  await press(page, 'Enter', 'Enter')
  await page.getByText('For these prescription medicines').waitFor()
  await press(page, 'F6', 'Enter')
  await page.getByText('Dispensed, no patient named').waitFor()
  expect(await sales()).toMatchObject([{ total: 900 }])
})

test('a till that has come to be somebody else’s is counted first, and the basket isn’t lost by it', async () => {
  await pc.signIn('seller')
  const page = await openSale((_, answer) => answer)
  await press(page, 'cetir', 'Enter')
  await basket(page).getByText('Cetirizine').waitFor()
  await pc.signIn('owner')
  await pc.core.execute({ type: 'setPharmacySettings', splitTillAtHandover: true })
  await pc.signIn('seller')
  await press(page, 'F1')
  await untilRead(page) // sooner, an Enter belongs to the F1
  await press(page, 'Enter')
  await page.getByRole('heading', { name: /till is still open$/ }).waitFor()
  await page.getByRole('button', { name: /^Count/ }).click()
  await page.getByRole('alertdialog').getByText('1 line').waitFor()
})

test('a press picks nobody of the name before, however late those of the name just typed come', async () => {
  for (const name of ['Adom Transport', 'Zed Clinic']) await pc.core.execute({ type: 'addCreditAccount', name })
  const waits = Promise.withResolvers<void>()
  const page = await openSale(async (request, answer) => {
    if (JSON.stringify(request).includes('"text":"zed"')) await waits.promise
    return answer
  })
  await scan(page, barcodeOf('Paracetamol'))
  await basket(page).getByText('1 line').waitFor()
  await press(page, 'F3')
  const account = page
    .getByRole('dialog')
    .getByRole('definition')
    .filter({ hasText: /^(Adom Transport|Zed Clinic)$/ })
  await account.filter({ hasText: 'Adom Transport' }).waitFor()
  await press(page, 'zed')
  const confirm = page.getByRole('button', { name: /^Put on account/ })
  await confirm.click()
  waits.resolve()
  await account.filter({ hasText: 'Zed Clinic' }).waitFor()
  expect(await sales()).toEqual([])
  await confirm.click()
  await page.getByText('Zed Clinic now owes GHS 2.50').waitFor()
})

test('a sale whose answer was lost is completed again: there is one, and its receipt prints once', async () => {
  let lost = false
  const printed: string[] = []
  const page = await openSale((request, answer) => {
    if (request.kind === 'hardware' && request.request.type === 'completed')
      printed.push(JSON.stringify(request.request.receipt))
    if (nameOf(request) !== 'recordSale' || lost) return answer
    lost = true
    throw new Error('The writer went away.')
  })
  await scan(page, barcodeOf('Paracetamol'))
  await press(page, 'F1', '60', 'Enter')
  await page.getByRole('alert').filter({ hasText: "The Sale couldn't be completed. Please try again." }).waitFor()
  expect(await sales()).toHaveLength(1)
  expect(printed).toEqual([])
  await page.getByRole('button', { name: 'Complete sale' }).click()
  await page.getByText('GHS 57.50').first().waitFor()
  expect(await sales()).toHaveLength(1)

  // Another customer buys the same.
  await scan(page, barcodeOf('Paracetamol'))
  await press(page, 'F1', '60', 'Enter')
  await expect.poll(async () => (await sales()).length).toBe(2)
  const receipts = (await sales()).map(({ saleId }) => JSON.stringify({ kind: 'sale', saleId }))
  await expect.poll(() => printed).toEqual(receipts.toReversed())
})

test('a receipt asked for by F7 prints, also when the next customer’s sale has begun before the printer answers', async () => {
  const waits = Promise.withResolvers<void>()
  const prints: WriterRequest[] = []
  const page = await openSale(async (request, answer) => {
    if (request.kind !== 'hardware') return answer
    if (request.request.type === 'printReceipt') prints.push(request)
    else await waits.promise
    return answer
  })
  await scan(page, barcodeOf('Paracetamol'))
  await press(page, 'F1', 'Enter', 'F7')
  await page.getByText('No change').waitFor()
  await scan(page, barcodeOf('Cetirizine'))
  await basket(page).getByText('1 line').waitFor()
  expect(prints).toEqual([])
  waits.resolve()
  const [{ saleId } = { saleId: '' }] = await sales()
  await expect.poll(() => prints).toMatchObject([{ request: { receipt: { saleId }, copy: false } }])
})

test('what was typed before a press that pays is paid with it, and confirms nothing', async () => {
  const waits = Promise.withResolvers<void>()
  const page = await openSale(async (request, answer) => {
    if (JSON.stringify(request).includes('"text":"cetir"')) await waits.promise
    return answer
  })
  await scan(page, barcodeOf('Paracetamol'))
  await basket(page).getByText('1 line').waitFor()
  await press(page, 'cetir', 'Enter')
  await page.getByRole('button', { name: /^Cash/ }).dblclick()
  waits.resolve()
  await page.getByRole('dialog').getByText('GHS 9.50').first().waitFor()
  expect(await sales()).toEqual([])
})

test('F2 pressed again while nothing happens yet doesn’t confirm a payment that nobody has seen', async () => {
  const waits = Promise.withResolvers<void>()
  const page = await openSale(async (request, answer) => {
    if (JSON.stringify(request).includes('productByBarcode')) await waits.promise
    return answer
  })
  await scan(page, barcodeOf('Paracetamol'))
  await press(page, 'F2')
  await page.waitForTimeout(500) // sooner, it is one press
  await page.keyboard.press('F2')
  waits.resolve()
  await page.getByRole('button', { name: 'Payment received' }).waitFor()
  await untilRead(page)
  expect(await sales()).toEqual([])
  await press(page, 'F2')
  await expect.poll(sales).toMatchObject([{ total: 250, momo: 250 }])
})

test('the exact money for what stands in the basket pays for nothing that is still being looked up', async () => {
  await pc.core.execute({ type: 'setPharmacySettings', paymentLayout: 'inline' })
  const waits = Promise.withResolvers<void>()
  let slow = false
  const page = await openSale(async (request, answer) => {
    if (slow && JSON.stringify(request).includes('productByBarcode')) await waits.promise
    return answer
  })
  await scan(page, barcodeOf('Paracetamol'))
  await basket(page).getByText('1 line').waitFor()
  slow = true
  await scan(page, barcodeOf('Cetirizine'))
  await page.getByRole('button', { name: /Exact/ }).click()
  waits.resolve()
  await basket(page).getByText('2 lines').waitFor()
  await untilRead(page)
  expect(await sales()).toEqual([])
  await press(page, 'F1', 'Enter')
  await expect.poll(sales).toMatchObject([{ total: 950 }])
})

test('what is pressed for the next customer isn’t charged to the one whose account is still being found', async () => {
  await pc.core.execute({ type: 'setPharmacySettings', paymentLayout: 'inline' })
  await pc.core.execute({ type: 'addCreditAccount', name: 'Osu Clinic' })
  const page = await openSale(async (request, answer) => {
    if (JSON.stringify(request).includes('"text":"osu"')) await new Promise(resolve => setTimeout(resolve, 2000))
    return answer
  })
  await scan(page, barcodeOf('Paracetamol'))
  await basket(page).getByText('1 line').waitFor()
  await press(page, 'F3', 'osu', 'Enter')
  await page.getByRole('button', { name: /^Cetirizine/ }).click()
  await expect.poll(sales).toMatchObject([{ total: 250, creditAccountName: 'Osu Clinic' }])
})

test('a click overtakes nothing that was pressed before it', async () => {
  await pc.core.execute({ type: 'setPharmacySettings', paymentLayout: 'inline' })
  const page = await openSale(async (request, answer) => {
    const late = /"text":"cetir"|productByBarcode|recordSale/.test(JSON.stringify(request))
    if (late) await new Promise(resolve => setTimeout(resolve, 500))
    return answer
  })
  const click = (name: string | RegExp) => page.getByRole('button', { name }).click()
  await press(page, 'cetir', 'Enter')
  await click('Malaria')
  await basket(page).getByText('Cetirizine').waitFor()
  await scan(page, barcodeOf('Paracetamol'))
  await click(/50.00$/)
  await expect.poll(sales).toMatchObject([{ total: 950 }])

  await scan(page, barcodeOf('Paracetamol'))
  await basket(page).getByText('1 line').waitFor()
  await click('Favourites')
  await press(page, 'F1', 'Enter')
  await click(/^Cetirizine/) // for the next customer, while the sale is being recorded
  await basket(page).getByText('Cetirizine').waitFor()
  expect(await sales()).toMatchObject([{ total: 250 }, { total: 950 }])

  // Nobody switches away from a sale that was paid a moment ago, and Escape makes no payment of an Enter.
  await press(page, 'cetir', 'Enter', 'Escape')
  await expect
    .poll(() => basket(page).getByRole('listitem').allInnerTexts())
    .toEqual([expect.stringMatching(/Cetirizine[\s\S]*14.00/)])
  await scan(page, barcodeOf('Paracetamol'))
  await press(page, 'Enter', 'Enter', 'Control+2')
  await page.getByRole('heading', { name: 'This till' }).waitFor()
  expect((await sales())[0]).toMatchObject({ total: 1650 })

  await press(page, 'Control+1')
  await scan(page, barcodeOf('Paracetamol'))
  await press(page, 'Enter', 'Enter')
  await click('Switch staff')
  await page.getByRole('heading', { name: 'Who’s at the counter?' }).waitFor()
  expect((await sales())[0]).toMatchObject({ total: 250 })
})

test('nor is a button overtaken that Enter has pressed', async () => {
  const page = await openSale(async (request, answer) => {
    if (JSON.stringify(request).includes('productByBarcode')) await new Promise(resolve => setTimeout(resolve, 1000))
    return answer
  })
  await press(page, 'cetir', 'Enter')
  const more = page.getByRole('button', { name: 'One more strip of Cetirizine 10mg' })
  await more.waitFor()
  await scan(page, barcodeOf('Paracetamol'))
  await more.focus()
  await press(page, 'Enter', 'F1', '50', 'Enter')
  await expect.poll(sales).toMatchObject([{ total: 2 * 700 + 250 }])
})

test('who knows the steps pays right after a PIN, however late the answer to it comes', async () => {
  const page = await openSale(async (_, answer) => {
    await new Promise(resolve => setTimeout(resolve, 300))
    return answer
  })
  for (const [sold, keyMs] of [100, 300, 450].entries()) {
    await scan(page, barcodeOf('Paracetamol'))
    await basket(page).getByText('1 line').waitFor()
    await press(page, 'F4', '2', 'Enter', '1', 'Enter', 'Enter', '4071')
    await scan(page, '', ['Enter', 'Enter', 'Enter'], keyMs)
    await expect.poll(sales, { message: `${keyMs} ms a key` }).toHaveLength(sold + 1)
  }
  expect(await sales()).toMatchObject([{ total: 200 }, { total: 200 }, { total: 200 }])
})

test('a mistyped name is missed before it is paid, however late the search says that it finds nothing', async () => {
  const page = await openSale(async (request, answer) => {
    if (nameOf(request) === 'searchProducts') await new Promise(resolve => setTimeout(resolve, 2000))
    return answer
  })
  await scan(page, barcodeOf('Paracetamol'))
  await scan(page, 'parcetmol', ['Enter', 'F1', '5', '0', 'Enter'], 100)
  await page.getByRole('alert').filter({ hasText: 'Not added to the basket: “parcetmol”. Go back' }).waitFor()
  expect(await sales()).toEqual([])
})

test('what one customer asked for in vain has nothing to do with the next, who comes later', async () => {
  const page = await openSale((_, answer) => answer)
  await page.clock.install()
  await scan(page, '4006381333931')
  await page.getByRole('alert').filter({ hasText: 'No product has barcode 4006381333931.' }).waitFor()
  await page.clock.fastForward(10_000)
  await scan(page, barcodeOf('Paracetamol'))
  await basket(page).getByText('1 line').waitFor()
  await press(page, 'F1', 'Enter')
  await expect.poll(sales).toHaveLength(1)
})

test('who may approve is read again when it could not be, and nobody is said to be missing', async () => {
  let fails = true
  const page = await openSale((request, answer) => {
    if (fails && JSON.stringify(request).includes('"approvers"')) throw new Error('The records are busy.')
    return answer
  })
  await press(page, 'Control+2')
  await page.getByRole('button', { name: 'Cash payouts (0)' }).click()
  await page.getByRole('button', { name: 'Cash payout', exact: true }).click()
  await press(page, '5', 'Enter', 'ArrowDown', 'Enter')
  await page.getByRole('alert').filter({ hasText: 'This list couldn’t be read just now.' }).waitFor()
  expect(await page.getByText('Nobody here can approve this.').count()).toBe(0)
  await expectUsable(page)
  fails = false
  await press(page, 'Enter')
  await page.getByRole('group', { name: 'Who approves?' }).waitFor()
  await press(page, 'Enter')
  await page.getByRole('heading', { name: /’s PIN$/ }).waitFor()
})

test('a sale that could not be read is read when it is picked again, and so is what came back of it', async () => {
  const [item] = await pc.core.query({ type: 'searchStockItems', text: 'paracetamol' })
  await sell(pc, [{ stockItemId: item?.stockItemId ?? '', packLevel: 'strip', quantity: 1 }])
  let failing = ''
  const page = await openSale((request, answer) => {
    const asked = JSON.stringify(request)
    if (failing && asked.includes(failing)) throw new Error('The records are busy.')
    if (!asked.includes('"saleToReturn"')) return answer
    return { ...(answer as object), returned: 100 }
  })
  await page.getByRole('button', { name: 'Returns' }).click()

  const sale = page.getByRole('group', { name: 'This Pharmacy’s Sales' }).getByRole('button')
  failing = '"saleToReturn"'
  await sale.click()
  await page.getByRole('alert').filter({ hasText: 'Please try again.' }).waitFor()
  failing = '"returns"'
  await sale.click()
  await page.getByRole('heading', { name: 'What comes back' }).waitFor()
  await page.getByRole('alert').filter({ hasText: 'This list couldn’t be read just now.' }).waitFor()
})

test('what one customer bought on credit never stands under another’s name, however late the answer comes', async () => {
  const [item] = await pc.core.query({ type: 'searchStockItems', text: 'paracetamol' })
  const goods = { stockItemId: item?.stockItemId ?? '', packLevel: 'strip', quantity: 1 }
  const [adom = '', osu = ''] = await Promise.all(
    ['Adom', 'Osu'].map(async name => (await pc.core.execute({ type: 'addCreditAccount', name })).creditAccountId),
  )
  await sell(pc, [goods], { payments: [{ method: 'credit', creditAccountId: adom }] })
  const waits = Promise.withResolvers<void>()
  const page = await openSale(async (request, answer) => {
    const asked = JSON.stringify(request)
    if (asked.includes('"creditAccountHistory"') && asked.includes(osu)) await waits.promise
    return answer
  })
  await press(page, 'Control+3')
  await page.getByText(/^Credit Sale/).waitFor()
  await press(page, 'ArrowDown', 'ArrowDown')
  await page.getByRole('heading', { name: 'Osu' }).waitFor()
  expect(await page.getByText(/^Credit Sale/).count()).toBe(0)
  waits.resolve()
  await page.getByText('Nothing on this account yet.').waitFor()

  // The account that was picked stays shown though the list no longer has it, and is read again with the list.
  await page.getByRole('searchbox').first().fill('osu')
  await page.getByText('1 of 1').first().waitFor()
  await press(page, 'ArrowDown')
  await pc.core.execute({ type: 'changeCreditAccount', creditAccountId: osu, name: 'Tema Clinic' })
  await page.getByRole('button', { name: 'Change details' }).click()
  await page.getByRole('dialog', { name: /^Change (Osu|Tema)/ }).waitFor()
  await press(page, 'Escape')
  await page.getByRole('heading', { name: 'Tema Clinic' }).waitFor()
})
