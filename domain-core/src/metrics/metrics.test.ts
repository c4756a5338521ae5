import { ghanaCountryPack } from '@corvessa/country-pack-ghana'
import {
  allDeeds,
  chanceOf,
  everyMetricAsk,
  exchange,
  type MetricAsk,
  newestCatalogue,
  openForTrade,
  openPc,
  openPharmacyOfEverything,
  type PharmacyPc,
  passRefusal,
} from '@corvessa/testing'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import type { Entry } from '../log/entry.ts'
import type { Actor } from '../people/actor.ts'
import type { SalePayment } from '../selling/payments/payments.ts'
import type { Sale } from '../selling/sales/sales.ts'
import { openTaxDays } from '../selling/tax/tax-days.ts'
import type { MetricAnswer, MetricContext, MetricRequest } from './ask.ts'
import { METRIC_CATALOGUE, type MetricName } from './metrics.ts'

const period = { kind: 'dates', from: '2026-09-01', to: '2026-09-21' } as const

/** PCs that traded apart for days, and heard of each other in the end. */
let pcs: PharmacyPc[]
let asks: MetricAsk[]

beforeAll(async () => {
  pcs = [await openPc('a'), await openPc('b')]
  await openForTrade(pcs)
  for (let step = 0; step < 700; step++) {
    const chance = chanceOf(step)
    const pc = chance.pick(pcs)
    pc.clock.now += chance.below(5_000_000)
    if (step % 100 === 99) await exchange(...pcs)
    await chance.pick(allDeeds)(pc, chance).catch(passRefusal)
  }
  // So that every figure has something to tell, whatever chance left out.
  const { back } = await openPharmacyOfEverything()
  await exchange(...pcs, back)
  for (const { core } of pcs) await core.loadMasterCatalogue(newestCatalogue)
  const now = Math.max(...pcs.map(({ clock }) => clock.now))
  for (const { clock } of pcs) clock.now = now
  asks = await everyMetricAsk(pcs[0]!, period)
})
afterAll(async () => {
  for (const pc of pcs) await pc.close()
})

const answerOf = ({ core }: PharmacyPc, { request, context }: MetricAsk): Promise<MetricAnswer | string> =>
  core.ownerReads.metric(request, context).catch((error: Error) => {
    passRefusal(error)
    return error.message
  })

test('every PC gives the same figures, and none tells a name to whom none may be told', async () => {
  const { db } = pcs[0]!
  const people = []
  for (const table of ['staff_members', 'credit_accounts', 'patients'] as const) {
    for (const { id, name } of await db.selectFrom(table).select(['id', 'name']).execute()) people.push(id, name)
  }
  for (const ask of asks) {
    const [first, second] = await Promise.all(pcs.map(pc => answerOf(pc, ask)))
    const asked = JSON.stringify(ask)
    expect(second, asked).toEqual(first)
    // What is not known is no mistake of the asker's.
    if (typeof first === 'string') expect(first, asked).toMatch(/^Name |without names/)
    const told = ask.context.asker.noNames ? JSON.stringify(first) : ''
    for (const text of people) if (told.includes(text)) throw new Error(`${asked} tells of ${text}.`)
  }
})

const context: MetricContext = {
  asker: {
    permissions: new Set(['exportData', 'viewStockAnalytics', 'viewCostsAndMargins', 'sellOnCredit']),
    noNames: false,
  },
  devices: [],
}

const ask = async <Name extends MetricName>(metric: Name, more: Partial<MetricRequest<Name>> = {}) => {
  const answer = await pcs[0]!.core.ownerReads.metric({ metric, period, ...more }, context)
  if (answer.outcome === 'refused') throw new Error(`It needs ${answer.permission}.`)
  return answer
}

/**
 * What each row has of its own: not shares, averages, or people who are in several rows. Null where there is nothing of the
 * kind, where only the newest are listed, and for what takes more weeks of trade than these.
 */
