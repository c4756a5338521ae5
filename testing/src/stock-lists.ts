import { PERMISSIONS, type StockListQuestion } from '@corvessa/domain-core/rules'
import { openStockAnalytics } from '@corvessa/domain-core/testing'
import type { PharmacyPc } from './pharmacy-pc.ts'

const listsOn = (day: string): StockListQuestion[] => [
  { type: 'reorderSuggestions', day },
  { type: 'demand', day },
  { type: 'stockOuts', day },
  { type: 'expiryRisk', day, filter: 'all', withinDays: 365 },
  { type: 'expiryRisk', day, stock: 'expired' },
  { type: 'abc', day },
  { type: 'abc', day, basis: 'margin' },
  { type: 'movers', day, kind: 'slow' },
  { type: 'deadStock', day },
]

/**
 * The rows of every list about stock, with everything that may be seen there: on the first day, and once there is a history.
 */
export const stockListsOf = async ({ core, db }: PharmacyPc): Promise<Map<string, string[]>> => {
  const requireActor = async () => ({ permissions: new Set(PERMISSIONS) }) as never
  const { wholeStockList } = openStockAnalytics({ db, scope: core.device, requireActor })
  const lists = new Map<string, string[]>()
  const ownProducts = new Set((await db.selectFrom('products').select('id').execute()).map(({ id }) => id))
  for (const list of [...listsOn('2026-09-01'), ...listsOn('2026-11-10')]) {
    // Without listed products, since PCs may have different copies of the Master Catalogue. A broken PC may say that a product
    // with any id is listed, or that a listed one is the pharmacy's own.
    const rows = (await wholeStockList(list)).rows.filter(
      ({ productId }) => ownProducts.has(productId) && !productId.startsWith('listed-'),
    )
    lists.set(
      JSON.stringify(list),
      rows.map((row, at) => `${at + 1}. ${JSON.stringify(row)}`),
    )
  }
  return lists
}
