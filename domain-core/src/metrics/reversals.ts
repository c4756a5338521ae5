/** Sales that were taken back, whole by a void or in part by a return. */
import { sql } from 'kysely'
import { dispensedFlag, dispensedNote, goodsKeysOf, type LineKind, linesFrom, rowsOf, timeKeyIn } from './lines.ts'
import {
  distinct,
  isGoods,
  leavesOutDispensed,
  type Metric,
  type MetricRead,
  type MetricReading,
  sum,
} from './reading.ts'
import { type SalesFigure, salesUnit, soldIn } from './sales.ts'
import { shareOf } from './share.ts'

export interface VoidsFigure {
  in: SalesFigure['in']
  count: number
  amount: number
  share: number | null
}

export interface ReturnsFigure extends VoidsFigure {
  staffMembers: number
}

/** What one void or return took back of one stock item. There are few, so they are added up here and not by the database. */
interface TakenBack {
  /**
   * The id of the sale for a void, of the return for a return. It repeats where several stock
   * items, or dispensed and other lines, were taken back together.
   */
  id: string
  stockItemId: string
  at: number
  /**
   * Null for voids, as their query selects no person.
   */
  staffMember: string | null
  count: number
  amount: number
  /**
   * Zero where the lines were not dispensed. It is part of the grouping, so one stock item can
   * give two entries for the same return, one of each sort.
   */
  dispensed: number
}

/**
 * Both kinds go through one query, and the table of columns hides where they differ. Voids select
 * a null cast to text in place of a staff member, so that both give the same columns.
 */
const readTakenBack = async (read: MetricRead, kind: Exclude<LineKind, 'sold'>): Promise<TakenBack[]> => {
  const columns = {
    voided: { id: 'sale_id', at: 'voided_at', staff: sql`cast(null as text)` },
    returned: { id: 'return_id', at: 'returned_at', staff: sql.ref('staff_member_id') },
  }[kind]
  const from = await linesFrom(read, kind)
  const { rows } = await sql<TakenBack>`
    select ${sql.ref(columns.id)} as id, stock_item_id as "stockItemId", ${sql.ref(columns.at)} as at,
      ${columns.staff} as "staffMember", ${dispensedFlag} as dispensed,
      count(*) as "count", sum(${sql.ref(salesUnit(read).column)}) as amount
      ${from} group by 1, 2, 3, 4, 5`.execute(read.db)
  return rows
}

/**
 * The total is worked out from everything taken back, while the rows may leave out dispensed
 * lines. So the rows can add up to less than the total, and leftOut then carries the note about
 * it.
 */
const readReversals = async (
  read: MetricRead,
  kind: Exclude<LineKind, 'sold'>,
): Promise<MetricReading<ReturnsFigure>> => {
  const taken = await readTakenBack(read, kind)
  const sold = await soldIn(read)
  // Ids are counted distinct because a return of three stock items has at least three entries but
  // is one return. The share is in parts per ten thousand: 2,500 taken back beside 50,000 sold
  // gives 500, which is 5 %. Where nothing was sold it is null.
  const figureOf = (those: readonly TakenBack[], sold: number): ReturnsFigure => {
    const amount = sum(those.map(one => one.amount))
    return {
      in: salesUnit(read).in,
      count: distinct(those.map(({ id }) => id)),
      amount,
      share: shareOf(amount, sold),
      staffMembers: distinct(those.map(({ staffMember }) => staffMember)),
    }
  }
  const hides = leavesOutDispensed(read)
  const shown = hides ? taken.filter(({ dispensed }) => dispensed === 0) : taken
  // The keys are looked up once for all entries, before the loop, so that the loop itself needs no
  // further reads.
  const keysOf = await takenBackKeys(read, shown)
  const byKey = new Map<string, TakenBack[]>()
  // An entry is put under each of its keys, so a product in two groups counts in both rows. An
  // entry without a key is in no row, but still in the total.
  for (const one of shown) for (const key of keysOf(one)) byKey.set(key, [...(byKey.get(key) ?? []), one])
  return {
    total: figureOf(taken, sold.total.amount),
    rows: rowsOf(read, byKey.keys(), key => figureOf(byKey.get(key) ?? [], sold.rows.get(key)?.amount ?? 0)),
    leftOut: hides ? dispensedNote(taken) : [],
  }
}

const takenBackKeys = async (
  read: MetricRead,
  taken: readonly TakenBack[],
): Promise<(one: TakenBack) => readonly string[]> => {
  if (isGoods(read.by)) {
    // The set takes out repeated ids, since one stock item may have been taken back many times.
    const keys = await goodsKeysOf(read, [...new Set(taken.map(({ stockItemId }) => stockItemId))])
    return ({ stockItemId }) => keys(stockItemId)
  }
  const timeKey = timeKeyIn(read.by, read.timeZone)
  // A null staff member becomes an empty list after flat(), so the entry gets no row; a known one
  // becomes a list with that one key. Any other breakdown is by time and gives one key.
  return ({ at, staffMember }) => (read.by === 'staffMember' ? [staffMember ?? []].flat() : [timeKey(at)])
}

const readVoids = async (read: MetricRead): Promise<MetricReading<VoidsFigure>> => {
  const { total, rows, leftOut } = await readReversals(read, 'voided')
  // Drops staffMembers, which would tell nothing here: the entries for voids carry no person. The
  // removal is done for the total and for each row alike.
  const figureOf = ({ staffMembers: _, ...figure }: ReturnsFigure): VoidsFigure => figure
  return {
    total: figureOf(total),
    rows: rows?.map(({ key, figure }) => ({ key, figure: figureOf(figure) })) ?? null,
    leftOut,
  }
}

export const voids: Metric<VoidsFigure> = {
  summary: 'How many sales were voided in these days, and what they had been charged.',
  definition:
    'Counted on the day of the void, whenever the sale was made. The share is of what was sold in these days and not voided. A product in two product groups counts in both of their rows. Without the permission to export data it is counted in base units. Without names, rows by product leave out the sales of dispensed medicine, and the total keeps them.',
  breakdowns: ['day', 'productGroup', 'product', 'stockItem'],
  filters: [],
  permission: 'exportData',
  quantityForm: true,
  privacy: { kind: 'totalsOnly' },
  leavesOut: 'dispensed',
  read: readVoids,
}

export const returns: Metric<ReturnsFigure> = {
  summary: 'How many returns were taken in these days, and what they gave back.',
  definition:
    'Counted on the day of the return, whenever the sale was made, also where the sale is not on record. The share is of what was sold in these days. By staff member it counts with whoever took the return. Without the permission to export data it is counted in base units. Without names, rows by product leave out the sales of dispensed medicine, and the total keeps them.',
  breakdowns: ['day', 'staffMember', 'productGroup', 'product', 'stockItem'],
  filters: [],
  permission: 'exportData',
  quantityForm: true,
  privacy: { kind: 'nameBearing', names: 'staffMember' },
  leavesOut: 'dispensed',
  // The figure is passed on whole, since returns do record who took them.
  read: read => readReversals(read, 'returned'),
}
