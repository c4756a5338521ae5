/**
 * Recording deliveries and looking at orders, in a pharmacy with 10,000 stocked products and a year of deliveries and orders:
 * from a key until what it brings is drawn. Beside it the least that a key can bring: one word, drawn by the same page. Last,
 * how long a sale takes while the page asks for what runs low.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { openRecords, program } from '@corvessa/app/testing'
import { chanceOf, makeCatalogue, openTill, sell } from '@corvessa/testing'
import { startProgram } from '@corvessa/testing/program'
import { drawnAfter } from './drawn.ts'
import { measure, median } from './measure.ts'

const STOCKED = 10_000
const SUPPLIERS = 40
/** One each day but Sundays. */
const DELIVERIES = 310
/**
 * 310 deliveries of 20 lines fill 6,200 places, fewer than the 10,000 products, so the remainder
 * taken below never wraps and no product is delivered twice.
 */
const LINES = 20
const RUNS = 25

const userData = await mkdtemp(path.join(tmpdir(), 'goods-bench-'))
/**
 * The records are first filled directly, without the program's window, in the folder that the
 * program is started on further down.
 */
const { core, close } = await openRecords(userData)
await core.execute({ type: 'setUpFirstOwner', name: 'Ama Mensah', pin: '4071' })
const catalogue = makeCatalogue(STOCKED, chanceOf(1))
await core.loadMasterCatalogue(catalogue)
const stocked: { stockItemId: string; packLevel: string; productId: string }[] = []
for (const { productId, packLevels } of catalogue.products) {
  const packLevel = packLevels[0]!.name
  const item = await core.execute({ type: 'addStockItem', productId, prices: [{ packLevel, price: 500 }] })
  stocked.push({ ...item, packLevel, productId })
}
const suppliers: string[] = []
for (let at = 0; at < SUPPLIERS; at++) {
  suppliers.push((await core.execute({ type: 'addSupplier', name: `Wholesaler ${at}` })).supplierId)
}
for (let day = 0; day < DELIVERIES; day++) {
  // Suppliers take turns: with 310 days and 40 suppliers, the first 30 get eight deliveries and
  // eight orders, the others seven.
  const supplierId = suppliers[day % SUPPLIERS]!
  // Day 0 brings products 0 to 19, day 1 brings 20 to 39, and the last day 6,180 to 6,199.
  const goods = Array.from({ length: LINES }, (_, line) => stocked[(day * LINES + line) % STOCKED]!)
  const lines = goods.map(({ stockItemId, packLevel }) => ({
    stockItemId,
    packLevel,
    quantity: 5,
    batchNumber: `B${day}`,
    expiry: '2036-08-31',
    costPerPack: 300,
  }))
  await core.execute({ type: 'recordDelivery', supplierInvoiceNumber: `${day}`, supplierId, onCredit: true, lines })
  const ordered = goods.map(({ productId, packLevel }) => ({ productId, packLevel, quantity: 5 }))
  await core.execute({ type: 'createPurchaseOrder', supplierId, lines: ordered })
}
// These 500 came with the first 25 deliveries, five packs each. The level is set far above that,
// so the question below has many more low products to weigh than the eight it asks for.
for (const { stockItemId } of stocked.slice(0, 500)) {
  await core.execute({ type: 'setReorderLevel', stockItemId, reorderLevel: 100_000 })
}

await openTill({ core })
/**
 * `stocked` was filled in the order of the catalogue, so one index serves both. Sorting or
 * filtering either list before this line would pair items with the wrong class.
 */
const sellable = stocked.filter((_, at) => catalogue.products[at]!.medicineClass === 'C').slice(0, RUNS)
const sales: Record<'alone' | 'beside', number[]> = { alone: [], beside: [] }
for (const [run, { stockItemId, packLevel }] of sellable.entries()) {
  for (const when of ['alone', 'beside'] as const) {
    const day = new Date(Date.now() + run * 86_400_000).toISOString().slice(0, 10) // no answer for it is remembered
    const panel = when === 'beside' ? core.query({ type: 'reorderSuggestions', day, limit: 8 }) : null
    // One turn of the event loop lets the question get under way before the sale is timed. The
    // sale alone waits too, so that both are measured alike.
    await new Promise(resolve => setImmediate(resolve))
    const began = performance.now()
    await sell({ core }, [{ stockItemId, packLevel, quantity: 1 }])
    sales[when].push(performance.now() - began)
    // Awaited only after the time is taken, and before the next run, or a question still at work
    // would slow the sale that is meant to stand alone.
    await panel
  }
}
// The program opens this same folder next, so the records are let go first.
await close()

