/**
 * An owner's screens in a large pharmacy that has sold for six weeks: the exceptions, the activity log, the tax, and each view
 * of the stock analytics, from the key that opens it until its first rows are drawn. Beside a list stands the least that a key
 * can bring, one word; beside a view of the analytics, the answer of the records alone.
 *
 * Then somebody searches for a medicine among the reorder suggestions, ten keys a second, while others sell. The longest that a
 * sale took stands beside the longest while nobody types.
 */
import { drawnAfter } from './drawn.ts'
import { startLargePharmacy } from './large-pharmacy.ts'
import { measure, median } from './measure.ts'

const { page, stop } = await startLargePharmacy({ days: 42 })

/** How long the writer takes to answer the page, in milliseconds. */
const ask = async (request: object): Promise<number> =>
  Number(
    await page.evaluate(`(async () => {
      const begun = performance.now()
      const answer = await corvessaWriter.call(${JSON.stringify(request)})
      if (!answer.ok) throw new Error(answer.error.message)
      return performance.now() - begun
    })()`),
  )

const RUNS = 15
const times = async (work: (run: number) => Promise<number>): Promise<number> => {
  const taken: number[] = []
  for (let run = 1; run <= RUNS; run++) taken.push(await work(run))
  return median(taken)
}
const ROWS = `document.querySelector('.list[aria-busy=false] :is(.row, tbody tr)')`
/** The tab opens the screen that was shown there last, on its view. */
const openFromSale = async (key: string): Promise<number> => {
  await page.locator('.list[aria-busy=false] :is(.row, tbody tr)').first().waitFor()
  return times(async () => {
    await page.keyboard.press('Control+1')
    await page.getByText('Tap a tile, type or scan to start a Sale').waitFor()
    await page.waitForTimeout(200) // badges and tiles are read by then
    return drawnAfter(page, key, ROWS)
  })
}

const day = new Date().toISOString().slice(0, 10)
const taxed = { type: 'setTaxRegistration', vatRegistered: true, from: day, tin: 'C0001234567' }
await ask({ kind: 'execute', command: taxed })
/**
 * Defines `buy` in the page. It sells once, and again while `more()` is true, and answers the longest time that a sale took.
 */
await page.evaluate(`{
  const sale = async () => {
    const { result } = await corvessaWriter.call({ kind: 'query', query: { type: 'reorderSuggestions', day: '${day}' } })
    const [{ stockItemId, order: { packLevel } }] = result.rows
    return { type: 'recordSale', lines: [{ stockItemId, packLevel, quantity: 1 }], payments: [{ method: 'cash' }] }
  }
  window.buy = async more => {
    const command = await sale()
    let longest = 0
    do {
      const begun = performance.now()
      const answer = await corvessaWriter.call({ kind: 'execute', command })
      if (!answer.ok) throw new Error(answer.error.message)
      longest = Math.max(longest, performance.now() - begun)
      await new Promise(resolve => setTimeout(resolve, 20))
    } while (more())
    return longest
  }
  undefined
}`)
await page.evaluate('buy(() => false)')
/** Each new role raises an exception. */
for (let role = 1; role <= 60; role++) {
  await ask({ kind: 'execute', command: { type: 'defineRole', name: `Role ${role}`, permissions: ['sell'] } })
}
const word = await times(run => drawnAfter(page, 'F12', `document.body.dataset.word === '${run}'`))
await page.keyboard.press('Control+5')
for (const [name, tab] of Object.entries({ exceptions: /^Exceptions/, activity: 'Activity log', tax: 'Tax' })) {
  await page.getByRole('tab', { name: tab }).last().click()
  measure(`oversight-screens-${name}`, { value: await openFromSale('Control+5'), unit: 'ms', raw: word })
}
await page.keyboard.press('Control+4')
await page.getByRole('tab', { name: 'Analytics' }).click()
for (const [type, view] of Object.entries({
  demand: 'Demand',
  stockOuts: 'Stock-outs',
  abc: 'Sales ranking',
  movers: 'Movers',
  deadStock: 'Dead stock',
  reorderSuggestions: 'Reorder',
})) {
  await page.getByRole('group', { name: 'Stock analytics' }).getByRole('button', { name: view }).click()
  const raw = await times(() => ask({ kind: 'query', query: { type, day, limit: 25 } }))
  measure(`oversight-screens-${type}`, { value: await openFromSale('Control+4'), unit: 'ms', raw })
}

const longestSale = async (meanwhile: () => Promise<void>): Promise<number> => {
  await page.evaluate('window.buying = true; window.bought = buy(() => buying); undefined')
  await meanwhile()
  return Number(await page.evaluate('window.buying = false; bought'))
}
const search = page.getByRole('searchbox')
const sales = { alone: [] as number[], meanwhile: [] as number[] }
const rows = await times(async () => {
  await search.fill('')
  sales.alone.push(await longestSale(() => page.waitForTimeout(1100)))
  await search.focus()
  let drawn = 0
  const typed = `document.querySelector('[type=search]').value === 'paracetamol'`
  sales.meanwhile.push(
    await longestSale(async () => {
      await page.keyboard.type('paracetamo', { delay: 100 })
      drawn = await drawnAfter(page, 'l', `${typed} && document.querySelector('.list[aria-busy=false]')`)
    }),
  )
  return drawn
})
measure('oversight-screens-typed-name', { value: rows, unit: 'ms', raw: word })
measure('oversight-screens-sale-meanwhile', {
  value: Math.max(...sales.meanwhile),
  unit: 'ms',
  raw: Math.max(...sales.alone),
})
await stop()
