/**
 * How each day closed for a stock item: what it held, what of it was in date, whether it ran out, at which cost.
 *
 * A day goes on from the one before, so a sale today reads one row, however long the history. What comes late works out
 * its own day and those after it.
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

/** Works the days out again from the first on which one of these movements falls, changed, new or gone. */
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

/** The same when nothing but these movements was added, in their order, all after every other of the stock item. */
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

/** These may be heard of after what moved their batches, also on days before their own where a clock was off. */
const MAKE_BATCHES = ['delivery', 'openingCount', 'stockCountApproved']

/** From where on the entry tells the expiry of a batch that the stock item had by then. */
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

/** Judges anew what was in date on the days from there on, by what they are known to have held. */
export const judgeDays = async (trx: Transaction, stockItemId: string, from: string): Promise<void> => {
  const stored = await daysSince(trx, { stockItemId, position: from })
  if (stored.length > 0) await writeDays(trx, stored, await judged(trx, stockItemId, stored))
}

const least = (texts: readonly string[]): string => texts.toSorted(byCodeUnits)[0] ?? ''

/** The days on which the movements fall, given by day and then in their order. The first may be `last`, going on. */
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

/** The days with all that follows from what they held and from the batches' expiries as they stand. */
const judged = async (trx: Transaction, stockItemId: string, days: readonly Day[]): Promise<Day[]> => {
  const held = new Map(days.map(day => [day, heldOn(day).filter(([, units]) => units > 0)]))
  const expiries = await readExpiries(trx, stockItemId, held.values())
  return days.map(day => {
    let unexpired = 0
    let nextExpiry: string | null = null
    for (const [batchId, units] of held.get(day) ?? []) {
      const batch = expiries.get(batchId ?? '')
      // Where a clock was off, a batch may move before it came in. Whoever heard of that first knew of no expiry.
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

/** For SQLite a list to look through takes longer than so many one by one. */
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

/** Leaves alone what is already there. */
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

/** Leaves alone what its indexes hold: most sales change a day that is there. */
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

/** Nothing, for what has just happened: then no days are gone through. */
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
