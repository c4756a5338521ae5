/**
 * How a pharmacy uses what it stocks, for a host that keeps track of it: which days have changed since it last looked, what was
 * sold on a day hour by hour and in which packs, what is there now, and at which prices.
 */
import { sql } from 'kysely'
import { analyticsDaysIn } from '../analytics/analytics-day.ts'
import { packLevelNamed } from '../catalogue/pack-levels/pack-levels.ts'
import { type LevelPrice, readProducts } from '../catalogue/products.ts'
import { textsOf } from '../database/dialect.ts'
import { asOfOneMoment } from '../database/one-moment.ts'
import { preparedForTexts } from '../database/prepared-for-texts.ts'
import type { Db } from '../database/tables.ts'
import { byCodeUnits } from '../log/position.ts'
import { readTops } from '../log/reads.ts'
import { isCalendarDate } from '../vocabulary/calendar.ts'
import { isRecord, isWholeNumber } from '../vocabulary/checks.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { QUARTER_HOUR, timeKeyIn } from './lines.ts'
import { wholeSpan } from './period.ts'

/** How many entries are read at a time. */
const READ_ENTRIES = 200

/**
 * The host keeps `heads` and hands them back as `held` the next time. Only PCs whose entries were
 * read further are in it, so it has to be merged into what the host already holds, not put in its
 * place.
 */
export interface TouchedDays {
  days: string[]
  /** How far each PC's entries were read. */
  heads: { deviceId: string; sequence: number }[]
  /** Whether there are more entries to read. */
  more: boolean
}

/**
 * One cell stands for a day, a stock item and a size of pack. An item sold both singly and in
 * packs of 10 has two.
 */
export interface SoldCell {
  day: string
  stockItemId: string
  productId: string | null
  /** 0 where the base units are no whole number of packs. */
  baseUnitsPerPack: number
  /** Net base units out in each hour of the day. */
  hours: number[]
  /** Base units of the lines that tell how they were entered, and of those that were scanned. */
  recorded: number
  /**
   * A part of `recorded`, so the share scanned is `scanned` over `recorded`, not over `units`.
   */
  scanned: number
  /**
   * The sum of `hours`. It goes below zero when more came back that day than was sold.
   */
  units: number
}

export interface CatalogueUseDeps {
  db: Db
  scope: Scope
  timeZone: string
}

/**
 * Each read runs as of one moment, so its queries agree with each other. Two separate calls may
 * see different states.
 */
export const openCatalogueUseReads = ({ db, scope, timeZone }: CatalogueUseDeps) => ({
  /** `held` tells up to which sequence the host knows each PC's entries. At most `limit` further ones are read. */
  touchedDays: (held: Readonly<Record<string, number>>, limit: number): Promise<TouchedDays> =>
    asOfOneMoment(db, db => readTouchedDays(db, timeZone, held, limit)),

  // Repeated days are read once, since otherwise their cells would appear twice. What is no
  // calendar date is skipped without an error.
  soldOn: (days: readonly string[]): Promise<SoldCell[]> =>
    asOfOneMoment(db, async db => {
      const cells: SoldCell[] = []
      for (const day of new Set(days))
        if (isCalendarDate(day)) cells.push(...(await readSoldOn(db, scope, timeZone, day)))
      return cells
    }),

  stock: (today: string) =>
    asOfOneMoment(db, async db => {
      const items = db.selectFrom('stock_items as item').where('item.pharmacy_id', '=', scope.pharmacyId)
      // The left join keeps items that have no quantity on record and gives them 0, so the host
      // hears of every stock item of the pharmacy.
      const stocked = await items
        .leftJoin('stock_item_quantities as held', 'held.stock_item_id', 'item.id')
        .select(['item.id as stockItemId', 'item.product_id as productId'])
        .select(({ fn, val }) => fn.coalesce('held.quantity', val(0)).as('onHand'))
        .orderBy('item.id')
        .execute()
      // Batches of one item with the same expiry become one row: 40 and 60 give 100. Those that
      // expire on `today` still count, and those without an expiry fall out at the comparison.
      const expiring = await items
        .innerJoin('batch_quantities as held', 'held.stock_item_id', 'item.id')
        .innerJoin('batches as batch', join =>
          join.onRef('batch.id', '=', 'held.batch_id').onRef('batch.stock_item_id', '=', 'held.stock_item_id'),
        )
        // Written as in the index's own condition: it is used only then.
        .where('held.holds', '=', sql.lit(1))
        .where('held.quantity', '>', 0)
        .where('batch.expiry', '>=', today)
        .select(['item.id as stockItemId', sql<string>`batch.expiry`.as('expiry')])
        .select(({ fn }) => fn.sum<number>('held.quantity').as('units'))
        .groupBy(['item.id', 'batch.expiry'])
        .orderBy('item.id')
        .orderBy('batch.expiry')
        .execute()
      return { items: stocked, expiring }
    }),

  /** The lowest price of each size of pack. */
  prices: () => asOfOneMoment(db, db => readPrices(db, scope)),
})

