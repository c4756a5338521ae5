/**
 * How many base units stock items sold over some days. Voided sales count nothing, and what came back into stock within the
 * same days takes its part off.
 */
import { sql } from 'kysely'
import { textsIn } from '../../database/dialect.ts'
import { prepared } from '../../database/prepared.ts'
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import type { Db } from '../../database/tables.ts'
import { inTurns, overTime, type TimeSpan } from '../../database/turns.ts'
import { analyticsDaysIn, analyticsTimeZone } from '../analytics-day.ts'
import { type Days, timeOf } from './days.ts'
import type { DaysOut } from './days-out.ts'

export interface UnitsSold {
  allUnits: number
  /** Without what was sold on a day on which it came back into stock. */
  units: number
}

/** Up to so many stock items are looked up each by its movements. What more of them sold is found by time. */
const FEW = 200
/** How many stock items, or days on which they came back, are read in one question, for which a sale waits. */
const AT_ONCE = 1000

/** Of stock items, given with the days on which they came back. One that sold nothing may be left out. */
export const readUnitsSold = async (
  db: Db,
  pharmacyId: string,
  days: Days,
  items: ReadonlyMap<string, Pick<DaysOut, 'cameBack'>>,
): Promise<Map<string, UnitsSold>> => {
  const ids = [...items.keys()]
  const time = await timeOf(db, days)
  const sold = new Map<string, UnitsSold>()
  const add = (stockItemId: string, allUnits: number, units: number) => {
    const held = sold.get(stockItemId) ?? { allUnits: 0, units: 0 }
    sold.set(stockItemId, { allUnits: held.allUnits + allUnits, units: held.units + units })
  }

  const sums =
    ids.length <= FEW
      ? await soldByFew(db, { ...days, ...time }, ids)
      : await overTime(time, stretch => soldByAll(db, { pharmacyId, ...stretch }))
  for (const { stock_item_id, units } of sums) add(stock_item_id, Number(units), Number(units))

  const itemDays = [...items].flatMap(([id, { cameBack }]) => [...cameBack].map(day => `${day}${id}`))
  const soldThen = (part: readonly string[]) => soldOnDays(db, { itemDays: JSON.stringify(part) })
  for (const { stock_item_id, units } of await inTurns(itemDays, AT_ONCE, soldThen)) {
    add(stock_item_id, 0, -Number(units))
  }

  const dayOf = analyticsDaysIn(await analyticsTimeZone(db))
  for (const back of await inTurns(ids, AT_ONCE, part => broughtBack(db, time, part))) {
    const { stock_item_id: id, base_units: units } = back
    add(id, -units, items.get(id)?.cameBack.has(dayOf(back.completed_at)) ? 0 : -units)
  }
  return sold
}

const soldByAll = prepared((db, p: TimeSpan & { pharmacyId: string }) =>
  db
    .selectFrom('fact_sale_lines')
    .select(['stock_item_id', sql<number>`sum(base_units)`.as('units')])
    .where('pharmacy_id', '=', p.pharmacyId)
    .where('completed_at', '>=', p.from)
    .where('completed_at', '<', p.before)
    .where('voided_at', 'is', null)
    .groupBy('stock_item_id'),
)

/** From the first movement of these days on. The lines are found in the order written. */
const soldByFew = preparedForTexts((db, p: Days & TimeSpan, ids) =>
  db
    .selectFrom('stock_items as item')
    .crossJoin('stock_movements as moved')
    .crossJoin('fact_sale_lines as line')
    .select(['moved.stock_item_id', sql<number>`sum(line.base_units)`.as('units')])
    .where('item.id', 'in', ids)
    .whereRef('moved.stock_item_id', '=', 'item.id')
    .where('moved.position', '>=', ({ selectFrom }) =>
      selectFrom('fact_stock_item_days as day')
        .select(({ fn }) => fn.min('day.first_position').as('position'))
        .whereRef('day.stock_item_id', '=', 'item.id')
        .where('day.day', '>=', p.first)
        .where('day.day', '<=', p.last),
    )
    .whereRef('line.sale_id', '=', 'moved.sale_id')
    .whereRef('line.line', '=', 'moved.part')
    .where('line.completed_at', '>=', p.from)
    .where('line.completed_at', '<', p.before)
    .where('line.voided_at', 'is', null)
    .groupBy('moved.stock_item_id'),
)

/** Of the days on which stock items came back, each written as the day and right after it the stock item's id. */
const soldOnDays = prepared((db, p: { itemDays: string }) =>
  db
    .selectFrom(sql<{ value: string }>`${textsIn(db, p.itemDays)}`.as('back'))
    .crossJoin('fact_stock_item_days as day')
    .crossJoin('stock_movements as moved')
    .crossJoin('fact_stock_movements as fact')
    .crossJoin('fact_sale_lines as line')
    .select(['day.stock_item_id', sql<number>`sum(line.base_units)`.as('units')])
    .where('day.stock_item_id', '=', sql<string>`substr(back.value, 11)`)
    .where('day.day', '=', sql<string>`substr(back.value, 1, 10)`)
    .whereRef('moved.stock_item_id', '=', 'day.stock_item_id')
    .whereRef('moved.position', '>=', 'day.first_position')
    .whereRef('moved.position', '<=', 'day.last_position')
    .whereRef('fact.position', '=', 'moved.position')
    .whereRef('fact.part', '=', 'moved.part')
    .whereRef('fact.entry_id', '=', 'moved.entry_id')
    .whereRef('fact.day', '=', 'day.day')
    .whereRef('line.sale_id', '=', 'moved.sale_id')
    .whereRef('line.line', '=', 'moved.part')
    .where('line.voided_at', 'is', null)
    .groupBy('day.stock_item_id'),
)

/** What came back into stock of what was sold within the same days. */
const broughtBack = preparedForTexts((db, p: TimeSpan, ids) =>
  db
    .selectFrom('fact_return_lines as back')
    .innerJoin('fact_sale_lines as sold', join =>
      join.onRef('sold.sale_id', '=', 'back.sale_id').onRef('sold.line', '=', 'back.sale_line'),
    )
    .select(['back.stock_item_id', 'back.base_units', 'sold.completed_at'])
    .where('back.stock_item_id', 'in', ids)
    .where('back.restock', '=', 1)
    .where('back.returned_at', '>=', p.from)
    .where('back.returned_at', '<', p.before)
    .where('sold.voided_at', 'is', null)
    .where('sold.completed_at', '>=', p.from)
    .where('sold.completed_at', '<', p.before),
)
