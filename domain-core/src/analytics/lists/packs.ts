/** The packs that a stock item is sold in, and the one that was delivered last. */
import { sql } from 'kysely'
import { type PackLevel, packLevelNamed } from '../../catalogue/pack-levels/pack-levels.ts'
import type { LevelPrice } from '../../catalogue/products.ts'
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import type { Db } from '../../database/tables.ts'
import { byCodeUnits } from '../../log/position.ts'

export interface Pack extends PackLevel {
  /** Null where nobody priced it. */
  price: number | null
}

interface Packed {
  baseUnit: string
  packLevels: readonly PackLevel[]
}

/**
 * The largest pack that has a price and that the product still has; else the base unit. Prices may spell the packs differently.
 */
export const largestSoldPack = ({ baseUnit, packLevels }: Packed, prices: readonly LevelPrice[]): Pack => {
  const packs = prices.flatMap(({ packLevel, price }) => {
    const level = packLevelNamed(packLevels, packLevel)
    return level ? [{ ...level, price }] : []
  })
  const [largest] = packs.sort((a, b) => b.baseUnits - a.baseUnits || byCodeUnits(a.name, b.name))
  return largest ?? { name: baseUnit, baseUnits: 1, price: null }
}

export const readPrices = async (db: Db, stockItemIds: readonly string[]): Promise<Map<string, LevelPrice[]>> =>
  new Map((await pricesOf(db, {}, stockItemIds)).map(({ id, prices }) => [id, JSON.parse(prices)]))

const pricesOf = preparedForTexts((db, _: object, ids) =>
  db.selectFrom('stock_items').select(['id', 'prices']).where('id', 'in', ids),
)

/**
 * The pack of each stock item's last delivery, its cost and the supplier; all null when nothing was delivered. After years
 * there are many deliveries of each: the newest is found by the index alone, and only that one is read.
 */
export const lastDelivered = preparedForTexts((db, p: { day: string }, stockItemIds) =>
  db
    .selectFrom('stock_items as item')
    .leftJoin('batches as batch', join =>
      join.on('batch.id', '=', ({ selectFrom }) =>
        selectFrom('fact_stock_movements as delivery')
          .select('delivery.batch_id')
          .where(({ refTuple, eb }) =>
            eb(
              refTuple('delivery.position', 'delivery.part', 'delivery.entry_id'),
              '=',
              selectFrom('fact_stock_movements as delivered')
                .select(['delivered.position', 'delivered.part', 'delivered.entry_id'])
                .whereRef('delivered.stock_item_id', '=', 'item.id')
                .where('delivered.reason', '=', 'delivery')
                // Written as in the index's own condition: it is used only then.
                .where(sql<boolean>`delivered.reason <> 'sale'`)
                .where('delivered.day', '<=', p.day)
                .orderBy('delivered.position', 'desc')
                .orderBy('delivered.part', 'desc')
                .limit(sql.lit(1))
                .$asTuple('position', 'part', 'entry_id'),
            ),
          ),
      ),
    )
    .leftJoin('supplier_movements as source', 'source.id', 'batch.source_id')
    .select(['item.id', 'batch.pack_level', 'batch.cost_per_pack', 'source.supplier_id'])
    .where('item.id', 'in', stockItemIds),
)
