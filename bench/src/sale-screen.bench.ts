/**
 * Selling, as the person at the counter feels it, in a pharmacy with 20,000 products to find: from a key until what it
 * brings is drawn. Beside it the least that a key can bring: one word, drawn by the same page.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { openRecords, program } from '@corvessa/app/testing'
import { chanceOf, gtinOf, makeCatalogue, openTill } from '@corvessa/testing'
import { startProgram } from '@corvessa/testing/program'
import { drawnAfter } from './drawn.ts'
import { measure, median } from './measure.ts'

const userData = await mkdtemp(path.join(tmpdir(), 'sale-screen-bench-'))
const { core, close } = await openRecords(userData)
await core.execute({ type: 'setUpFirstOwner', name: 'Ama Mensah', pin: '4071' })
const catalogue = makeCatalogue(20_000, chanceOf(1))
await core.loadMasterCatalogue(catalogue)
/** Each with its first pack's barcode; none needs a prescription. */
const stocked = catalogue.products.flatMap(({ productId, packLevels, medicineClass }, at) =>
  medicineClass === 'C' && at < 300 ? [{ productId, packLevel: packLevels[0]!.name, gtin: gtinOf(at * 2) }] : [],
)
for (const { productId, packLevel } of stocked) {
  await core.execute({ type: 'addStockItem', productId, prices: [{ packLevel, price: 500 }] })
}
// The till has to be open before the records are closed, as the loop below sells without opening
// one. The program then starts on this same folder and finds the owner, the catalogue and the
// stock in it.
await openTill({ core })
await close()

const running = await startProgram(program, { args: ['--e2e-hidden'], userData })
const page = await running.page()
await page.getByRole('button', { name: 'Ama Mensah' }).waitFor()
await page.keyboard.type('a')
await page.keyboard.press('Enter')
await page.keyboard.type('4071')
await page.keyboard.press('Enter')
await page.getByText('Tap a tile, type or scan to start a Sale').waitFor()

const RUNS = 25
const times: Record<'word' | 'scan' | 'search' | 'sale', number[]> = { word: [], scan: [], search: [], sale: [] }
// Dataset values are strings, so the count goes through Number before one is added: the first F12
// makes it '1', which is what run 0 waits for.
await page.evaluate(`addEventListener('keydown', ({ key }) => {
  if (key === 'F12') document.body.dataset.word = Number(document.body.dataset.word ?? 0) + 1
})`)
for (const [run, { gtin }] of stocked.slice(0, RUNS).entries()) {
  times.word.push(await drawnAfter(page, 'F12', `document.body.dataset.word === '${run + 1}'`))
  // The barcode's digits are typed off the clock, and only the Enter that ends them is timed. The
  // wait is for any line at all, so the sale must be empty when a run begins.
  await page.keyboard.type(gtin)
  times.scan.push(await drawnAfter(page, 'Enter', `document.querySelector('.lines > li')`))

  await page.keyboard.type(run % 2 === 0 ? 'par' : 'amo')
  // Three letters are typed and their matches awaited first, so that the timed key is the fourth
  // alone: 'par' becomes 'para' on even runs, 'amo' becomes 'amox' on odd ones.
  await page.locator('.matches[aria-busy=false] > .match').first().waitFor()
  times.search.push(
    await drawnAfter(page, run % 2 === 0 ? 'a' : 'x', `document.querySelector('.matches[aria-busy=false]')`),
  )

  await page.keyboard.press('Escape')
  // This Enter only brings up the dialog and is not timed; the next one, which completes the sale,
  // is.
  await page.keyboard.press('Enter')
  await page.getByRole('dialog').waitFor()
  times.sale.push(await drawnAfter(page, 'Enter', `document.querySelector('.done-panel')`))
  await page.waitForTimeout(500) // until then a key leaves the change where it is
  await page.keyboard.press('Enter')
  // Back at the empty sale, the line just sold can't satisfy the next run's wait for a scanned
  // line.
  await page.getByText('Tap a tile, type or scan to start a Sale').waitFor()
}
await running.stop()
// The program is stopped first, since it works in this folder. Files that are still busy for a
// moment are tried again, up to 20 times.
await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })

const raw = median(times.word)
measure('sale-screen-scan-to-line', { value: median(times.scan), unit: 'ms', raw })
measure('sale-screen-key-to-matches', { value: median(times.search), unit: 'ms', raw })
measure('sale-screen-enter-to-done', { value: median(times.sale), unit: 'ms', raw })
