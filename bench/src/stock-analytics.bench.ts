/**
 * How long it takes to look at stock figures or to save them as a file, in a pharmacy that sold 250,000 times in its last year,
 * and how long a sale waits meanwhile. Beside each stands the bare sum of what one day sold, and beside each wait the longest
 * on a PC that does nothing else.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setImmediate, setTimeout } from 'node:timers/promises'
import { openExports } from '@corvessa/app/testing'
import { ghanaCountryPack } from '@corvessa/country-pack-ghana'
import type { StockListQuestion } from '@corvessa/domain-core/rules'
import { sell } from '@corvessa/testing'
import { measure, median, medianTime } from './measure.ts'
import { tradeAYear } from './trading-year.ts'
import { watchWaits } from './waits.ts'

const DAY_MS = 86_400_000

const folder = await mkdtemp(path.join(tmpdir(), 'stock-analytics-'))
const begun = performance.now()
const { pc, goods } = await tradeAYear(path.join(folder, 'a.db'))
console.log(`A year was traded in ${Math.round((performance.now() - begun) / 1000)} s.`)
const { core, db, clock } = pc

const today = clock.now
const raw = await medianTime(50, () =>
  db
    .selectFrom('fact_sale_lines')
    .select(({ fn }) => fn.sum('base_units').as('units'))
    .where('pharmacy_id', '=', core.device.pharmacyId)
    .where('completed_at', '>=', today - 10 * DAY_MS)
    .where('completed_at', '<', today - 9 * DAY_MS)
    .execute(),
)
const buy = async () => {
  clock.now += 60_000
  await sell(pc, [{ ...goods[clock.now % goods.length]!, quantity: 1 }])
}

const idle = watchWaits(pc, buy)
await setTimeout(3000)
const rawWait = await idle()

/** Measures how long the work takes, and how long a sale waits meanwhile at most. */
const watched = async (name: string, runs: number, work: () => Promise<unknown>) => {
  const waited = watchWaits(pc, buy)
  const times: number[] = []
  for (let run = 0; run < runs; run++) {
    await setImmediate() // each is a request of its own
    const start = performance.now()
    await work()
    times.push(performance.now() - start)
  }
  measure(name, { value: median(times), unit: 'ms', raw })
  measure(`${name}-longest-wait`, { value: await waited(), unit: 'ms', raw: rawWait })
}

const day = new Date(today).toISOString().slice(0, 10)
const lists: Record<string, StockListQuestion> = {
  demand: { type: 'demand', day },
  'demand-by-cover': { type: 'demand', day, sort: 'cover' },
  'stock-outs': { type: 'stockOuts', day },
  reorder: { type: 'reorderSuggestions', day },
  'expiry-risk': { type: 'expiryRisk', day },
  expired: { type: 'expiryRisk', day, stock: 'expired' },
  'abc-sales': { type: 'abc', day },
  'abc-margin': { type: 'abc', day, basis: 'margin' },
  movers: { type: 'movers', day },
  'dead-stock': { type: 'deadStock', day },
}
// Nobody has looked at any since the program started.
await watched('first-list-of-all', 1, () => core.query({ type: 'reorderSuggestions', day }))
for (const [name, question] of Object.entries(lists)) await watched(`stock-${name}`, 20, () => core.query(question))

const file = path.join(folder, 'list.csv')
const exports = openExports({ core, countryPack: ghanaCountryPack, pickFile: async () => file })
const { taxExport, analyticsExport } = exports.requests
await watched('all-items-saved', 5, () =>
  analyticsExport({ kind: 'analyticsExport', request: { query: { type: 'demand', day } } }),
)
const from = new Date(today - 364 * DAY_MS).toISOString().slice(0, 10)
for (const kind of ['documents', 'days'] as const) {
  await watched(`tax-${kind}-of-a-year-saved`, 1, () =>
    taxExport({ kind: 'taxExport', request: { kind, from, to: day } }),
  )
}

await pc.close()
await rm(folder, { recursive: true, force: true })
