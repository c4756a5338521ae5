/**
 * How often each stock item sold, for the best sellers among the sale screen's tiles: one row for each day and stock item.
 * Voided sales are kept apart, since a void may come to this PC before its sale.
 */
import { type SqlBool, sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import { bigint, index, integer, type Row, table, text } from '../database/table.ts'
import type { Transaction } from '../database/tables.ts'

/** How many sales of a day held the stock item, however many of their lines did. */
export const tileSaleDays = table(
  'tile_sale_days',
  {
    pharmacy_id: text,
    /** Whole days since 1970-01-01 in UTC. */
    day: integer,
    stock_item_id: text,
    sales: integer,
  },
  ['pharmacy_id', 'day', 'stock_item_id'],
)

/** How many sales a day had. As long as it is the same, the best sellers aren't worked out anew. */
export const tileDays = table('tile_days', { pharmacy_id: text, day: integer, sales: integer }, ['pharmacy_id', 'day'])

/** Sales that were voided: they don't make a best seller. */
export const tileVoids = table(
  'tile_voids',
  { sale_id: text, stock_item_id: text, pharmacy_id: text, sold_at: bigint, voided_at: bigint },
  ['sale_id', 'stock_item_id'],
  { indexes: [index('tile_voids_sold', ['pharmacy_id', 'sold_at'])] },
)

export const DAY_MS = 86_400_000

export interface SoldItems {
  pharmacyId: string
  saleId: string
  /** The corrected time of the sale's entry. */
  completedAt: number
  /** Each once, however many of the sale's lines hold it. */
  stockItemIds: readonly string[]
}

/** Counts a sale. If its void has come already, the sale is taken out again. */
export const countTileSale = async (trx: Transaction, sale: SoldItems): Promise<void> => {
  const day = { pharmacy_id: sale.pharmacyId, day: Math.floor(sale.completedAt / DAY_MS) }
  await countDay(trx, day)
  for (const stockItemId of sale.stockItemIds) await countItem(trx, { ...day, stock_item_id: stockItemId })
  const voided = await voidOf.first(trx, { sale: sale.saleId })
  if (voided) await takeOut(trx, sale, voided.voided_at)
}

/** Undoes what `countTileSale` did, for a sale that is taken back. */
export const uncountTileSale = async (trx: Transaction, sale: SoldItems): Promise<void> => {
  const { pharmacyId, saleId, completedAt, stockItemIds } = sale
  const day = { pharmacy_id: pharmacyId, day: Math.floor(completedAt / DAY_MS) }
  await uncountDay(trx, day)
  await forgetEmptyDay(trx, day)
  for (const stock_item_id of stockItemIds) {
    await uncountItem(trx, { ...day, stock_item_id })
    await forgetEmptyItem(trx, { ...day, stock_item_id })
  }
  await forgetVoid(trx, { saleId })
}

/**
 * Takes a voided sale out of the count, whenever another void of it comes to stand. If the sale hasn't come to this PC yet,
 * `countTileSale` takes it out later.
 */
export const takeOutVoidedSale = async (trx: Transaction, saleId: string, voidedAt: number): Promise<void> => {
  const lines = await linesOf(trx, { sale: saleId })
  const [first] = lines
  if (!first) return
  const stockItemIds = [...new Set(lines.map(line => line.stock_item_id))]
  const { pharmacy_id: pharmacyId, completed_at: completedAt } = first
  await takeOut(trx, { pharmacyId, saleId, completedAt, stockItemIds }, voidedAt)
}

const countDay = prepared((db, day: Omit<Row<typeof tileDays>, 'sales'>) =>
  db
    .insertInto('tile_days')
    .values({ ...day, sales: 1 })
    .onConflict(conflict =>
      conflict.columns(['pharmacy_id', 'day']).doUpdateSet(({ eb }) => ({ sales: eb('tile_days.sales', '+', 1) })),
    ),
)

const countItem = prepared((db, item: Omit<Row<typeof tileSaleDays>, 'sales'>) =>
  db
    .insertInto('tile_sale_days')
    .values({ ...item, sales: 1 })
    .onConflict(conflict =>
      conflict
        .columns(['pharmacy_id', 'day', 'stock_item_id'])
        .doUpdateSet(({ eb }) => ({ sales: eb('tile_sale_days.sales', '+', 1) })),
    ),
)

type DayKey = Omit<Row<typeof tileDays>, 'sales'>
type ItemKey = Omit<Row<typeof tileSaleDays>, 'sales'>

const ofDay = (p: DayKey) => sql<SqlBool>`pharmacy_id = ${p.pharmacy_id} and day = ${p.day}`
const ofItem = (p: ItemKey) => sql<SqlBool>`${ofDay(p)} and stock_item_id = ${p.stock_item_id}`

const uncountDay = prepared((db, p: DayKey) =>
  db
    .updateTable('tile_days')
    .set(({ eb }) => ({ sales: eb('sales', '-', 1) }))
    .where(ofDay(p)),
)
const forgetEmptyDay = prepared((db, p: DayKey) => db.deleteFrom('tile_days').where(ofDay(p)).where('sales', '=', 0))

const uncountItem = prepared((db, p: ItemKey) =>
  db
    .updateTable('tile_sale_days')
    .set(({ eb }) => ({ sales: eb('sales', '-', 1) }))
    .where(ofItem(p)),
)
const forgetEmptyItem = prepared((db, p: ItemKey) =>
  db.deleteFrom('tile_sale_days').where(ofItem(p)).where('sales', '=', 0),
)

const forgetVoid = prepared((db, p: { saleId: string }) => db.deleteFrom('tile_voids').where('sale_id', '=', p.saleId))

const voidOf = prepared((db, p: { sale: string }) =>
  db.selectFrom('sale_voids').select('voided_at').where('sale_id', '=', p.sale),
)

const linesOf = prepared((db, p: { sale: string }) =>
  db
    .selectFrom('fact_sale_lines')
    .select(['pharmacy_id', 'stock_item_id', 'completed_at'])
    .where('sale_id', '=', p.sale),
)

const putVoid = prepared((db, row: Row<typeof tileVoids>) =>
  db
    .insertInto('tile_voids')
    .values(row)
    .onConflict(conflict => conflict.columns(['sale_id', 'stock_item_id']).doUpdateSet({ voided_at: row.voided_at })),
)

const takeOut = async (trx: Transaction, sale: SoldItems, voidedAt: number): Promise<void> => {
  const { pharmacyId, saleId, completedAt, stockItemIds } = sale
  for (const stockItemId of stockItemIds) {
    await putVoid(trx, {
      sale_id: saleId,
      stock_item_id: stockItemId,
      pharmacy_id: pharmacyId,
      sold_at: completedAt,
      voided_at: voidedAt,
    })
  }
}
