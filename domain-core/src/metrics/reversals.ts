/** What was given away or taken back: discounts, voids and returns, and when voids and returns were made. */
import { sql } from 'kysely'
import { isRecord } from '../vocabulary/checks.ts'
import {
  dispensedFlag,
  dispensedNote,
  goodsKeysOf,
  type LineKind,
  linesFrom,
  QUARTER_HOUR,
  rowsOf,
  timeKeyIn,
} from './lines.ts'
import { isGoods, leavesOutDispensed, type Metric, type MetricRead, type MetricReading, sum } from './reading.ts'
import { type SalesFigure, salesUnit, soldIn } from './sales.ts'
import { shareOf } from './share.ts'

export interface DiscountsFigure {
  amount: number
  /** Sales with a line below its list price. */
  count: number
  share: number | null
  staffMembers: number
  /** What all sales of the row were charged. */
  sold: number
  shareOfDiscounts: number | null
  shareOfSales: number | null
}

export interface VoidsFigure {
  in: SalesFigure['in']
  count: number
  amount: number
  share: number | null
}

export interface ReturnsFigure extends VoidsFigure {
  staffMembers: number
}

const distinct = (values: readonly (string | null)[]): number => new Set(values.filter(value => value !== null)).size

const readDiscounts = async (read: MetricRead): Promise<MetricReading<DiscountsFigure>> => {
  // What was sold above its list price takes nothing off.
  const from = await linesFrom(read, 'sold', { where: sql`line.discount > 0` })
  // A sale has one time and one seller, and so counts once.
  const { rows: given } = await sql<{ quarter: number; seller: string | null; amount: number; sales: number }>`
    select completed_at / ${sql.lit(QUARTER_HOUR)} as quarter, staff_member_id as seller,
      sum(discount) as amount, count(distinct sale_id) as sales ${from} group by 1, 2`.execute(read.db)
  const sold = await soldIn(read)
  const allGiven = sum(given.map(({ amount }) => amount))

  const figureOf = (those: typeof given, sold: number, allSold: number): DiscountsFigure => {
    const amount = sum(those.map(one => one.amount))
    return {
      amount,
      count: sum(those.map(({ sales }) => sales)),
      share: shareOf(amount, sold),
      staffMembers: distinct(those.map(({ seller }) => seller)),
      sold,
      shareOfDiscounts: shareOf(amount, allGiven),
      shareOfSales: shareOf(sold, allSold),
    }
  }
  const timeKey = timeKeyIn(read.by, read.timeZone)
  const byKey = Map.groupBy(given, ({ quarter, seller }) =>
    read.by === 'staffMember' ? seller : timeKey(quarter * QUARTER_HOUR),
  )
  byKey.delete(null)
  const all = sold.total.amount
  return {
    total: figureOf(given, all, all),
    rows: rowsOf(read, byKey.keys() as Iterable<string>, key =>
      figureOf(byKey.get(key) ?? [], sold.rows.get(key)?.amount ?? 0, all),
    ),
    leftOut: [],
  }
}

/** What one void or return took back of one stock item. There are few, so that they are counted here. */
interface TakenBack {
  id: string
  stockItemId: string
  at: number
  staffMember: string | null
  count: number
  amount: number
  dispensed: number
}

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

const readReversals = async (
  read: MetricRead,
  kind: Exclude<LineKind, 'sold'>,
): Promise<MetricReading<ReturnsFigure>> => {
  const taken = await readTakenBack(read, kind)
  const sold = await soldIn(read)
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
  const keysOf = await takenBackKeys(read, shown)
  const byKey = new Map<string, TakenBack[]>()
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
    const keys = await goodsKeysOf(read, [...new Set(taken.map(({ stockItemId }) => stockItemId))])
    return ({ stockItemId }) => keys(stockItemId)
  }
  const timeKey = timeKeyIn(read.by, read.timeZone)
  return ({ at, staffMember }) => (read.by === 'staffMember' ? [staffMember ?? []].flat() : [timeKey(at)])
}