interface LoggedEntry {
  sequence: number
  type: string
  corrected_time: number
  payload: string
}

/**
 * Reads each PC's entries from where the host left off and collects days in two ways: straight
 * from an entry's own time, or by looking up the sales that it names once the reading is done.
 */
const readTouchedDays = async (
  db: Db,
  timeZone: string,
  held: Readonly<Record<string, number>>,
  limit: number,
): Promise<TouchedDays> => {
  const dayOf = analyticsDaysIn(timeZone)
  const days = new Set<string>()
  const heads: TouchedDays['heads'] = []
  const sold: string[] = []
  const voided: string[] = []
  const note = ({ type, corrected_time: at, payload }: LoggedEntry) => {
    // A return or a sale changes the day on which it happened. A void is left out here, since its
    // own day isn't the one that changes.
    if (type === 'sale' || type === 'saleReturned' || type === 'unseenSaleReturned') days.add(dayOf(at))
    if (type !== 'sale' && type !== 'saleVoided') return
    const told: unknown = JSON.parse(payload)
    // A payload without a text as `saleId` is passed over, so it can't stop the reading of the
    // entries after it.
    if (isRecord(told) && typeof told.saleId === 'string') (type === 'sale' ? sold : voided).push(told.saleId)
  }

  // At least one entry is always allowed: 0, 0.5, a negative number and what is no number all
  // become 1. Otherwise a host that asks until `more` is false could ask forever.
  let left = Math.max(1, Math.trunc(Number(limit)) || 1)
  let more = false
  for (const { deviceId, sequence: last } of await readTops(db)) {
    // `hasOwn` keeps inherited properties from passing as a PC. A PC that the host doesn't know,
    // or a value that is no sequence, is read from the start.
    const looked = isRecord(held) && Object.hasOwn(held, deviceId) ? held[deviceId] : 0
    const before = isWholeNumber(looked, 0) ? looked : 0
    let sequence = before
    // `left` is shared by all PCs. With a limit of 10, a first PC with 7 new entries leaves 3 for
    // the next.
    while (sequence < last && left > 0) {
      const entries = await db
        .selectFrom('entries')
        .select(['sequence', 'type', 'corrected_time', 'payload'])
        .where('device_id', '=', deviceId)
        .where('sequence', '>', sequence)
        .orderBy('sequence')
        .limit(Math.min(READ_ENTRIES, left))
        .execute()
      for (const entry of entries) note(entry)
      left -= entries.length
      // When nothing is found although the top lies further on, this jumps to the top. Without it
      // the loop would never end.
      sequence = entries.at(-1)?.sequence ?? last
    }
    if (sequence > before) heads.push({ deviceId, sequence })
    // Also set for a PC that wasn't reached at all because the limit was used up. It then has no
    // head, and the next call starts it at the same place.
    if (sequence < last) more = true
  }
  // A void changes the day of its sale, and a sale that comes late those on which it was returned.
  for (const { at } of await soldAt(db, {}, voided)) days.add(dayOf(at))
  // `readSoldOn` takes how a returned line was entered from the line of its sale, so a return
  // counts differently once that sale has arrived.
  for (const { at } of await returnedAt(db, {}, sold)) days.add(dayOf(at))
  return { days: [...days].sort(byCodeUnits), heads, more }
}

const soldAt = preparedForTexts((db, _: object, saleIds) =>
  db.selectFrom('fact_sale_lines').select('completed_at as at').where('sale_id', 'in', saleIds).where('line', '=', 0),
)

/**
 * Lines returned together share one time, which `distinct` gives once.
 */
const returnedAt = preparedForTexts((db, _: object, saleIds) =>
  db.selectFrom('fact_return_lines').select('returned_at as at').distinct().where('sale_id', 'in', saleIds),
)

interface SoldLines {
  item: string
  pack: number
  quarter: number
  entered: string | null
  units: number
}

/**
 * Lines entered in another way, or with nothing on record, count in `hours` but not in `recorded`.
 */
const RECORDED: readonly (string | null)[] = ['scan', 'typed', 'tapped']

/**
 * The database adds up lines by item, pack, quarter hour and way of entry. The code then turns
 * quarters into local hours and gathers them in cells.
 */
