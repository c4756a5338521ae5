/**
 * The screens of the catalogue in a large pharmacy: 20,000 products, 10,000 of them stocked, 2,000 of its own of which half
 * wait for a merge, and 33,000 batches. Timed from the key that opens a screen, or ends a word, until its rows are drawn.
 * Beside it stands the least that a key can bring: one word, drawn by the same page.
 */
import { drawnAfter } from './drawn.ts'
import { startLargePharmacy } from './large-pharmacy.ts'
import { measure, median } from './measure.ts'

const { page, stop } = await startLargePharmacy()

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
await stop()

const { word = [], ...screens } = times
for (const [name, taken] of Object.entries(screens)) {
  measure(`catalogue-screens-${name}`, { value: median(taken), unit: 'ms', raw: median(word) })
}