const readVoids = async (read: MetricRead): Promise<MetricReading<VoidsFigure>> => {
  const { total, rows, leftOut } = await readReversals(read, 'voided')
  const figureOf = ({ staffMembers: _, ...figure }: ReturnsFigure): VoidsFigure => figure
  return {
    total: figureOf(total),
    rows: rows?.map(({ key, figure }) => ({ key, figure: figureOf(figure) })) ?? null,
    leftOut,
  }
}

/** How long before or after the close of its sale's till something was taken back. */
const CLOSE_GAPS = ['earlier', 'closingHour', 'afterClose', 'muchLater', 'notClosed'] as const
type CloseGap = (typeof CLOSE_GAPS)[number]

const HOUR_MS = 3_600_000
const DAY_MS = 86_400_000

const closeGapOf = (at: number, closedAt: number | null): CloseGap => {
  if (closedAt === null) return 'notClosed'
  const gap = at - closedAt
  if (gap < -HOUR_MS) return 'earlier'
  if (gap <= 0) return 'closingHour'
  return gap <= DAY_MS ? 'afterClose' : 'muchLater'
}

export interface ReversalTimingFigure {
  voids: number
  voidAmount: number
  returns: number
  returnAmount: number
  /** In the hour before its till closed, or after that. */
  nearClose: number
  /** One of three or more that one person asked for within half an hour. */
  clusteredVoids: number
  staffMembers: number
}

interface Reversal {
  kind: 'void' | 'return'
  at: number
  amount: number
  /** Who asked for it, where that is known. */
  staffMember: string | null
  gap: CloseGap
  clustered: boolean
}

const UNKNOWN_REQUESTER = 'unknown'
const CLUSTER_WINDOW = 1_800_000
const CLUSTER_SIZE = 3

interface ReversalRow {
  id: string
  at: number
  amount: number
  closed_at: number | null
}

const reversalsIn = async (read: MetricRead): Promise<Reversal[]> => {
  const tillOfSale = sql`left join sales on sales.id = line.sale_id and sales.pharmacy_id = line.pharmacy_id
    left join till_sessions as till on till.id = sales.till_session_id and till.device_id = sales.device_id`
  const joined = sql`${tillOfSale} left join sale_voids as void on void.sale_id = line.sale_id`
  const voided = await linesFrom(read, 'voided', { joined })
  const { rows: voids } = await sql<ReversalRow & { approval: string | null }>`
    select line.sale_id as id, line.voided_at as at, till.closed_at, void.approval, sum(line.line_total) as amount
      ${voided} group by 1, 2, 3, 4 order by 2, 1`.execute(read.db)
  const returned = await linesFrom(read, 'returned', { joined: tillOfSale })
  const { rows: returns } = await sql<ReversalRow & { staff: string }>`
    select line.return_id as id, line.returned_at as at, till.closed_at, line.staff_member_id as staff,
      sum(line.line_total) as amount ${returned} group by 1, 2, 3, 4 order by 2, 1`.execute(read.db)

  const asked = voids.map(one => ({ ...one, staffMember: requesterOf(one.approval) }))
  const clustered = clusteredAmong(asked)
  return [
    ...asked.map(
      (one): Reversal => ({
        kind: 'void',
        at: one.at,
        amount: one.amount,
        staffMember: one.staffMember,
        gap: closeGapOf(one.at, one.closed_at),
        clustered: clustered.has(one.id),
      }),
    ),
    ...returns.map(
      ({ at, amount, staff, closed_at }): Reversal => ({
        kind: 'return',
        at,
        amount,
        staffMember: staff,
        gap: closeGapOf(at, closed_at),
        clustered: false,
      }),
    ),
  ]
}

/** A broken PC may have recorded anything as an approval: its void was asked for by nobody known. */
const requesterOf = (approval: string | null): string | null => {
  try {
    const told: unknown = JSON.parse(approval ?? 'null')
    return isRecord(told) && typeof told.requestedBy === 'string' ? told.requestedBy : null
  } catch {
    return null
  }
}

