/**
 * The screens on which an owner runs a large pharmacy, from the key that opens one until it is drawn. Beside it stands the
 * least that a key can bring: one word, drawn by the same page.
 */
import { drawnAfter } from './drawn.ts'
import { startLargePharmacy } from './large-pharmacy.ts'
import { measure, median } from './measure.ts'

const { page, stop } = await startLargePharmacy()

const RUNS = 15
const SCREENS = {
  staff: { tab: /Staff & Roles/, drawn: '.staff-list[aria-busy=false] .row' },
  settings: { tab: /Settings/, drawn: '.setting' },
  pcs: { tab: /^PCs/, drawn: '.pcs > p:not(.list-reading)' }, // this one is alone
  hardware: { tab: /Hardware/, drawn: '.hardware .setting' },
  setup: { tab: /Finish setup/, drawn: '.setup-place .tasks' },
}
const words: number[] = []
for (const [name, { tab, drawn }] of Object.entries(SCREENS)) {
  await page.keyboard.press('Control+6')
  await page.getByRole('tab', { name: tab }).click()
  await page.locator(drawn).first().waitFor()
  const taken: number[] = []
  for (let run = 0; run < RUNS; run++) {
    await page.keyboard.press('Control+1')
    await page.getByText('Tap a tile, type or scan to start a Sale').waitFor()
    await page.waitForTimeout(200) // badges and tiles are read by then
    words.push(await drawnAfter(page, 'F12', `document.body.dataset.word === '${words.length + 1}'`))
    taken.push(await drawnAfter(page, 'Control+6', `document.querySelector('${drawn}')`))
  }
  measure(`people-${name}`, { value: median(taken), unit: 'ms', raw: median(words) })
}
await stop()
