/**
 * The screens of the catalogue in a large pharmacy: 20,000 products, 10,000 of them stocked, 2,000 of its own of which half
 * wait for a merge, and 33,000 batches. Timed from the key that opens a screen, or ends a word, until its rows are drawn.
 * Beside it stands the least that a key can bring: one word, drawn by the same page.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { openRecords, program } from '@corvessa/app/testing'
import { writeEntriesOf } from '@corvessa/domain-core/testing'
import { chanceOf, makeCatalogue, openTill } from '@corvessa/testing'
import { startProgram } from '@corvessa/testing/program'
import { drawnAfter } from './drawn.ts'
import { measure, median } from './measure.ts'

const WAITING = 1000
const LINES = 100

const chance = chanceOf(40)
const { products } = makeCatalogue(20_000, chance)
const stocked = products.filter((_, at) => at % 2 === 0)
/** Half are listed too, the others by nobody else. */
const own = [
  ...products.filter((_, at) => at % 2 === 1).slice(0, WAITING),
  ...makeCatalogue(WAITING, chance).products.map(product => ({ ...product, name: `${product.name} of our own` })),
].map(product => ({ ...product, productId: chance.id() }))

const userData = await mkdtemp(path.join(tmpdir(), 'catalogue-screens-bench-'))
const { core, close } = await openRecords(userData)
const { staffMemberId } = await core.execute({ type: 'setUpFirstOwner', name: 'Ama Mensah', pin: '4071' })
await core.loadMasterCatalogue({ version: 'first', serial: 1, products })
const shelves: { stockItemId: string; packLevel: string }[] = []
await writeEntriesOf(core)(async (_, add) => {
  const { businessId } = core.device
  for (const { productId, name, strength, form, baseUnit, packLevels } of own) {
    const facts = { name, strength, form, baseUnit, packLevels: [...packLevels] }
    await add('localProductAdded', { productId, businessId, ...facts })
  }
  for (const [at, { productId, packLevels }] of [...stocked, ...own].entries()) {
    const stockItemId = chance.id()
    const prices = packLevels.map(({ name, baseUnits }) => ({ packLevel: name, price: 500, baseUnits }))
    const levels = at < stocked.length && { levels: [...packLevels] }
    const atSale = at % 40 === 0 && { atSale: true as const }
    await add('stockItemAdded', { stockItemId, productId, prices, by: staffMemberId, ...levels, ...atSale })
    shelves.push({ stockItemId, packLevel: packLevels[0]!.name })
  }
})
for (let line = 0; line < 33_000; line += LINES) {
  const lines = Array.from({ length: LINES }, (_, at) => ({
    ...shelves[(line + at) % shelves.length]!,
    quantity: 5,
    batchNumber: `B${line}`,
    expiry: '2029-08-31',
    costPerPack: 300,
  }))
  await core.execute({ type: 'recordDelivery', supplierInvoiceNumber: `INV ${line}`, lines })
}
const repacked = products.map((product, at) => ({
  ...product,
  packLevels: product.packLevels.map(level => ({
    ...level,
    baseUnits: at % 50 === 0 && level.baseUnits > 1 ? level.baseUnits * 2 : level.baseUnits,
  })),
}))
await core.loadMasterCatalogue({ version: 'second', serial: 2, products: repacked })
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
const rows = (list: string) => `document.querySelector('${list}[aria-busy=false] :is(.row, tbody tr)')`
/** The tab opens the screen that was shown there last. */
const openFromSale = async (name: string, key: string, list: string) => {
  await page.keyboard.press('Control+1')
  await page.getByText('Tap a tile, type or scan to start a Sale').waitFor()
  await page.waitForTimeout(200) // badges and tiles are read by then
  await time(name, key, rows(list))
}

for (let run = 0; run < RUNS; run++) {
  await time('word', 'F12', `document.body.dataset.word === '${run + 1}'`)
  await openFromSale('products', 'Control+4', '.products-list')
  for (const letter of ['p', 'a']) {
    await time(`products-letter-${letter}`, letter, rows('.products-list'))
    await page.keyboard.press('Escape')
    await page.locator('.products-list[aria-busy=false]').waitFor()
  }
  await page.getByText('to choose').waitFor()
  await time('merges', 'Alt+m', rows('.decisions .list'))
  await page.getByRole('button', { name: 'Back to Products' }).click()
  await page.getByText('to choose').waitFor()
  await time('pack-levels', 'Alt+p', rows('.decisions .list'))
  await page.getByRole('tab', { name: /Prices to review/ }).click()
  await openFromSale('prices', 'Control+4', '.decisions .list')
  await page.getByRole('tab', { name: /Products/ }).click()
  await page.keyboard.press('Control+6')
  await page.getByRole('tab', { name: 'Product Groups' }).click()
  await page.getByRole('button', { name: 'Every Product' }).click()
  await page.locator('.groups-members .row').first().waitFor()
  await openFromSale('groups', 'Control+6', '.groups-members')
}
await running.stop()
await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })

const { word = [], ...screens } = times
for (const [name, taken] of Object.entries(screens)) {
  measure(`catalogue-screens-${name}`, { value: median(taken), unit: 'ms', raw: median(word) })
}
