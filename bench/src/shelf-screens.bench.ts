/**
 * Counting and expiry in a large pharmacy: 10,000 stocked products, 33,000 batches with stock that expire over two years,
 * and a count of 3,000 lines under way. Timed from the key to what it brings, drawn: a scan to its count boxes, a count to
 * the search ready for the next scan, and each list to its first rows. Beside it stands the least that a key can bring: one
 * word, drawn by the same page.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { openRecords, program } from '@corvessa/app/testing'
import { writeEntriesOf } from '@corvessa/domain-core/testing'
import { chanceOf, gtinOf, makeCatalogue, openTill } from '@corvessa/testing'
import { startProgram } from '@corvessa/testing/program'
import { drawnAfter } from './drawn.ts'
import { measure, median } from './measure.ts'

const BATCHES = 33_000
const COUNTED = 3000
const WITHOUT_EXPIRY = 300
const LINES = 100
const DAY_MS = 86_400_000

const chance = chanceOf(39)
const { products } = makeCatalogue(10_000, chance)
const userData = await mkdtemp(path.join(tmpdir(), 'shelf-screens-bench-'))
const { core, close } = await openRecords(userData)
const { staffMemberId: by } = await core.execute({ type: 'setUpFirstOwner', name: 'Ama Mensah', pin: '4071' })
await core.loadMasterCatalogue({ version: 'first', serial: 1, products })
const shelves: { stockItemId: string; packLevel: string }[] = []
await writeEntriesOf(core)(async (_, add) => {
  for (const { productId, packLevels } of products) {
    const stockItemId = chance.id()
    const prices = packLevels.map(({ name, baseUnits }) => ({ packLevel: name, price: 500, baseUnits }))
    await add('stockItemAdded', { stockItemId, productId, prices, by, levels: [...packLevels] })
    shelves.push({ stockItemId, packLevel: packLevels[0]!.name })
  }
})
for (const { stockItemId } of shelves.slice(-WITHOUT_EXPIRY)) {
  await core.execute({ type: 'recordOpeningCount', stockItemId, batches: [{ parts: [{ quantity: 400 }] }] })
}
/** From a month ago to two years from now. */
const expiryOf = (batch: number) => new Date(Date.now() + ((batch % 730) - 30) * DAY_MS).toISOString().slice(0, 10)
for (let first = 0; first < BATCHES; first += LINES) {
  const lines = Array.from({ length: LINES }, (_, at) => ({
    ...shelves[(first + at) % shelves.length]!,
    quantity: 5,
    batchNumber: `B${first}`,
    expiry: expiryOf(first + at * 7),
    costPerPack: 300,
  }))
  await core.execute({ type: 'recordDelivery', supplierInvoiceNumber: `INV ${first}`, lines })
}
const { countId } = await core.execute({ type: 'startStockCount' })
await writeEntriesOf(core)(async (_, add) => {
  for (const { stockItemId } of shelves.slice(-COUNTED)) {
    const parts = [{ packLevel: null, quantity: 7, baseUnitsPerPack: 1 }]
    await add('stockItemCounted', { countId, stockItemId, counted: 7, parts, by })
  }
})
await openTill({ core })
await close()

const running = await startProgram(program, { args: ['--e2e-hidden'], userData })
const page = await running.page()
await page.getByRole('button', { name: 'Ama Mensah' }).click()
await page.keyboard.type('4071')
await page.keyboard.press('Enter')
await page.getByText('Tap a tile, type or scan to start a Sale').waitFor()
await page.evaluate(`addEventListener('keydown', ({ key }) => {
  if (key === 'F12') document.body.dataset.word = Number(document.body.dataset.word ?? 0) + 1
})`)

const RUNS = 15
const times: Record<string, number[]> = {}
const time = async (name: string, key: string, brings: string) => {
  times[name] = [...(times[name] ?? []), await drawnAfter(page, key, brings)]
}
/** The tab opens the screen that was shown there last, on its view. */
const openFromSale = async (name: string) => {
  await page.keyboard.press('Control+1')
  await page.getByText('Tap a tile, type or scan to start a Sale').waitFor()
  await page.waitForTimeout(200) // badges and tiles are read by then
  await time(name, 'Control+4', `document.querySelector('.list[aria-busy=false] :is(.row, tbody tr)')`)
}

await page.keyboard.press('Control+4')
await page.getByRole('tab', { name: 'Counts' }).click()
await page.getByText('3,000 counted').waitFor()
for (let run = 0; run < RUNS; run++) {
  await time('word', 'F12', `document.body.dataset.word === '${run + 1}'`)
  await page.keyboard.type(gtinOf(run * 2))
  await time('scan-to-boxes', 'Enter', `document.querySelector('.count-boxes input')`)
  await page.keyboard.type('12')
  await time('count-to-next', 'Enter', `document.activeElement?.matches('.find-box input')`)
  await page.waitForTimeout(300)
}
for (let run = 0; run < RUNS; run++) await openFromSale('count-sheet')
await page.getByRole('tab', { name: /^Expiring/ }).click()
for (const [name, view] of [
  ['expiring', /^Expiring soon/],
  ['unknown', 'Unknown expiry'],
  ['expired', /^Expired stock/],
  ['write-off', 'Write off'],
] as const) {
  await page.getByRole('group', { name: 'Expiring & expired' }).getByRole('button', { name: view }).click()
  await page.locator('.list[aria-busy=false] :is(.row, tbody tr)').first().waitFor()
  for (let run = 0; run < RUNS; run++) await openFromSale(name)
}
await running.stop()
await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })

const { word = [], ...screens } = times
for (const [name, taken] of Object.entries(screens)) {
  measure(`shelf-screens-${name}`, { value: median(taken), unit: 'ms', raw: median(word) })
}
