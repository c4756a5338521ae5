/**
 * Every figure that an owner asks for from afar, of a month and of a year, in a pharmacy with three years of trade behind it.
 * The slowest are printed first.
 *
 *   node scripts/run.js bench/src/metrics.bench.ts margin basket    # only these figures
 */
import { METRIC_CATALOGUE, METRIC_NAMES } from '@corvessa/domain-core'
import { measure, medianTime } from './measure.ts'
import { keepThreeYears, openThreeYears } from './three-years/pharmacy.ts'

const DAY_MS = 86_400_000
/** Figures that take at least this many milliseconds are printed. */
const LISTED = 200

const { pc } = await openThreeYears(await keepThreeYears())
const { core, db, clock } = pc
const wanted = process.argv.slice(2)
const metrics = METRIC_NAMES.filter(metric => wanted.length === 0 || wanted.includes(metric))
const day = (ago: number) => new Date(clock.now - ago * DAY_MS).toISOString().slice(0, 10)
const permissions = new Set(['exportData', 'viewStockAnalytics', 'viewCostsAndMargins', 'sellOnCredit'])

/** One bare sum over a year's sale lines. */
const raw = await medianTime(5, () =>
  db
    .selectFrom('fact_sale_lines')
    .select(({ fn }) => fn.sum('line_total').as('sum'))
    .where('pharmacy_id', '=', core.device.pharmacyId)
    .where('completed_at', '>=', clock.now - 365 * DAY_MS)
    .execute(),
)

for (const [name, days] of [
  ['month', 31],
  ['year', 366],
] as const) {
  const period = { kind: 'dates', from: day(days - 1), to: day(0) } as const
  const answered: { ms: number; asked: string }[] = []
  for (const metric of metrics) {
    for (const by of [null, ...METRIC_CATALOGUE[metric].breakdowns]) {
      for (const noNames of [false, true]) {
        const began = performance.now()
        // Some metrics refuse a question that names no product or person, and take no time.
        const asker = { permissions, noNames }
        await core.ownerReads.metric({ metric, period, by }, { asker, devices: [] }).catch(() => {})
        answered.push({
          ms: performance.now() - began,
          asked: `${metric} ${by ?? ''} ${noNames ? 'without names' : ''}`,
        })
      }
    }
  }
  answered.sort((a, b) => b.ms - a.ms)
  for (const { ms, asked } of answered.filter(({ ms }) => ms >= LISTED)) {
    console.log(`${ms.toFixed(0).padStart(7)} ms  a ${name}'s ${asked}`)
  }
  measure(`slowest-metric-of-a-${name}`, { value: answered[0]!.ms, unit: 'ms', raw })
}

const touched = await medianTime(5, () => core.catalogueUse.touchedDays({}, 10_000))
measure('touched-days-of-10000-entries', { value: touched, unit: 'ms', raw })
await pc.close()