const SPLIT: Readonly<Record<MetricName, readonly string[] | null>> = {
  sales: ['sold', 'returned', 'net'],
  unitsSold: ['sold', 'returned', 'net'],
  receipts: ['receipts'],
  basket: ['receipts', 'lines', 'amount'],
  paymentMethods: ['amount', 'payments'],
  discounts: ['amount', 'count'],
  voids: ['amount'],
  returns: ['amount'],
  reversalTiming: ['voids', 'voidAmount', 'returns', 'returnAmount', 'nearClose', 'clusteredVoids'],
  tillVariance: ['sessions', 'sessionsShort', 'sessionsOver', 'short', 'over', 'net'],
  momoWithoutReference: ['payments', 'amount'],
  margin: ['revenue', 'cost', 'margin', 'units'],
  supplierCost: ['lines', 'units', 'costedUnits', 'cost'],
  missingStock: ['stockItems', 'short', 'value'],
  stockAdjustments: ['changes', 'over', 'short', 'unitsOver', 'unitsShort', 'valueOver', 'valueShort'],
  compliance: ['noPrescriptionSales', 'noPrescriptionDays', 'unsupervisedSales', 'unsupervisedStretches'],
  reorder: ['stockItems', 'shortBy'],
  stockOuts: ['stockItems', 'daysOut', 'lostValue'],
  expiryRisk: ['atRisk', 'expiredBatches', 'expired', 'value', 'unknownExpiryBatches'],
  productPerformance: ['sales', 'stockItems', 'classA', 'classB', 'classC'],
  priceAgainstCost: ['stockItems', 'atOrBelowCost', 'price', 'cost'],
  supplierPriceChange: ['compared', 'notCompared', 'cost', 'before'],
  shrinkage: ['units', 'cost', 'sold'],
  creditOwed: ['accounts', 'owed'],
  creditAgeing: ['owed', 'upTo30', 'from31To60', 'over60'],
  creditOverLimit: ['accounts', 'owed', 'over'],
  deadStock: ['stockItems', 'newer', 'onHand', 'value', 'unknownCost'],
  movers: ['fast', 'slow', 'notEnoughHistory'],
  stockValue: ['stockItems', 'unexpired', 'expired', 'unexpiredValue', 'expiredValue', 'unknownCost'],
  creditQuiet: null,
  creditNearLimit: null,
  runOutBeforeDelivery: null,
  salesComparison: null,
  daysOfCover: null,
  boughtTogether: null,
  saleList: null,
  creditSaleList: null,
  voidList: null,
  returnList: null,
  creditAccountHistory: null,
  stockItemBatches: null,
  expiringBatches: null,
  deliveryList: null,
  tillSessionList: null,
  staffActivity: null,
}

test.each(Object.entries(SPLIT).filter(([, fields]) => fields) as [MetricName, string[]][])(
  'the rows of %s add up to its total',
  async (metric, fields) => {
    // A product may be in two groups.
    for (const by of METRIC_CATALOGUE[metric].breakdowns.filter(by => by !== 'productGroup')) {
      const { total, rows } = await ask(metric, { by })
      const figures = rows!.map(({ figure }) => figure as unknown as Record<string, number>)
      const sums = fields.map(field => figures.reduce((all, figure) => all + figure[field]!, 0))
      expect(sums, by).toEqual(fields.map(field => (total as unknown as Record<string, number>)[field]))
      expect(rows!.length).toBeGreaterThan(0)
    }
  },
)

test('what customers owe is what their accounts stand at, and what their limits leave is over them', async () => {
  const { db } = pcs[0]!
  const balances = await db.selectFrom('credit_balances').select('balance').where('balance', '>', 0).execute()
  const accounts = balances.length
  const owed = balances.reduce((all, { balance }) => all + balance, 0)
  expect((await ask('creditOwed')).total).toEqual({ accounts, owed })
  await db.updateTable('credit_accounts').set({ credit_limit: 1 }).execute()
  expect((await ask('creditOverLimit')).total).toEqual({ accounts, owed, over: owed - accounts })
})

