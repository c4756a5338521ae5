/**
 * The products that sold best in the 30 days before the current week. They change on Monday at midnight, and between two
 * Mondays only if sales or voids come in late.
 *
 * A month of a busy pharmacy is thousands of counts, so the order of its stock items is remembered for as long as the numbers
 * it was made from are the same.
 */
import type { DialectAdapter } from 'kysely'
import { textsIn } from '../database/dialect.ts'
import { prepared } from '../database/prepared.ts'
import type { Db } from '../database/tables.ts'
import { byCodeUnits } from '../log/position.ts'
import { addCalendarDays, calendarDateAt, dayOfWeek, startOfDay } from '../vocabulary/calendar.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { type ProductRecord, readProducts } from './products.ts'
import { DAY_MS } from './tile-sales.ts'

const BEST_SELLER_DAYS = 30

export interface TileWeek {
  /** The Monday on which it begins. */
  starts: string
  startsAt: number
  nextAt: number
  /** The first and the last of the days whose sales count. */
  countedFrom: string
  countedTo: string
  countedFromAt: number
}

export const tileWeek = (now: number, timeZone: string): TileWeek => {
  const today = calendarDateAt(now, timeZone)
  const starts = addCalendarDays(today, -((dayOfWeek(today) + 6) % 7))
  const countedFrom = addCalendarDays(starts, -BEST_SELLER_DAYS)
  return {
    starts,
    startsAt: startOfDay(starts, timeZone),
    nextAt: startOfDay(addCalendarDays(starts, 7), timeZone),
    countedFrom,
    countedTo: addCalendarDays(starts, -1),
    countedFromAt: startOfDay(countedFrom, timeZone),
  }
}

interface Stretch {
  pharmacy: string
  from: number
  before: number
}

const salesOfDays = prepared((db, days: Stretch) =>
  db
    .selectFrom('tile_days')
    .select(({ fn }) => fn.sum('sales').as('sales'))
    .where('pharmacy_id', '=', days.pharmacy)
    .where('day', '>=', days.from)
    .where('day', '<', days.before),
)

const soldOnDays = prepared((db, days: Stretch) =>
  db
    .selectFrom('tile_sale_days')
    .select(({ fn }) => ['stock_item_id', fn.sum('sales').as('sales')])
    .where('pharmacy_id', '=', days.pharmacy)
    .where('day', '>=', days.from)
    .where('day', '<', days.before)
    .groupBy('stock_item_id'),
)

/** For the part of a day at either end, where the pharmacy's midnight isn't that of UTC. */
const soldWithin = prepared((db, instants: Stretch) =>
  db
    .selectFrom('fact_sale_lines')
    .select(({ fn }) => ['stock_item_id', fn.count('sale_id').distinct().as('sales')])
    .where('pharmacy_id', '=', instants.pharmacy)
    .where('completed_at', '>=', instants.from)
    .where('completed_at', '<', instants.before)
    .groupBy('stock_item_id'),
)

const voidedWithin = prepared((db, sold: Stretch) =>
  db
    .selectFrom('tile_voids')
    .select(({ fn }) => ['stock_item_id', fn.countAll().as('sales')])
    .where('pharmacy_id', '=', sold.pharmacy)
    .where('sold_at', '>=', sold.from)
    .where('sold_at', '<', sold.before)
    .where('voided_at', '<', sold.before)
    .groupBy('stock_item_id')
    .orderBy('stock_item_id'),
)

interface Selling {
  stockItemId: string
  sales: number
}

const remembered = new WeakMap<DialectAdapter, { madeFrom: string; selling: readonly Selling[] }>()

/** The stock items that sold in the time, the best first. */
const sellingWithin = async (db: Db, { pharmacy, from, before }: Stretch): Promise<readonly Selling[]> => {
  const touched = { pharmacy, from: Math.floor(from / DAY_MS), before: Math.ceil(before / DAY_MS) }
  const counted = await salesOfDays.first(db, touched)
  const voided = await voidedWithin(db, { pharmacy, from, before })
  const madeFrom = JSON.stringify([pharmacy, from, before, counted, voided])
  const { adapter } = db.getExecutor()
  const held = remembered.get(adapter)
  if (held?.madeFrom === madeFrom) return held.selling

  const sales = new Map<string, number>()
  const count = (rows: readonly { stock_item_id: string; sales: unknown }[], sign = 1) => {
    for (const row of rows) {
      sales.set(row.stock_item_id, (sales.get(row.stock_item_id) ?? 0) + sign * Number(row.sales))
    }
  }
  const firstDay = Math.ceil(from / DAY_MS)
  const endDay = Math.floor(before / DAY_MS)
  count(await soldOnDays(db, { pharmacy, from: firstDay, before: endDay }))
  for (const edge of [
    { pharmacy, from, before: firstDay * DAY_MS },
    { pharmacy, from: endDay * DAY_MS, before },
  ]) {
    if (edge.from < edge.before) count(await soldWithin(db, edge))
  }
  count(voided, -1)
  const selling = [...sales]
    .map(([stockItemId, sales]) => ({ stockItemId, sales }))
    .filter(({ sales }) => sales > 0)
    .sort((a, b) => b.sales - a.sales)
  remembered.set(adapter, { madeFrom, selling })
  return selling
}

const productsOfItems = prepared((db, p: { items: string }) =>
  db.selectFrom('stock_items').select(['id', 'product_id']).where('id', 'in', textsIn(db, p.items)),
)

/** In lower case as a database has it: only the letters A to Z change. */
const lowered = (name: string) => name.replace(/[A-Z]+/g, letters => letters.toLowerCase())

const byName = (a: ProductRecord, b: ProductRecord): number =>
  byCodeUnits(lowered(a.name), lowered(b.name)) ||
  byCodeUnits(a.name, b.name) ||
  byCodeUnits(a.strength ?? '', b.strength ?? '') ||
  byCodeUnits(a.productId, b.productId)

/** At most `limit` products, the best first, without the `placed` ones, which are pinned or hidden. */
export const bestSellers = async (
  db: Db,
  scope: Scope,
  week: TileWeek,
  limit: number,
  placed: { has(productId: string): boolean },
): Promise<string[]> => {
  const window = { pharmacy: scope.pharmacyId, from: week.countedFromAt, before: week.startsAt }
  const selling = await sellingWithin(db, window)
  for (let upTo = limit; ; upTo *= 2) {
    // Takes in all that sold as often as the last one, since their names decide which of them come first.
    const least = selling[upTo - 1]?.sales ?? 0
    const end = selling.findIndex(({ sales }) => sales < least)
    const some = end === -1 ? selling : selling.slice(0, end)
    const sales = new Map(some.map(one => [one.stockItemId, one.sales]))
    const items = (await productsOfItems(db, { items: JSON.stringify([...sales.keys()]) })).filter(
      item => !placed.has(item.product_id),
    )
    const products = await readProducts(
      db,
      scope,
      items.map(item => item.product_id),
    )
    const found = items.flatMap(item => {
      const product = products.get(item.product_id)
      return product ? [{ product, sales: sales.get(item.id) ?? 0 }] : []
    })
    if (found.length < limit && some.length < selling.length) continue
    return found
      .sort((a, b) => b.sales - a.sales || byName(a.product, b.product))
      .slice(0, limit)
      .map(({ product }) => product.productId)
  }
}
