/** Reads what happened to a stock item from a position on, entry by entry. */
import { sql } from 'kysely'
import { prepared } from '../../database/prepared.ts'
import type { Transaction } from '../../database/tables.ts'
import type { Entry } from '../../log/entry.ts'
import { byCodeUnits } from '../../log/position.ts'
import type { Sale } from '../../selling/sales/sales.ts'
import { adjustedLines, type StockCountApproved } from '../counts/count-approval-entries.ts'
import type { ApprovalLine } from '../counts/count-corrections.ts'
import type { MovementRow } from '../stock-movements.ts'

/** One entry, as far as it concerns the stock item. */
export interface Event {
  readonly entryId: string
  readonly position: string
  readonly movements: MovementRow[]
  /** The line with the stock item, if the entry is the approval of a count and no earlier one stands before it. */
  readonly approved: ApprovalLine | null
  readonly unseenReturn: boolean
}

/** In position order. Approvals and unseen returns are there even if they moved nothing. */
export const eventsOf = (movements: readonly MovementRow[], marks: readonly Mark[]): Event[] => {
  const events = new Map<string, Event>()
  for (const { entry_id: entryId, position, count_id: countId, line } of marks) {
    const approved = countId === null ? null : { countId, line }
    events.set(entryId, { entryId, position, movements: [], approved, unseenReturn: countId === null })
  }
  for (const movement of movements) {
    const { entry_id: entryId, position } = movement
    const event = events.get(entryId)
    if (event) event.movements.push(movement)
    else events.set(entryId, { entryId, position, movements: [movement], approved: null, unseenReturn: false })
  }
  return [...events.values()].sort((a, b) => byCodeUnits(a.position, b.position))
}

/** Answers whether a movement is an entry's own, or was worked out from entries. */
export const workedOutBy = ({ entry_id }: MovementRow) => {
  if (entry_id.startsWith('realloc:')) return 'reallocations'
  return entry_id.startsWith('latesync:') ? 'corrections' : 'entries'
}

export const isSale = (entry: Entry): entry is Entry<Sale> => entry.type === 'sale'

const isApprovedCount = (entry: Entry): entry is Entry<StockCountApproved> => entry.type === 'stockCountApproved'

/**
 * The stock items that an entry moved, sorted by id. None for an approved count: its lines answer theirs when they are worked
 * in. Others that an entry touches are answered by its `apply`.
 */
export const stockItemsTouched = async (trx: Transaction, entry: Entry): Promise<string[]> =>
  isApprovedCount(entry) ? [] : stockItemsMoved(trx, entry)

/** The same, but also for an approved count, even while only some of its lines are worked in. */
export const stockItemsMoved = async (trx: Transaction, entry: Entry): Promise<string[]> => {
  if (isSale(entry)) return ascending(entry.payload.lines)
  // Moves no stock. Each sale has one, so the database isn't asked.
  if (entry.type === 'salePayment') return []
  if (isApprovedCount(entry)) return ascending(adjustedLines(entry.payload.lines))
  return (await itemsMovedBy(trx, { entryId: entry.id })).map(({ stock_item_id }) => stock_item_id)
}

const ascending = (lines: readonly { stockItemId: string }[]): string[] =>
  [...new Set(lines.map(({ stockItemId }) => stockItemId))].sort(byCodeUnits)

const itemsMovedBy = prepared((db, p: { entryId: string }) =>
  db
    .selectFrom('stock_movements')
    .select('stock_item_id')
    .distinct()
    .where('entry_id', '=', p.entryId)
    .where('sale_id', 'is', null)
    .orderBy('stock_item_id'),
)

/** The unseen returns, which have no count, and the lines of standing approvals. */
export const marksFrom = prepared((db, p: { stockItemId: string; position: string }) =>
  db
    .selectFrom('return_items')
    .select(['entry_id', 'position', sql<string | null>`null`.as('count_id'), sql<number>`0`.as('line')])
    .where('stock_item_id', '=', p.stockItemId)
    .where('position', '>=', p.position)
    .unionAll(
      db
        .selectFrom('approval_items as item')
        .select(['entry_id', 'position', 'count_id', 'line'])
        .where('stock_item_id', '=', p.stockItemId)
        .where('position', '>=', p.position)
        .where(({ not, exists, selectFrom }) =>
          not(
            exists(
              selectFrom('stock_count_approvals as earlier')
                .select('earlier.entry_id')
                .whereRef('earlier.count_id', '=', 'item.count_id')
                .whereRef('earlier.position', '<', 'item.position'),
            ),
          ),
        ),
    ),
)

type Mark = Awaited<ReturnType<typeof marksFrom>>[number]
