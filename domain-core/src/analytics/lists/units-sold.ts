/**
 * How many base units stock items sold over some days. Voided sales don't count. Goods that were sold and came back into stock
 * within these days are taken off.
 */
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import type { Db } from '../../database/tables.ts'
import { inTurns, type TimeSpan } from '../../database/turns.ts'
import { analyticsDaysIn, analyticsTimeZone } from '../analytics-day.ts'
import { type Days, timeOf } from './days.ts'
import type { DaysOut } from './days-out.ts'
import { itemNumber, readSoldByDay } from './sold-by-day.ts'

export interface UnitsSold {
  allUnits: number
  /** Without what was sold on a day on which it came back into stock. */
  units: number
}

/** Up to this many stock items are looked up by their movements. For more, all sales are read day by day. */
const FEW = 200
/**
 * How many stock items are read in one query, for which a sale waits. Looking up their movements takes many times as long, so
 * fewer are read at once there.
 */
const ITEMS = 100
const LOOKED_UP = 10

/** Answers what each stock item sold, in the order given. */
export const readUnitsSold = async (
  db: Db,
  pharmacyId: string,
  days: Days,
  items: readonly (Pick<DaysOut, 'cameBack'> & { stockItemId: string })[],
): Promise<UnitsSold[]> => {
  const ids = items.map(({ stockItemId }) => stockItemId)
  const zone = await analyticsTimeZone(db)
  const time = timeOf(days, zone)
  const dayOf = analyticsDaysIn(zone)
  const sold = items.map(({ cameBack }) => ({ allUnits: 0, units: 0, cameBack }))
  const byNumber: ((typeof sold)[number] | undefined)[] = []
  for (const [at, id] of ids.entries()) byNumber[itemNumber(id)] = sold[at]!
  const add = (item: number, day: string, units: number) => {
    const to = byNumber[item]
    if (!to) return
    to.allUnits += units
    if (!to.cameBack.has(day)) to.units += units
  }

  if (ids.length <= FEW) {
    for (const line of await inTurns(ids, LOOKED_UP, part => soldByFew(db, { ...days, ...time }, part))) {
      add(itemNumber(line.stock_item_id), dayOf(line.completed_at), line.base_units)
    }
  } else {
    for (const { day, sold: onDay } of await readSoldByDay(db, pharmacyId, days)) {
      for (const { item, units } of onDay) add(item, day, units)
    }
  }
  for (const back of await inTurns(ids, ITEMS, part => broughtBack(db, time, part))) {
    add(itemNumber(back.stock_item_id), dayOf(back.completed_at), -back.base_units)
  }
  return sold
}

/** Starts at each stock item's first movement in these days. Cross joins, since SQLite runs them in the order written. */
const soldByFew = preparedForTexts((db, p: Days & TimeSpan, ids) =>
  db
    .selectFrom('stock_items as item')
    .crossJoin('stock_movements as moved')
    .crossJoin('fact_sale_lines as line')
    .select(['line.stock_item_id', 'line.completed_at', 'line.base_units'])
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
    .where('line.voided_at', 'is', null),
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
