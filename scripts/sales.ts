/**
 * `npm run sales` types 300 random sales at the counter's page: each must be on record as it was typed. With a seed it types
 * the three of that seed again; `new 20` are those of 20 new seeds. A sale that came out otherwise is shown with its keys.
 */
import { openBrowser } from '@corvessa/testing/counter-page'
import { typeRandomSales } from '@corvessa/testing/random-sales'
import { ensureBrowser } from './browser.ts'
import buildPage from './build-page.ts'

/** With more counters at once, the machine would make pauses that no person makes. */
const COUNTERS = 6

ensureBrowser()
await buildPage()
const [given, times = '100'] = process.argv.slice(2)
const seeds =
  given && given !== 'new' ? [Number(given)] : Array.from({ length: Number(times) }, (_, at) => Date.now() + at)

const browser = await openBrowser()
const asTyped: number[] = []
let faults = 0
const sell = async () => {
  for (let seed = seeds.shift(); seed !== undefined; seed = seeds.shift()) {
    for (const { keyMs, fault } of await typeRandomSales(browser, seed)) {
      if (fault === null) asTyped.push(keyMs)
      else console.log(`\nFault ${++faults}, seed ${seed}:\n${fault}`)
    }
  }
}
await Promise.all(Array.from({ length: COUNTERS }, sell))
await browser.close()

const slower = asTyped.filter(keyMs => keyMs > 200).length
console.log(`\n${asTyped.length} sales are on record as they were typed, ${slower} of them at more than 200 ms a key.`)
console.log(
  faults === 0 ? 'None came out otherwise.' : `${faults} came out otherwise. What followed them isn't counted.`,
)
process.exitCode = faults === 0 ? 0 : 1