test('who is told no names sees no dispensed medicine product by product', async () => {
  const [{ core, db }] = pcs as [PharmacyPc]
  const dispensed = await db
    .selectFrom('fact_sale_lines')
    .select(['stock_item_id', 'base_units', 'voided_at'])
    .where('sale_id', 'in', db.selectFrom('dispensings').select('sale_id'))
    .execute()
  const askNameless = async <Name extends MetricName>(metric: Name) => {
    const request: MetricRequest<Name> = { metric, period, by: 'stockItem' }
    const answer = await core.ownerReads.metric(request, { ...context, asker: { ...context.asker, noNames: true } })
    return answer.outcome === 'answered' ? answer : null
  }
  const sold = await askNameless('unitsSold')
  const shown = sold!.rows!.reduce((all, { figure }) => all + figure.sold, 0)
  const hidden = dispensed.reduce((all, { base_units, voided_at }) => all + (voided_at === null ? base_units : 0), 0)
  expect(sold!.total.sold - shown).toBe(hidden)
  expect(hidden).toBeGreaterThan(0)

  const everDispensed = new Set(dispensed.map(({ stock_item_id }) => stock_item_id))
  const { rows: held } = (await askNameless('stockValue'))!
  expect(held!.filter(({ key }) => everDispensed.has(key))).toEqual([])
})

test('sales, payments and margin are what a plain loop over the entries makes of them', async () => {
  const [{ core, db }] = pcs as [PharmacyPc]
  const entries = await core.query({ type: 'entries' })
  const payloads = <P>(type: string) =>
    entries.filter(entry => entry.type === type).map(entry => (entry as Entry<P>).payload)
  const voided = new Set(payloads<{ saleId: string }>('saleVoided').map(({ saleId }) => saleId))
  const stands = (payload: object) => !('saleId' in payload && voided.has(payload.saleId as string))
  const sumOf = (totals: readonly { total: number }[]) => totals.reduce((all, { total }) => all + total, 0)

  const sold = sumOf(payloads<Sale>('sale').filter(stands))
  const returns = [
    ...payloads<{ saleId: string; total: number }>('saleReturned'),
    ...payloads<{ total: number }>('unseenSaleReturned'),
  ]
  expect((await ask('sales')).total).toMatchObject({ sold, returned: sumOf(returns) })

  const payments = payloads<SalePayment>('salePayment').filter(stands)
  const cash = payments.filter(({ method }) => method === 'cash').map(({ amount }) => ({ total: amount }))
  const { rows } = await ask('paymentMethods', { by: 'paymentMethod' })
  expect(rows![0]!.figure).toMatchObject({ payments: cash.length, amount: sumOf(cash) })

  const added = new Set(payloads<{ paymentId: string }>('momoReferenceAdded').map(({ paymentId }) => paymentId))
  const missing = payments
    .filter(({ paymentId, method, reference }) => method === 'momo' && reference === null && !added.has(paymentId))
    .map(({ amount }) => ({ total: amount }))
  expect((await ask('momoWithoutReference')).total).toEqual({ payments: missing.length, amount: sumOf(missing) })

  const anyone = { requireActor: async () => ({}) as Actor, countryPack: ghanaCountryPack }
  const { taxDays } = openTaxDays({ db, scope: core.device, ...anyone }).queries
  const { rows: taxed } = await taxDays({ from: period.from, to: period.to })
  const tax = taxed.reduce((all, day) => all + day.tax, 0)
  const { total, header } = await ask('margin')
  const unknown = header.leftOut.find(({ because }) => because === 'cost')?.amount ?? 0
  expect(total.revenue! + unknown).toBe(sold - sumOf(returns.filter(stands)) - tax)
  expect(tax).toBeGreaterThan(0)
})