/** Given in the order of their times. */
const clusteredAmong = (voids: readonly { id: string; at: number; staffMember: string | null }[]): Set<string> => {
  const clustered = new Set<string>()
  for (const [asker, theirs] of Map.groupBy(voids, ({ staffMember }) => staffMember)) {
    if (asker === null) continue
    let end = 0
    for (const [start, { at }] of theirs.entries()) {
      while (end < theirs.length && theirs[end]!.at - at <= CLUSTER_WINDOW) end++
      if (end - start >= CLUSTER_SIZE) for (const { id } of theirs.slice(start, end)) clustered.add(id)
    }
  }
  return clustered
}

const readReversalTiming = async (read: MetricRead): Promise<MetricReading<ReversalTimingFigure>> => {
  const reversals = await reversalsIn(read)
  const figureOf = (those: readonly Reversal[]): ReversalTimingFigure => {
    const [voids, returns] = (['void', 'return'] as const).map(kind => those.filter(one => one.kind === kind))
    const amountOf = (some: readonly Reversal[] = []) => sum(some.map(({ amount }) => amount))
    return {
      voids: voids?.length ?? 0,
      voidAmount: amountOf(voids),
      returns: returns?.length ?? 0,
      returnAmount: amountOf(returns),
      nearClose: those.filter(({ gap }) => gap !== 'earlier' && gap !== 'notClosed').length,
      clusteredVoids: those.filter(({ clustered }) => clustered).length,
      staffMembers: distinct(those.map(({ staffMember }) => staffMember)),
    }
  }
  const { by } = read
  const timeKey = timeKeyIn(by, read.timeZone)
  const byKey = Map.groupBy(reversals, ({ at, gap, staffMember }) => {
    if (by === 'closeGap') return gap
    return by === 'staffMember' ? (staffMember ?? UNKNOWN_REQUESTER) : timeKey(at)
  })
  const rowOf = (key: string) => ({ key, figure: figureOf(byKey.get(key) ?? []) })
  const people = [...byKey.keys()].filter(key => key !== UNKNOWN_REQUESTER)
  const rows = by === 'closeGap' ? CLOSE_GAPS.map(rowOf) : rowsOf(read, people, key => rowOf(key).figure)
  if (by === 'staffMember' && byKey.has(UNKNOWN_REQUESTER)) rows?.push(rowOf(UNKNOWN_REQUESTER))
  return { total: figureOf(reversals), rows, leftOut: [] }
}

export const discounts: Metric<DiscountsFigure> = {
  summary: 'What was given away by charging less than the list price.',
  definition:
    'For every line sold below its list price after somebody approved it: the list price less what was charged, tax included, on the day of the sale. Voided sales count nothing, and a raised price takes nothing off. Each row is also shown as its part of all discounts and of all sales of these days. It needs the permission to export data.',
  breakdowns: ['day', 'staffMember'],
  filters: [],
  permission: 'exportData',
  quantityForm: false,
  privacy: { kind: 'nameBearing', names: 'staffMember' },
  leavesOut: null,
  read: readDiscounts,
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
  read: read => readReversals(read, 'returned'),
}

export const reversalTiming: Metric<ReversalTimingFigure> = {
  summary: 'When voids and returns were made beside the close of the till that made the sale.',
  definition:
    'Near the close means in the hour before that till was closed, or at any time after. Voids are in a cluster where one person asked for three or more within half an hour. Each counts with whoever asked for it, on its own day. What was sold at a till that is still open, or at none, has no close to be near to. It needs the permission to export data.',
  breakdowns: ['closeGap', 'day', 'staffMember'],
  filters: [],
  permission: 'exportData',
  quantityForm: false,
  privacy: { kind: 'nameBearing', names: 'staffMember' },
  leavesOut: null,
  read: readReversalTiming,
}
