/**
 * How each day closed for a stock item: what it held, how much of that was in date, whether it ran out, and at which cost.
 *
 * Each day is worked out from the one before it, so a sale today reads one row, however long the history. For a movement that
 * comes late, its own day and those after it are worked out again.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import { preparedForTexts } from '../database/prepared-for-texts.ts'
import type { Row } from '../database/table.ts'
import type { Transaction } from '../database/tables.ts'
import type { Entry } from '../log/entry.ts'
import { byCodeUnits, END } from '../log/position.ts'
import { isExpired } from '../vocabulary/calendar.ts'
import { stockValueOf } from './cost-rate.ts'
import { compareMovements } from './movement-order.ts'
import { factStockItemDays, type factStockMovements, factsOfMoved, heldAtClose } from './stock-facts.ts'

type Day = Row<typeof factStockItemDays>
type Moved = Row<typeof factStockMovements>

/** Works the days out again, from the first one that has a new, changed or deleted movement. */
export const refreshDays = async (
  trx: Transaction,
  stockItemId: string,
  changed: readonly Pick<Moved, 'day' | 'position'>[],
): Promise<void> => {
  const day = least(changed.map(moved => moved.day))
  const before = await lastDayBefore.first(trx, { stockItemId, day })
  const stored = await daysFrom(trx, { stockItemId, day })
  const from = least([...changed.map(({ position }) => position), ...stored.map(known => known.first_position)])
  const movements = await movementsFrom(trx, { stockItemId, day, from })
  movements.sort((a, b) => byCodeUnits(a.day, b.day) || compareMovements(a, b))
  await writeDays(trx, stored, await judged(trx, stockItemId, daysAfter(before, movements)))
}

/** The same when all these movements are new, are given in their order, and come after all others of the stock item. */
export const extendDays = async (trx: Transaction, stockItemId: string, added: readonly Moved[]): Promise<void> => {
  const last = await lastDayBefore.first(trx, { stockItemId, day: '~' })
  let latest = last?.day ?? ''
  for (const { day } of added) {
    // A clock was put back.
    if (day < latest) return refreshDays(trx, stockItemId, added)
    latest = day
  }
  const goesOn = last !== undefined && last.day === added[0]?.day
  await writeDays(trx, goesOn ? [last] : [], await judged(trx, stockItemId, daysAfter(last, added)))
}

/**
 * The entry types that make batches. Such an entry may come to this PC after others that moved its batches, and where a clock
 * was off these may even be of earlier days.
 */
const MAKE_BATCHES = ['delivery', 'openingCount', 'stockCountApproved']

/** When the entry tells the expiry of a batch: the position from which the days must be judged anew. Else null. */
export const daysJudgedFrom = async (
  trx: Transaction,
  { type, payload }: Entry,
  stockItemId: string,
  position: string,
): Promise<string | null> => {
  if (type === 'batchCorrected' || type === 'batchExpiryAdded') {
    const { batchId } = payload as { batchId: string }
    return (await originOf.first(trx, { batchId }))?.position ?? null
  }
  return MAKE_BATCHES.includes(type) && (await movedSince.first(trx, { stockItemId, position })) ? position : null
}

/** Works out again what was in date on the days from the position on. What they held stays as it is. */
export const judgeDays = async (trx: Transaction, stockItemId: string, from: string): Promise<void> => {
  const stored = await daysSince(trx, { stockItemId, position: from })
  if (stored.length > 0) await writeDays(trx, stored, await judged(trx, stockItemId, stored))
}

const least = (texts: readonly string[]): string => texts.toSorted(byCodeUnits)[0] ?? ''

/** The days of the movements, which are given by day and then in their order. The first day may be `last`, continued. */
const daysAfter = (last: Day | undefined, movements: readonly Moved[]): Day[] => {
  const days: Day[] = []
  for (const [day, ofDay] of Map.groupBy(movements, moved => moved.day))
    days.push(dayWith(days.at(-1) ?? last, day, ofDay))
  return days
}

const dayWith = (before: Day | undefined, name: string, movements: readonly Moved[]): Day => {
  const held = new Map(heldOn(before))
  const day = before?.day === name ? { ...before } : { ...(before ?? NOTHING_YET), day: name, pharmacy_id: '' }
  if (before?.day !== name) {
    day.lowest = day.on_hand
    day.first_position = END
  }
  for (const { stock_item_id, pharmacy_id, batch_id, base_units, position, rate_after } of movements) {
    day.stock_item_id = stock_item_id
    if (pharmacy_id > day.pharmacy_id) day.pharmacy_id = pharmacy_id
    day.on_hand += base_units
    day.lowest = Math.min(day.lowest, day.on_hand)
    held.set(batch_id, (held.get(batch_id) ?? 0) + base_units)
    if (position < day.first_position) day.first_position = position
    if (position < day.last_position) continue
    day.last_position = position
    day.rate = rate_after
  }
  const left = [...held].filter(([, units]) => units !== 0)
  day.batches = JSON.stringify(left.sort(([a], [b]) => byCodeUnits(a ?? '', b ?? '')))
  return day
}

const NOTHING_YET: Day = {
  pharmacy_id: '',
  stock_item_id: '',
  day: '',
  on_hand: 0,
  unexpired: 0,
  next_expiry: null,
  lowest: 0,
  out_of_stock: 0,
  rate: null,
  stock_value: null,
  first_position: END,
  last_position: '',
  batches: '[]',
}

const heldOn = (day: Day | undefined) => heldAtClose(day?.batches ?? '[]')

