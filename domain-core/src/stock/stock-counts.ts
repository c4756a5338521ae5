/**
 * Staff count what is on the shelves; once the count is approved, stock is set to what was counted.
 */
import { bigint, index, integer, orNull, table, text } from '../database/table.ts'

/** A count's entries may be heard in any order: each fills its own columns and leaves the rest. */
export const stockCounts = table(
  'stock_counts',
  {
    id: text,
    pharmacy_id: text,
    device_id: orNull(text),
    started_by: orNull(text),
    started_at: orNull(bigint),
    position: orNull(text),
    finished_by: orNull(text),
    finished_at: orNull(bigint),
    discarded_by: orNull(text),
    discarded_at: orNull(bigint),
  },
  ['id'],
  { indexes: [index('stock_counts_position', ['pharmacy_id', 'position'])] },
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

/** What should have been there, by the standing approval. */
export const stockCountCompared = table(
  'stock_count_compared',
  { count_id: text, stock_item_id: text, expected: bigint },
  ['count_id', 'stock_item_id'],
)
