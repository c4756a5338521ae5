/** How close to the close of their till sales were voided or returned, and who asked for many voids at once. */
import { sql } from 'kysely'
import { isRecord } from '../vocabulary/checks.ts'
import { linesFrom, rowsOf, timeKeyIn } from './lines.ts'
import { distinct, type Metric, type MetricRead, type MetricReading, sum } from './reading.ts'

/** When a sale was voided or returned, beside the close of the till that made it. */
const CLOSE_GAPS = ['earlier', 'closingHour', 'afterClose', 'muchLater', 'notClosed'] as const
type CloseGap = (typeof CLOSE_GAPS)[number]

const HOUR_MS = 3_600_000
const DAY_MS = 86_400_000

/**
 * The borders are inclusive on the near side. For a till closed at 18:00, a void at 17:00 sharp
 * has a gap of -3,600,000 and is still 'closingHour', and so is one at 18:00 itself. One a
 * millisecond later is 'afterClose', up to and including 18:00 on the next day, and from then on
 * it is 'muchLater'.
 */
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
  /** Made in the last hour before the till was closed, or after that. */
  nearClose: number
  /** One of three or more that one person asked for within half an hour. */
  clusteredVoids: number
  staffMembers: number
}

/**
 * Voids and returns share this one shape, so that a row by day, by close gap or by person can hold
 * both and one function can add them up.
 */
interface Reversal {
  kind: 'void' | 'return'
  at: number
  amount: number
  /** The person who asked for it, if known. */
  staffMember: string | null
  gap: CloseGap
  clustered: boolean
}

const UNKNOWN_REQUESTER = 'unknown'
/**
 * Thirty minutes in milliseconds. Two voids exactly this far apart still fall into one window.
 */
const CLUSTER_WINDOW = 1_800_000
const CLUSTER_SIZE = 3

/**
 * One void or one return, with its lines already summed by the database. A null in closed_at means
 * that the till is still open, or that no till was found for the sale.
 */
interface ReversalRow {
  id: string
  at: number
  amount: number
  closed_at: number | null
}

const reversalsIn = async (read: MetricRead): Promise<Reversal[]> => {
  // Left joins keep a reversal whose sale or till is not found. It then has a null closed_at and
  // ends up as 'notClosed', where an inner join would drop it from the counts and amounts.
  const tillOfSale = sql`left join sales on sales.id = line.sale_id and sales.pharmacy_id = line.pharmacy_id
    left join till_sessions as till on till.id = sales.till_session_id and till.device_id = sales.device_id`
  const joined = sql`${tillOfSale} left join sale_voids as void on void.sale_id = line.sale_id`
  const voided = await linesFrom(read, 'voided', { joined })
  // Grouping makes one row of all the lines of a voided sale. The order by time, then by id, is a
  // precondition of clusteredAmong, which walks the voids once and does not sort them.
  const { rows: voids } = await sql<ReversalRow & { approval: string | null }>`
    select line.sale_id as id, line.voided_at as at, till.closed_at, void.approval, sum(line.line_total) as amount
      ${voided} group by 1, 2, 3, 4 order by 2, 1`.execute(read.db)
  // Returns need no join to sale_voids, since the line itself names the staff member.
  const returned = await linesFrom(read, 'returned', { joined: tillOfSale })
  const { rows: returns } = await sql<ReversalRow & { staff: string }>`
    select line.return_id as id, line.returned_at as at, till.closed_at, line.staff_member_id as staff,
      sum(line.line_total) as amount ${returned} group by 1, 2, 3, 4 order by 2, 1`.execute(read.db)

  // The requester has to be known before clusters are looked for, because they are formed for each
  // person apart.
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

/** A broken PC may have recorded anything as an approval. Then it isn't known who asked for the void. */
const requesterOf = (approval: string | null): string | null => {
  try {
    // A missing approval is parsed as the JSON text null, so it takes the same way out as one that
    // names nobody: the requester is null.
    const told: unknown = JSON.parse(approval ?? 'null')
    return isRecord(told) && typeof told.requestedBy === 'string' ? told.requestedBy : null
  } catch {
    return null
  }
}

/** The ids of the voids that are in a cluster. The voids are given by time. */
const clusteredAmong = (voids: readonly { id: string; at: number; staffMember: string | null }[]): Set<string> => {
  const clustered = new Set<string>()
  for (const [asker, theirs] of Map.groupBy(voids, ({ staffMember }) => staffMember)) {
    // Voids without a known requester may come from different people. Taken as one group, they
    // could form a cluster that no one person made.
    if (asker === null) continue
    // This index is kept between rounds and moves forward only, which is right because the times
    // rise. It stands just past the last void within the window of the current start.
    let end = 0
    for (const [start, { at }] of theirs.entries()) {
      while (end < theirs.length && theirs[end]!.at - at <= CLUSTER_WINDOW) end++
      // With voids at minutes 0, 10, 25 and 40, the first start reaches three and adds them. The
      // second reaches minute 40, exactly 30 minutes on, and adds its three as well, so all four
      // are clustered. The set absorbs those that are added twice.
      if (end - start >= CLUSTER_SIZE) for (const { id } of theirs.slice(start, end)) clustered.add(id)
    }
  }
  return clustered
}

const readReversalTiming = async (read: MetricRead): Promise<MetricReading<ReversalTimingFigure>> => {
  const reversals = await reversalsIn(read)
  const figureOf = (those: readonly Reversal[]): ReversalTimingFigure => {
    // The result has the order of the two kinds in the list, so changing that order would swap the
    // voids and the returns.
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
  // Each reversal gets exactly one key, so the counts of the groups add up to those of the total.
  const byKey = Map.groupBy(reversals, ({ at, gap, staffMember }) => {
    if (by === 'closeGap') return gap
    return by === 'staffMember' ? (staffMember ?? UNKNOWN_REQUESTER) : timeKey(at)
  })
  // A key that no reversal has gives a figure worked out from an empty list, with zero counts.
  const rowOf = (key: string) => ({ key, figure: figureOf(byKey.get(key) ?? []) })
  // The key for unknown requesters stands for no staff member, so it is kept from rowsOf and gets
  // its own row afterwards.
  const people = [...byKey.keys()].filter(key => key !== UNKNOWN_REQUESTER)
  // By close gap there are five rows in the order of CLOSE_GAPS, also for gaps in which nothing
  // happened.
  const rows = by === 'closeGap' ? CLOSE_GAPS.map(rowOf) : rowsOf(read, people, key => rowOf(key).figure)
  // Added last, so the voids that nobody is known to have asked for stand below the named people,
  // and only where there are some.
  if (by === 'staffMember' && byKey.has(UNKNOWN_REQUESTER)) rows?.push(rowOf(UNKNOWN_REQUESTER))
  return { total: figureOf(reversals), rows, leftOut: [] }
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
