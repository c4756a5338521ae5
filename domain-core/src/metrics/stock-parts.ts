/** For figures that are added up from one figure for each stock item. */
import { sql } from 'kysely'
import type { Item } from '../analytics/lists/stock-lists.ts'
import { byCodeUnits } from '../log/position.ts'
import { invalidAsk } from './period.ts'
import { type LeftOutNote, leavesOutDispensed, leftOutNote, type MetricRead, type MetricReading } from './reading.ts'

/** The stock items that the filters leave. */
export const itemsAsked = ({ db, pharmacyId, filters }: MetricRead): Promise<Item[]> => {
  let items = db
    .selectFrom('stock_items')
    .select(['id as stockItemId', 'product_id as productId'])
    .where('pharmacy_id', '=', pharmacyId)
  if (filters.stockItem !== undefined) items = items.where('id', '=', filters.stockItem)
  if (filters.product !== undefined) items = items.where('product_id', '=', filters.product)
  return items.execute()
}

export interface StockPart<Figure> {
  stockItemId: string
  productId: string
  figure: Figure
}

interface Putting<Figure, Part> {
  add: (figures: readonly Figure[]) => Figure
  /** Notes on the parts that are left after filtering. */
  notes?: (kept: readonly Part[]) => LeftOutNote[]
  /** For rows by anything else than stock item or product. */
  keyOf?: (part: Part) => string
}

/**
 * Adds the parts up to a total and rows. Without names the rows leave out every stock item that was ever dispensed, and asking
 * for such an item alone is refused. The total keeps them.
 */
export const readingOf = async <Figure, Part extends StockPart<Figure>>(
  read: MetricRead,
  parts: readonly Part[],
  { add, notes = () => [], keyOf }: Putting<Figure, Part>,
): Promise<MetricReading<Figure>> => {
  const { by, filters } = read
  const dispensed = leavesOutDispensed(read) || (read.noNames && by === 'supplier') ? await everDispensed(read) : NONE
  if (dispensed.items.has(filters.stockItem ?? '') || dispensed.products.has(filters.product ?? '')) {
    invalidAsk("That is dispensed medicine, which isn't shown without names: ask in the Owner app.")
  }
  const kept = parts.filter(
    ({ stockItemId, productId }) =>
      (filters.stockItem ?? stockItemId) === stockItemId && (filters.product ?? productId) === productId,
  )
  const total = add(kept.map(({ figure }) => figure))
  if (by === null) return { total, rows: null, leftOut: notes(kept) }

  const isHidden = ({ stockItemId }: Part) => dispensed.items.has(stockItemId)
  const usualKey = (part: Part) => (by === 'stockItem' ? part.stockItemId : part.productId)
  const byKey = Map.groupBy(
    kept.filter(part => !isHidden(part)),
    keyOf ?? usualKey,
  )
  const rows = [...byKey]
    .sort(([a], [b]) => byCodeUnits(a, b))
    .map(([key, those]) => ({ key, figure: add(those.map(({ figure }) => figure)) }))
  const hidden = new Set(kept.filter(isHidden).map(({ stockItemId }) => stockItemId)).size
  return {
    total,
    rows,
    leftOut: [...(hidden > 0 ? [{ because: 'dispensed', count: hidden } as const] : []), ...notes(kept)],
  }
}

interface Dispensed {
  items: ReadonlySet<string>
  products: ReadonlySet<string>
}

const NONE: Dispensed = { items: new Set(), products: new Set() }

/**
 * The stock items that were ever sold with a dispensing record, also where the sale was voided. Asked item by item, so that the
 * database stops at an item's first such sale.
 */
const everDispensed = async ({ db, pharmacyId }: MetricRead): Promise<Dispensed> => {
  const { rows } = await sql<{ id: string; product: string }>`
    select id, product_id as product from stock_items as item where pharmacy_id = ${pharmacyId} and exists (
      select 1 from stock_movements as moved where moved.stock_item_id = item.id
        and moved.sale_id in (select sale_id from dispensings))`.execute(db)
  return { items: new Set(rows.map(({ id }) => id)), products: new Set(rows.map(({ product }) => product)) }
}

/** The note on parts without a cost on record, with their base units. The form with quantities only needs none. */
export const costNote = (parts: readonly { unknown: boolean; units: number }[]): LeftOutNote[] => {
  const unitsOf = (those: typeof parts) => those.reduce((all, { units }) => all + units, 0)
  const unknown = parts.filter(part => part.unknown)
  return leftOutNote('cost', { count: unknown.length, amount: unitsOf(unknown), whole: unitsOf(parts) })
}
