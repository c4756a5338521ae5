/**
 * Counts the days on which a stock item was out of stock: those that began without any, also if more came in later that day.
 * The day on which it first came in is one of them.
 */
import { sql } from 'kysely'
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import { addCalendarDays, daysBetween } from '../../vocabulary/calendar.ts'
import type { Days } from './days.ts'

/**
 * A day that ended without stock, and the next day on which something moved; null when nothing did by the last day asked for.
 */
export interface LowDay {
  day: string
  next: string | null
}

export interface DaysOut {
  daysOut: number
  /** Days before the stock item first moved count neither as in stock nor as out. */
  inStockDays: number
  /** The days out on which something moved, as when stock came back. */
  cameBack: ReadonlySet<string>
}

/**
 * Answers a function that counts the days out of one stock item after another. `firstMoved` is the day on which the item first
 * moved; null when it has not by the last of these days.
 */
export const daysOutOver = ({ first, last }: Days) => {
  const length = daysBetween(first, last) + 1
  const numbers = new Map(Array.from({ length }, (_, at) => [addCalendarDays(first, at), at]))
  /** The number of a day, from 0; -1 for the day before the first. */
  const numberOf = (day: string) => numbers.get(day) ?? -1

  return (firstMoved: string | null, lowDays: readonly LowDay[]): DaysOut => {
    if (firstMoved === null) return NEVER_MOVED
    const isNew = firstMoved >= first
    const cameBack = new Set<string>(isNew ? [firstMoved] : [])
    let quiet = 0
    for (const { day, next } of lowDays) {
      // Stock came back before the first of these days.
      if (next !== null && next < first) continue
      quiet += (next === null ? length : numberOf(next)) - numberOf(day) - 1
      if (next !== null) cameBack.add(next)
    }
    const daysOut = quiet + cameBack.size
    return { daysOut, inStockDays: length - (isNew ? numberOf(firstMoved) : 0) - daysOut, cameBack }
  }
}

const NEVER_MOVED: DaysOut = { daysOut: 0, inStockDays: 0, cameBack: new Set() }

/** The days that ended without stock within the days asked for, and for each stock item the last one before them. */
export const readLowDays = preparedForTexts((db, { first, last }: Days, stockItemIds) => {
  const lows = db
    .selectFrom('fact_stock_item_days')
    // Written as in the index's own condition: it is used only then.
    .where('on_hand', '<=', sql.lit(0))
    .where('stock_item_id', 'in', stockItemIds)
  const within = lows.select(['stock_item_id', 'day']).where('day', '>=', first).where('day', '<=', last)
  const lastBefore = lows
    .select(['stock_item_id', ({ fn }) => fn.max('day').as('day')])
    .where('day', '<', first)
    .groupBy('stock_item_id')
  return db
    .selectFrom(within.unionAll(lastBefore).as('low'))
    .select(['low.stock_item_id', 'low.day'])
    .select(({ selectFrom }) =>
      selectFrom('fact_stock_item_days as later')
        .select(({ fn }) => fn.min('later.day').as('day'))
        .whereRef('later.stock_item_id', '=', 'low.stock_item_id')
        .whereRef('later.day', '>', 'low.day')
        .where('later.day', '<=', last)
        .as('next'),
    )
})