/** Adds to the days what follows from what they held, and from the batches' expiries as they are now. */
const judged = async (trx: Transaction, stockItemId: string, days: readonly Day[]): Promise<Day[]> => {
  const held = new Map(days.map(day => [day, heldOn(day).filter(([, units]) => units > 0)]))
  const expiries = await readExpiries(trx, stockItemId, held.values())
  return days.map(day => {
    let unexpired = 0
    let nextExpiry: string | null = null
    for (const [batchId, units] of held.get(day) ?? []) {
      const batch = expiries.get(batchId ?? '')
      // Where a clock was off, a batch may have moved before it came in. Then its expiry isn't used, as it can't be on a PC
      // that hasn't heard of the batch yet.
      const expiry = batch && batch.position <= day.last_position ? batch.expiry : null
      if (isExpired(expiry, day.day)) continue
      unexpired += units
      if (expiry !== null && (nextExpiry === null || expiry < nextExpiry)) nextExpiry = expiry
    }
    return {
      ...day,
      unexpired,
      next_expiry: nextExpiry,
      out_of_stock: day.lowest <= 0 ? 1 : 0,
      stock_value: stockValueOf(day.on_hand, day.rate),
    }
  })
}

/** Up to this many batches are read one by one, which SQLite does faster than to read a list of them. */
const FEW_BATCHES = 20

const readExpiries = async (trx: Transaction, stockItemId: string, held: Iterable<ReturnType<typeof heldOn>>) => {
  const batchIds = new Set<string>()
  for (const ofDay of held) for (const [batchId] of ofDay) if (batchId !== null) batchIds.add(batchId)
  const parts = batchIds.size > FEW_BATCHES ? [[...batchIds]] : [...batchIds].map(batchId => [batchId])
  const expiries = new Map<string, { expiry: string | null; position: string }>()
  for (const part of parts)
    for (const batch of await expiriesOf(trx, { stockItemId }, part)) expiries.set(batch.id, batch)
  return expiries
}

/** Writes the days that are new or have changed, and deletes stored ones that are gone. */
const writeDays = async (trx: Transaction, stored: readonly Day[], days: readonly Day[]): Promise<void> => {
  const gone = new Map(stored.map(day => [day.day, day]))
  for (const day of days) {
    const held = gone.get(day.day)
    gone.delete(day.day)
    if (!held) await insertDay(trx, day)
    else if (!sameDay(held, day)) await updateDay(trx, day)
  }
  for (const { stock_item_id: stockItemId, day } of gone.values()) await deleteDay(trx, { stockItemId, day })
}

const COLUMNS = Object.keys(factStockItemDays.columns) as (keyof Day)[]

const sameDay = (a: Day, b: Day): boolean => COLUMNS.every(column => a[column] === b[column])

const insertDay = prepared((db, day: Day) => db.insertInto('fact_stock_item_days').values(day))

/** Sets no column of the key, so that its index isn't written: most sales change a day that is there already. */
const updateDay = prepared((db, { pharmacy_id, stock_item_id, day, ...changed }: Day) =>
  db.updateTable('fact_stock_item_days').set(changed).where('stock_item_id', '=', stock_item_id).where('day', '=', day),
)

const deleteDay = prepared((db, p: { stockItemId: string; day: string }) =>
  db.deleteFrom('fact_stock_item_days').where('stock_item_id', '=', p.stockItemId).where('day', '=', p.day),
)

const lastDayBefore = prepared((db, p: { stockItemId: string; day: string }) =>
  db
    .selectFrom('fact_stock_item_days')
    .selectAll()
    .where('stock_item_id', '=', p.stockItemId)
    .where('day', '<', p.day)
    .orderBy('day', 'desc')
    .limit(sql.lit(1)),
)

const daysFrom = prepared((db, p: { stockItemId: string; day: string }) =>
  db
    .selectFrom('fact_stock_item_days')
    .selectAll()
    .where('stock_item_id', '=', p.stockItemId)
    .where('day', '>=', p.day)
    .orderBy('day'),
)

const originOf = prepared((db, p: { batchId: string }) =>
  db.selectFrom('batch_origins').select('position').where('batch_id', '=', p.batchId),
)

/** Finds nothing for an entry that was just made: then no days are read. */
const movedSince = prepared((db, p: { stockItemId: string; position: string }) =>
  factsOfMoved(db)
    .select('moved.position')
    .where('moved.stock_item_id', '=', p.stockItemId)
    .where('moved.position', '>=', p.position)
    .limit(sql.lit(1)),
)

const daysSince = prepared((db, p: { stockItemId: string; position: string }) =>
  db
    .selectFrom('fact_stock_item_days')
    .selectAll()
    .where('stock_item_id', '=', p.stockItemId)
    .where('last_position', '>=', p.position),
)

const movementsFrom = prepared((db, p: { stockItemId: string; day: string; from: string }) =>
  factsOfMoved(db)
    .selectAll('fact')
    .where('moved.stock_item_id', '=', p.stockItemId)
    .where('moved.position', '>=', p.from)
    .where('fact.day', '>=', p.day),
)

const expiriesOf = preparedForTexts((db, p: { stockItemId: string }, batchIds) =>
  db
    .selectFrom('batches as batch')
    .innerJoin('batch_origins as origin', 'origin.batch_id', 'batch.id')
    .select(['batch.id', 'batch.expiry', 'origin.position'])
    .where('batch.id', 'in', batchIds)
    .where('batch.stock_item_id', '=', p.stockItemId),
)