describe('a question that makes no sense', () => {
  test.each<[object | null, sentence: string]>([
    [null, 'There is no such figure.'],
    [{ metric: 'toString' }, 'There is no such figure.'],
    [{ period: null }, 'A metric is asked for over a period.'],
    [{ period: [] }, 'A period is a day, a week, a month or dates.'],
    [{ period: { kind: 'day', day: '2026-02-30' } }, 'The day is a calendar date, written YYYY-MM-DD.'],
    [{ period: { kind: 'month', month: '2023-13' } }, 'The month is written YYYY-MM.'],
    [{ period: { kind: 'dates', from: 7, to: '2026-09-01' } }, 'From is a calendar date, written YYYY-MM-DD.'],
    [{ period: { kind: 'dates', from: '2026-09-02', to: '2026-09-01' } }, 'From is on or before To.'],
    [{ period: { kind: 'dates', from: '2025-09-01', to: '2026-09-02' } }, 'A period is at most 366 days.'],
    [{ period: { kind: 'week', day: '9999-12-31' } }, 'That period is outside the calendar.'],
    [{ by: 'supplier' }, "That figure isn't broken down that way."],
    [{ filters: ['product'] }, 'Filters are named values.'],
    [{ filters: { supplier: 'a' } }, "That figure can't be narrowed that way."],
    [{ filters: { product: 'a'.repeat(201) } }, "A filter's value is an id or a day."],
    [{ metric: 'boughtTogether' }, 'Name the product to see what is bought with it.'],
  ])('%j: %s', async (asked, sentence) => {
    const request = asked && { metric: 'sales', period, ...asked }
    // Also for someone who may see nothing, but where it takes a look at the records to know.
    const permissions = sentence.startsWith('Name') ? context.asker.permissions : new Set<string>()
    const asking = pcs[0]!.core.ownerReads.metric(request as never, {
      asker: { permissions, noNames: false },
      devices: [],
    })
    await expect(asking).rejects.toThrow(sentence)
  })
})

test.each<[MetricRequest['period'], from: string, to: string, previousFrom: string, previousTo: string]>([
  [{ kind: 'day', day: '2024-03-01' }, '2024-03-01', '2024-03-01', '2024-02-29', '2024-02-29'],
  [{ kind: 'week', day: '2026-09-06' }, '2026-08-31', '2026-09-06', '2026-08-24', '2026-08-30'],
  [{ kind: 'month', month: '2024-03' }, '2024-03-01', '2024-03-31', '2024-02-01', '2024-02-29'],
  [{ kind: 'dates', from: '2024-03-05', to: '2024-03-11' }, '2024-03-05', '2024-03-11', '2024-02-27', '2024-03-04'],
])('%j is compared with the days before it', async (period, from, to, previousFrom, previousTo) => {
  const { header, total } = await ask('salesComparison', { period })
  expect({ ...header, ...total }).toMatchObject({ from, to, previousFrom, previousTo })
})

test.each<[MetricName, held: string[], noNames: boolean, expected: object]>([
  ['sales', ['exportData'], true, { header: { by: null, form: { people: 'totalsOnly', values: 'full' } }, rows: null }],
  ['sales', ['viewStockAnalytics'], false, { header: { by: 'staffMember', form: { values: 'quantities' } } }],
  ['sales', [], false, { outcome: 'refused', permission: 'viewStockAnalytics' }],
  ['discounts', ['viewStockAnalytics'], false, { outcome: 'refused', permission: 'exportData' }],
])('%s by staff member for who may %j', async (metric, held, noNames, expected) => {
  const asker = { permissions: new Set(held), noNames }
  const answer = await pcs[0]!.core.ownerReads.metric({ metric, period, by: 'staffMember' }, { asker, devices: [] })
  expect(answer).toMatchObject(expected)
})