const readSoldOn = async (db: Db, { pharmacyId }: Scope, timeZone: string, day: string): Promise<SoldCell[]> => {
  const { starts, ends } = wholeSpan({ from: day, to: day }, timeZone)
  // 30 base units in 3 packs give 10. With 25 in 2 there is a remainder, so the size is 0. The
  // check on the quantity comes first to avoid dividing by zero.
  const pack = sql`case when line.quantity > 0 and line.base_units % line.quantity = 0 then line.base_units / line.quantity
    else 0 end`
  // A return is taken off on the day it came back, not on the day of its sale. The left join keeps
  // one whose sale isn't on record, with no way of entry. The end of the day is excluded, so
  // midnight belongs to one day only.
  const { rows: lines } = await sql<SoldLines>`
    select line.stock_item_id as item, ${pack} as pack, line.completed_at / ${sql.lit(QUARTER_HOUR)} as quarter,
        line.entered, sum(line.base_units) as units
      from fact_sale_lines as line
      where line.pharmacy_id = ${pharmacyId} and line.completed_at >= ${starts} and line.completed_at < ${ends}
        and line.voided_at is null
      group by 1, 2, 3, 4
    union all
    select line.stock_item_id, ${pack}, line.returned_at / ${sql.lit(QUARTER_HOUR)}, sale.entered, -sum(line.base_units)
      from fact_return_lines as line
        left join fact_sale_lines as sale on sale.sale_id = line.sale_id and sale.line = line.sale_line
      where line.pharmacy_id = ${pharmacyId} and line.returned_at >= ${starts} and line.returned_at < ${ends}
      group by 1, 2, 3, 4`.execute(db)

  const hourOf = timeKeyIn('hour', timeZone)
  const cells = new Map<string, SoldCell>()
  for (const { item, pack, quarter, entered, units } of lines) {
    const key = `${item}:${pack}`
    const cell = cells.get(key) ?? emptyCell(day, item, pack)
    cells.set(key, cell)
    // Local hours can't be had by plain division, as some time zones are off by 30 or 45 minutes.
    // A quarter still falls within one hour: a sale at 8:50 is in the quarter from 8:45 and goes
    // to hour 8.
    const hour = Number(hourOf(quarter * QUARTER_HOUR))
    cell.hours[hour] = (cell.hours[hour] ?? 0) + units
    if (RECORDED.includes(entered)) cell.recorded += units
    if (entered === 'scan') cell.scanned += units
  }
  const items = await db
    .selectFrom('stock_items')
    .select(['id', 'product_id'])
    .where('id', 'in', textsOf(db, [...new Set(lines.map(({ item }) => item))]))
    .execute()
  const products = new Map(items.map(item => [item.id, item.product_id]))
  // A cell goes only if nothing at all is left in it. With 10 sold at eight and returned at ten,
  // `units` is 0, but the cell stays because its hours are 10 and -10.
  return [...cells.values()]
    .filter(({ hours, recorded, scanned }) => [...hours, recorded, scanned].some(units => units !== 0))
    .map(cell => ({
      ...cell,
      productId: products.get(cell.stockItemId) ?? null,
      units: cell.hours.reduce((all, units) => all + units, 0),
    }))
    .sort((a, b) => byCodeUnits(a.stockItemId, b.stockItemId) || a.baseUnitsPerPack - b.baseUnitsPerPack)
}

/**
 * Every cell needs an array of its own, as the hours are added to in place. `productId` and
 * `units` are filled in at the end.
 */
const emptyCell = (day: string, stockItemId: string, baseUnitsPerPack: number): SoldCell => ({
  day,
  stockItemId,
  productId: null,
  baseUnitsPerPack,
  hours: Array.from({ length: 24 }, () => 0),
  recorded: 0,
  scanned: 0,
  units: 0,
})

/**
 * An item without a usable price gives no row, so the host can't take its absence for a price of
 * 0.
 */
const readPrices = async (db: Db, scope: Scope) => {
  const items = await db
    .selectFrom('stock_items')
    .select(['id', 'product_id', 'prices'])
    .where('pharmacy_id', '=', scope.pharmacyId)
    .orderBy('id')
    .execute()
  const products = await readProducts(
    db,
    scope,
    items.map(item => item.product_id),
  )
  return items.flatMap(({ id: stockItemId, product_id: productId, prices }) => {
    // A product that isn't found has no pack levels, so none of its prices can be tied to a size.
    const levels = products.get(productId)?.packLevels ?? []
    // Levels that hold equally many base units share one row: prices of 500 and 480 for 10 units
    // give 480.
    const lowest = new Map<number, number>()
    for (const { packLevel, price } of JSON.parse(prices) as LevelPrice[]) {
      const size = packLevelNamed(levels, packLevel)?.baseUnits
      // An unknown level has no size and is skipped, as is a price below 1, which would otherwise
      // win as the lowest.
      if (isWholeNumber(size, 1) && isWholeNumber(price, 1))
        lowest.set(size, Math.min(price, lowest.get(size) ?? price))
    }
    return [...lowest].map(([baseUnitsPerPack, price]) => ({ stockItemId, productId, baseUnitsPerPack, price }))
  })
}