const running = await startProgram(program, { args: ['--e2e-hidden'], userData })
const page = await running.page()
await page.getByRole('button', { name: 'Ama Mensah' }).waitFor()
for (const keys of ['a', 'Enter', '4071', 'Enter']) {
  // Enter is a key to press; `type` would write its five letters into the field.
  if (keys === 'Enter') await page.keyboard.press(keys)
  else await page.keyboard.type(keys)
}
await page.getByText('Tap a tile, type or scan to start a Sale').waitFor()
await page.keyboard.press('Control+4')
await page.getByRole('tab', { name: 'Deliveries' }).click()

const times: Record<'word' | 'matches' | 'line' | 'suppliers' | 'orders', number[]> = {
  word: [],
  matches: [],
  line: [],
  suppliers: [],
  orders: [],
}
// `drawnAfter` listens in the capture phase, so it is already watching the body when this listener
// changes the attribute. The first press makes the word '1', which is what run 0 waits for.
await page.evaluate(`addEventListener('keydown', ({ key }) => {
  if (key === 'F12') document.body.dataset.word = Number(document.body.dataset.word ?? 0) + 1
})`)
const find = page.getByRole('combobox', { name: 'Find a product' })
for (let run = 0; run < RUNS; run++) {
  times.word.push(await drawnAfter(page, 'F12', `document.body.dataset.word === '${run + 1}'`))
  await find.focus()
  await page.keyboard.type(run % 2 === 0 ? 'par' : 'amo')
  // The matches for three letters must be in before the fourth is timed, or their late arrival
  // could be taken for its answer. Even runs go from 'par' to 'para', odd ones from 'amo' to
  // 'amox'.
  await page.locator('.choice-list[aria-busy=false]').waitFor()
  times.matches.push(
    await drawnAfter(page, run % 2 === 0 ? 'a' : 'x', `document.querySelector('.choice-list[aria-busy=false]')`),
  )
  // The delivery is never saved, so its rows pile up: one after run 0, 25 after the last. A run
  // that added no row would leave `drawnAfter` waiting.
  times.line.push(
    await drawnAfter(page, 'Enter', `document.querySelectorAll('.delivery-lines tbody > tr').length === ${run + 1}`),
  )
}

await page.getByRole('tab', { name: 'Suppliers' }).click()
for (let run = 0; run < RUNS; run++) {
  // Focus and Enter stand in for a click because `drawnAfter` starts its time at a keydown. Going
  // back and forth between the two lists makes each open anew in every run.
  await page.getByRole('button', { name: 'Purchase Orders', exact: true }).focus()
  times.orders.push(await drawnAfter(page, 'Enter', `document.querySelector('.orders-list .row')`))
  await page.getByRole('button', { name: 'Suppliers', exact: true }).focus()
  times.suppliers.push(await drawnAfter(page, 'Enter', `document.querySelector('.suppliers-list .row')`))
}
await running.stop()
// Files of a program that has just stopped can stay locked for a moment, so removal is tried again
// instead of failing before the measures are printed.
await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })

const raw = median(times.word)
measure('delivery-key-to-matches', { value: median(times.matches), unit: 'ms', raw })
measure('delivery-enter-to-line', { value: median(times.line), unit: 'ms', raw })
measure('suppliers-first-rows', { value: median(times.suppliers), unit: 'ms', raw })
measure('purchase-orders-first-rows', { value: median(times.orders), unit: 'ms', raw })
// The slowest sale counts here, not the median: a single sale held up by the question is what this
// must show.
measure('sale-beside-running-low', { value: Math.max(...sales.beside), unit: 'ms', raw: Math.max(...sales.alone) })
