/**
 * What is on record of counts: the counts themselves, what each counted, and how it was approved.
 */
import { sql } from 'kysely'
import { prepared } from '../../database/prepared.ts'
import { bigint, index, integer, orNull, table, text } from '../../database/table.ts'
import type { Db } from '../../database/tables.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'

/**
 * A count's entries may come to this PC in any order: each fills its own columns and leaves the rest. Of entries that say the
 * same, such as discards made on PCs apart, the first by position stands.
 */
export const stockCounts = table(
  'stock_counts',
  {
    id: text,
    pharmacy_id: text,
    device_id: orNull(text),
    started_by: orNull(text),
    started_at: orNull(bigint),
    /** Null until the entry that started the count has come. Until then it is in no list. */
    position: orNull(text),
    finished_by: orNull(text),
    finished_at: orNull(bigint),
    finished_position: orNull(text),
    discarded_by: orNull(text),
    discarded_at: orNull(bigint),
    discarded_position: orNull(text),
  },
  ['id'],
  {
    indexes: [
      index('stock_counts_position', ['pharmacy_id', 'position']),
      index('stock_counts_counting', ['device_id'], 'finished_at is null and discarded_at is null'),
    ],
  },
)

/** The latest counting of each stock item by position. */
export const stockCountLines = table(
  'stock_count_lines',
  {
    count_id: text,
    stock_item_id: text,
    /** Null when the counting was taken back. */
    counted: orNull(bigint),
    /** JSON list of `{packLevel, quantity, baseUnitsPerPack}`; no pack level for loose units. */
    parts: text,
    position: text,
    at: bigint,
    by: text,
  },
  ['count_id', 'stock_item_id'],
)

/** Every time that a stock item was counted in a count. */
export const countLineHistory = table('count_line_history', { count_id: text, stock_item_id: text, position: text }, [
  'count_id',
  'stock_item_id',
  'position',
])

/** A count approved on two PCs has two rows: the first by position stands. */
export const stockCountApprovals = table(
  'stock_count_approvals',
  {
    entry_id: text,
    count_id: text,
    position: text,
    at: bigint,
    approval: text,
    /** How many of its lines moved stock. */
    adjusted: integer,
  },
  ['entry_id'],
  {
    indexes: [
      index('stock_count_approvals_count', ['count_id', 'position']),
      index('stock_count_approvals_at', ['at']),
    ],
  },
)

/** The lines of every approval, whether it stands or not. */
export const approvalItems = table(
  'approval_items',
  { stock_item_id: text, position: text, entry_id: text, count_id: text, line: integer },
  ['stock_item_id', 'position', 'entry_id'],
)

/** What the approval that stands has compared each line with. It left out the lines that have no row here. */
export const stockCountCompared = table(
  'stock_count_compared',
  { count_id: text, stock_item_id: text, expected: bigint },
  ['count_id', 'stock_item_id'],
)

/** Whether the row `approval` of a query is the approval that stands for its count. */
export const isStandingApproval = sql<boolean>`not exists (
  select 1 from stock_count_approvals as earlier
  where earlier.count_id = approval.count_id and earlier.position < approval.position)`

/** Whether the row `opening` of a query is the opening count that stands for its stock item. */
export const isStandingOpening = sql<boolean>`not exists (
  select 1 from opening_counts as earlier
  where earlier.stock_item_id = opening.stock_item_id and earlier.position < opening.position)`

export type CountStatus = 'counting' | 'finished' | 'approved' | 'discarded'

/** The pharmacy's counts, each with the approval that stands. Counts whose start hasn't come to this PC yet are left out. */
export const countsHere = (db: Db, pharmacyId: string) =>
  db
    .selectFrom('stock_counts as count')
    .leftJoin('stock_count_approvals as approval', join =>
      join.onRef('approval.count_id', '=', 'count.id').on(isStandingApproval),
    )
    .select(['count.id', 'count.device_id', 'count.started_by', 'count.started_at', 'count.position'])
    .select(['count.finished_at', 'count.discarded_by', 'count.discarded_at'])
    .select(['approval.entry_id as approval_id', 'approval.at as approved_at'])
    .select(['approval.approval', 'approval.adjusted'])
    .where('count.pharmacy_id', '=', pharmacyId)
    .where('count.position', 'is not', null)
    .$narrowType<{ position: string; device_id: string; started_by: string; started_at: number }>()

export type CountRow = Awaited<ReturnType<typeof countHere>>[number]

/** If one PC approved the count and another discarded it, it is approved. */
export const statusOf = ({ approval_id, discarded_at, finished_at }: CountRow): CountStatus => {
  if (approval_id !== null) return 'approved'
  if (discarded_at !== null) return 'discarded'
  return finished_at === null ? 'counting' : 'finished'
}

export interface StockCount {
  countId: string
  status: CountStatus
  /** The PC on which it was started. */
  deviceId: string
  row: CountRow
}

export const readCount = async (db: Db, { pharmacyId }: Scope, countId: unknown): Promise<StockCount> => {
  const row = typeof countId === 'string' && (await countHere.first(db, { pharmacyId, countId }))
  if (!row) return refuse('unknownStockCount', `No Stock Count ${countId}.`)
  return { countId: row.id, status: statusOf(row), deviceId: row.device_id, row }
}

/** The count that is being counted on a PC, if any. */
export const countingAt = async (db: Db, { pharmacyId }: Scope, deviceId: string): Promise<string | null> =>
  (await countingHere.first(db, { pharmacyId, deviceId }))?.id ?? null

const countHere = prepared((db, p: { pharmacyId: string; countId: string }) =>
  countsHere(db, p.pharmacyId).where('count.id', '=', p.countId),
)

const countingHere = prepared((db, p: { pharmacyId: string; deviceId: string }) =>
  countsHere(db, p.pharmacyId)
    .where('count.device_id', '=', p.deviceId)
    .where('count.finished_at', 'is', null)
    .where('count.discarded_at', 'is', null)
    .where('approval.entry_id', 'is', null),
)

/** What a count says of one stock item. */
export interface CountedLine {
  stockItemId: string
  counted: number
  position: string
}

/** The lines of a count, in the order in which they were counted. */
export const countedLines = prepared((db, p: { countId: string }) =>
  db
    .selectFrom('stock_count_lines')
    .select(['stock_item_id as stockItemId', 'counted', 'position'])
    .where('count_id', '=', p.countId)
    .where('counted', 'is not', null)
    .orderBy('position')
    .$narrowType<{ counted: number }>(),
)
