/** Tills by the day on which they were opened, and how far the cash counted at their close was off. */
import type { Row } from '../database/table.ts'
import type { tillSessions } from '../selling/tills/tills.ts'
import { rowsOf, timeKeyIn } from './lines.ts'
import { LIST_ROWS, listing, type RecordsFigure, recordRow } from './listing.ts'
import { wholeSpan } from './period.ts'
import { type Metric, type MetricRead, type MetricReading, sum } from './reading.ts'
import { soldIn } from './sales.ts'
import { shareOf } from './share.ts'

export interface TillVarianceFigure {
  sessions: number
  sessionsShort: number
  sessionsOver: number
  /** Above zero, as is `over`. */
  short: number
  over: number
  /**
   * `over` less `short`, so below zero when more cash was missing than left over.
   */
  net: number
  /**
   * Counts those who opened the tills, each once; whoever closed them plays no part.
   */
  staffMembers: number
  /** What the row's sales came to; null for one till session, as are the shares of it. */
  sold: number | null
  /**
   * In ten-thousandths of `sold`, like `overShare`.
   */
  shortShare: number | null
  overShare: number | null
}

type Till = Row<typeof tillSessions>
type ClosedTill = Till & { variance: number }

/** The tills that were opened in these days, the newest first. */
const openedIn = ({ db, pharmacyId, days, timeZone }: MetricRead): Promise<Till[]> => {
  // The start belongs to the span and the end doesn't, so a till opened right at the boundary of
  // two periods falls into one of them only.
  const { starts, ends } = wholeSpan(days, timeZone)
  return db
    .selectFrom('till_sessions')
    .selectAll()
    .where('pharmacy_id', '=', pharmacyId)
    .where('opened_at', '>=', starts)
    .where('opened_at', '<', ends)
    .orderBy('opened_at', 'desc')
    .orderBy('id', 'desc')
    .execute()
}

/**
 * A till has no variance until it is closed. A variance of 0 is a closed till whose cash was
 * right, so the test must be for null and not for a falsy value.
 */
const isClosed = (till: Till): till is ClosedTill => till.variance !== null

/**
 * For variances of -50, 20 and 0 there are three sessions, one short and one over, with `short`
 * 50, `over` 20 and `net` -30.
 */
const figureOf = (tills: readonly ClosedTill[], sold: number | null): TillVarianceFigure => {
  const variances = tills.map(({ variance }) => variance)
  // A till with nothing missing or left over is in neither list, but still counts as a session.
  const [below, above] = [variances.filter(one => one < 0), variances.filter(one => one > 0)]
  const [short, over] = [Math.abs(sum(below)), sum(above)]
  return {
    sessions: tills.length,
    sessionsShort: below.length,
    sessionsOver: above.length,
    short,
    over,
    net: over - short,
    staffMembers: new Set(tills.map(till => till.opened_by)).size,
    sold,
    shortShare: sold === null ? null : shareOf(short, sold),
    overShare: sold === null ? null : shareOf(over, sold),
  }
}

const readTillVariance = async (read: MetricRead): Promise<MetricReading<TillVarianceFigure>> => {
  const { by, timeZone } = read
  const tills = (await openedIn(read)).filter(isClosed)
  // Sales are read with the same breakdown, so that their rows can be looked up by the keys of the
  // tills.
  const sold = await soldIn(read)
  const timeKey = timeKeyIn(by, timeZone)
  // The day or weekday is taken from the opening time in the pharmacy's time zone, so a till that
  // is closed after midnight stays with the day before.
  const byKey = Map.groupBy(tills, till => {
    if (by === 'tillSession') return till.id
    return by === 'staffMember' ? till.opened_by : timeKey(till.opened_at)
  })
  // The total is set against everything sold in these days. A row takes the sales under its own
  // key, or 0 if there were none, while a single till session gets null and so has no shares.
  return {
    total: figureOf(tills, sold.total.amount),
    rows: rowsOf(read, byKey.keys(), key =>
      figureOf(byKey.get(key) ?? [], by === 'tillSession' ? null : (sold.rows.get(key)?.amount ?? 0)),
    ),
    leftOut: [],
  }
}

export const tillVariance: Metric<TillVarianceFigure> = {
  summary: 'Cash that was short or over when tills were closed.',
  definition:
    'For each till opened in these days and closed since: the cash counted less the cash that its sales, refunds and payouts should have left. A till counts on the day on which it was opened, with whoever opened it. The shares are of what was sold in these days, by the same person or on the same day. Tills still open are not in it. It needs the permission to export data.',
  breakdowns: ['day', 'weekday', 'staffMember', 'tillSession'],
  filters: [],
  permission: 'exportData',
  quantityForm: false,
  privacy: { kind: 'nameBearing', names: 'staffMember' },
  leavesOut: null,
  read: readTillVariance,
}

/**
 * Null has to be asked for first: it is neither below nor above zero, so an open till would
 * otherwise come out as balanced.
 */
const resultOf = ({ variance }: Till): string => {
  if (variance === null) return 'open'
  if (variance < 0) return 'short'
  return variance > 0 ? 'over' : 'balanced'
}

const readTillSessionList = async (read: MetricRead): Promise<MetricReading<RecordsFigure>> => {
  // Open tills stay in here, so this can count more tills than the variance does for the same
  // days.
  const tills = await openedIn(read)
  // Goes by the same words as the `status` in the rows, so the counts and the list can't disagree.
  // Balanced tills have no count of their own and are what remains of the total.
  const count = (result: string) => tills.filter(till => resultOf(till) === result).length
  const detail = { short: count('short'), over: count('over'), stillOpen: count('open') }
  // The counts cover all the tills, and the slice only shortens the list. It takes the newest
  // because `openedIn` has already put them in that order.
  return listing(read, [tills.length, null, detail], async () =>
    tills.slice(0, LIST_ROWS).map(till =>
      recordRow(till.id, till.variance, {
        openedAt: till.opened_at,
        closedAt: till.closed_at,
        expected: till.expected_cash,
        counted: till.counted_cash,
        status: resultOf(till),
        openedBy: till.opened_by,
        closedBy: till.closed_by,
      }),
    ),
  )
}

export const tillSessionList: Metric<RecordsFigure> = {
  summary: 'The newest tills, with who opened and closed them and what was counted.',
  definition:
    'Tills opened in these days, newest first, with the cash that they should have held and what was counted; the ten newest are listed and all are counted. It needs the permission to export data.',
  breakdowns: ['record'],
  filters: [],
  permission: 'exportData',
  quantityForm: false,
  privacy: { kind: 'nameBearing', names: 'staffMember' },
  leavesOut: null,
  read: readTillSessionList,
}
