import { METRIC_CATALOGUE, METRIC_NAMES, type MetricContext, type MetricRequest } from '@corvessa/domain-core'
import type { PharmacyPc } from './pharmacy-pc.ts'

export interface MetricAsk {
  request: MetricRequest
  context: MetricContext
}

const ALL = new Set(['exportData', 'viewStockAnalytics', 'viewCostsAndMargins', 'sellOnCredit'])

/** The people who ask for figures from afar, by what they may see. */
const ASKERS = [
  { permissions: ALL, noNames: false },
  { permissions: new Set(['viewStockAnalytics']), noNames: false },
  { permissions: ALL, noNames: true },
]

/** A name that nothing has, with a character that no record may hold. */
const UNKNOWN = 'no\0thing'

/** Every metric over the period, broken down in every way, and narrowed to some of what there is, by each asker. */
export const everyMetricAsk = async (pc: PharmacyPc, period: MetricRequest['period']): Promise<MetricAsk[]> => {
  const values = await filterValues(pc)
  return METRIC_NAMES.flatMap(metric => {
    const { breakdowns, filters } = METRIC_CATALOGUE[metric]
    const narrowed = filters.flatMap(filter => [...values[filter]!, UNKNOWN].map(value => ({ [filter]: value })))
    // An answer has the total beside the rows.
    const by = breakdowns[0] ?? null
    const requests: MetricRequest[] = [
      ...[null, ...breakdowns].map(by => ({ metric, period, by })),
      ...narrowed.map(filters => ({ metric, period, by, filters })),
    ]
    return requests.flatMap(request => ASKERS.map(asker => ({ request, context: { asker, devices: [] } })))
  })
}

const filterValues = async ({ db }: PharmacyPc): Promise<Record<string, string[]>> => {
  const items = await db.selectFrom('stock_items').select(['id', 'product_id']).orderBy('id').limit(3).execute()
  const ids = async (table: 'suppliers' | 'staff_members' | 'credit_accounts' | 'product_groups') => {
    const column = table === 'product_groups' ? 'group_id' : 'id'
    const rows = await db.selectFrom(table).select(`${column} as id`).orderBy('id').limit(2).execute()
    return rows.map(({ id }) => id)
  }
  const sales = await db.selectFrom('sales').select('receipt_number').orderBy('receipt_number').limit(2).execute()
  return {
    stockItem: items.map(({ id }) => id),
    product: items.map(({ product_id }) => product_id),
    productGroup: ['starter:painFever', ...(await ids('product_groups'))],
    supplier: await ids('suppliers'),
    staffMember: await ids('staff_members'),
    creditAccount: await ids('credit_accounts'),
    receipt: sales.map(({ receipt_number }) => receipt_number),
  }
}
