/**
 * Tiles are the products that a pharmacy's sale screen offers at a touch: those that it pinned, then its best sellers,
 * then the country pack's. A hidden one never shows.
 */
import type { CountryPack } from '@corvessa/country-pack-ghana'
import { textsIn } from '../database/dialect.ts'
import { asOfOneMoment } from '../database/one-moment.ts'
import { prepared } from '../database/prepared.ts'
import type { Db } from '../database/tables.ts'
import { readHeldBatches, sellableQuantity } from '../stock/batches/batches.ts'
import { calendarDateAt } from '../vocabulary/calendar.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { bestSellers, tileWeek } from './best-sellers.ts'
import { type ProductMatch, readMatches } from './products.ts'
import { pinnedProducts, productsToShow, readPlacements, TILE_COUNT } from './tile-placements.ts'

export interface Tile {
  product: ProductMatch
  /** In base units, without what has expired; null when it is not stocked. */
  sellableQuantity: number | null
  counted: boolean
}

/** Why a tile shows. */
type TileSource = 'pinned' | 'bestSeller' | 'starter'

export interface TileGrid {
  weekStarts: string
  nextRefreshAt: number
  countedFrom: string
  countedTo: string
  tiles: (Tile & { source: TileSource })[]
}

export interface TilesDeps {
  db: Db
  scope: Scope
  clock: { correctedNow(): number }
  countryPack: CountryPack
}

export const openTiles = ({ db, scope, clock, countryPack: { timeZone, starterTiles } }: TilesDeps) => ({
  queries: {
    tiles: (): Promise<TileGrid> =>
      asOfOneMoment(db, async db => {
        const now = clock.correctedNow()
        const week = tileWeek(now, timeZone)
        const placements = await readPlacements(db, scope)
        const chosen = new Map<string, TileSource>()
        const choose = (source: TileSource, productIds: readonly string[]) => {
          for (const id of productIds) if (chosen.size < TILE_COUNT && !chosen.has(id)) chosen.set(id, source)
        }
        choose('pinned', await pinnedProducts(db, scope, placements))
        const free = TILE_COUNT - chosen.size
        if (free > 0) choose('bestSeller', await bestSellers(db, scope, week, free, placements))
        if (chosen.size < TILE_COUNT) {
          const starters = starterTiles.filter(id => !placements.has(id))
          choose('starter', await productsToShow(db, scope, starters))
        }
        const tiles = await stockedTiles(db, scope, calendarDateAt(now, timeZone), [...chosen.keys()])
        return {
          weekStarts: week.starts,
          nextRefreshAt: week.nextAt,
          countedFrom: week.countedFrom,
          countedTo: week.countedTo,
          tiles: [...chosen].flatMap(([id, source]) => {
            const tile = tiles.get(id)
            return tile ? [{ ...tile, source }] : []
          }),
        }
      }),
  },
})

const stockOf = prepared((db, p: { items: string }) =>
  db
    .selectFrom('stock_items as item')
    .leftJoin('stock_item_quantities as held', 'held.stock_item_id', 'item.id')
    .leftJoin('counted_stock_items as counted', 'counted.stock_item_id', 'item.id')
    .select(['item.id', 'held.quantity', 'counted.position as counted'])
    .where('item.id', 'in', textsIn(db, p.items)),
)

/** The tiles of the products, without those that this PC doesn't know. */
export const stockedTiles = async (
  db: Db,
  scope: Scope,
  today: string,
  productIds: readonly string[],
): Promise<Map<string, Tile>> => {
  const products = await readMatches(db, scope, productIds)
  const items = [...products.values()].flatMap(({ stockItem }) => stockItem?.stockItemId ?? [])
  const stock = new Map((await stockOf(db, { items: JSON.stringify(items) })).map(row => [row.id, row]))
  const tiles = new Map<string, Tile>()
  for (const [id, product] of products) {
    const held = product.stockItem && stock.get(product.stockItem.stockItemId)
    const sellable = held && sellableQuantity(held.quantity ?? 0, await readHeldBatches(db, held.id, today))
    tiles.set(id, { product, sellableQuantity: sellable ?? null, counted: typeof held?.counted === 'string' })
  }
  return tiles
}
