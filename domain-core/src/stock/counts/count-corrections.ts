/**
 * Corrects approved counts. A count is compared with the stock that the approving PC knew of. What moved before the counting,
 * but came to this PC only after the approval, was in what was counted already. So the approval is corrected by it, and the
 * count still stands. Where a stock item was counted again before the approval, and the approving PC didn't know, the movements
 * are undone.
 */
import { sql } from 'kysely'
import { prepared } from '../../database/prepared.ts'
import type { Transaction } from '../../database/tables.ts'
import type { Entry } from '../../log/entry.ts'
import { byCodeUnits } from '../../log/position.ts'
import { flagDerived } from '../../oversight/exceptions.ts'
import { fields, isText, listOf, maybe, orNone } from '../../projections/payload-fields.ts'
import { type Approval, isApproval } from '../../selling/approvals/approval.ts'
import { isChange } from '../../vocabulary/ceilings.ts'
import {
  addHeld,
  type Held,
  type Movement,
  type MovementRow,
  recordMovement,
  takeBackMovements,
} from '../stock-movements.ts'
import { heldWhenCounted, isOutdated } from './latest-counting.ts'

const lateSyncId = (approvalEntryId: string): string => `latesync:${approvalEntryId}`

/** Checks only what the correction reads: of the approval's lines, which may be thousands, it needs one. */
const isCountApproval = fields<{ lines: unknown[]; approval: Approval }>({
  approval: isApproval,
  lines: (value): value is unknown[] => Array.isArray(value),
})

const isApprovedLine = fields<ApprovedLine>({
  stockItemId: isText,
  expectedBatches: maybe(listOf(fields<Expected>({ batchId: orNone(isText), baseUnits: isChange }))),
})

interface ApprovedLine {
  stockItemId: string
  /** What the approving PC held of each batch when the line was counted. Early approvals lack it, and aren't corrected. */
  expectedBatches?: Expected[]
}

interface Expected {
  batchId: string | null
  baseUnits: number
}

export interface ApprovalLine {
  countId: string
  line: number
}

/**
 * All movements that are worked out from one entry share an id. Each line of an approval, or each stock item of another entry,
 * has so many part numbers of its own.
 */
export const PARTS = 1_000_000

/**
 * Corrects one line of an approval by the difference between what was expected and what is now known to have been there, batch
 * by batch. `moved` holds what the line moved. Answers the correction's movements.
 */
export const correctApproval = async (
  trx: Transaction,
  stockItemId: string,
  { countId, line }: ApprovalLine,
  moved: readonly MovementRow[],
  entry: Entry,
  position: string,
): Promise<Movement[]> => {
  const { payload } = entry
  if (!isCountApproval(payload)) return nonsense()
  const approved = payload.lines[line]
  if (!isApprovedLine(approved)) return nonsense()
  if (approved.stockItemId !== stockItemId || !approved.expectedBatches) return []
  const counted = await lastCounted.first(trx, { countId, stockItemId, position })
  if (!counted) return []

  const changes: Held = new Map()
  if (await isOutdated(trx, stockItemId, counted.position, position)) {
    for (const { batch_id, base_units } of moved) addHeld(changes, batch_id, -base_units)
  } else {
    const held = await heldWhenCounted(trx, stockItemId, counted.position, position)
    for (const { batchId, baseUnits } of approved.expectedBatches) addHeld(changes, batchId, baseUnits)
    for (const [batchId, baseUnits] of held) addHeld(changes, batchId, -baseUnits)
  }
  // Sorted by batch, so that every PC numbers the parts alike.
  const corrections = [...changes].sort(([a], [b]) => byCodeUnits(a ?? '', b ?? ''))
  if (corrections.length === 0) return []

  const entryId = lateSyncId(entry.id)
  const movements = corrections.map(([batchId, baseUnits]) => ({ stockItemId, batchId, baseUnits }))
  for (const [at, movement] of movements.entries()) {
    await recordMovement(trx, { entryId, part: PARTS * line + at, position }, movement)
  }
  await flagDerived(trx, `${entryId}:${stockItemId}`, entry, position, {
    kind: 'lateSyncCorrection',
    staffMemberId: payload.approval.requestedBy,
    by: payload.approval.approvedBy,
    count: movements.reduce((sum, { baseUnits }) => sum + baseUnits, 0),
    stockItemId,
  })
  return movements
}

const nonsense = (): never => {
  throw new Error('No approval of a count has such a payload.')
}

/** Takes back the corrections of an approval that no longer stands. Answers their stock items, sorted by id. */
export const takeBackLateSync = async (trx: Transaction, approvalEntryId: string): Promise<string[]> => {
  const id = lateSyncId(approvalEntryId)
  await deleteFlags(trx, { from: `${id}:`, upTo: `${id};` })
  return takeBackMovements(trx, id)
}

const lastCounted = prepared((db, p: { countId: string; stockItemId: string; position: string }) =>
  db
    .selectFrom('count_line_history')
    .select('position')
    .where('count_id', '=', p.countId)
    .where('stock_item_id', '=', p.stockItemId)
    .where('position', '<', p.position)
    .orderBy('position', 'desc')
    .limit(sql.lit(1)),
)

const deleteFlags = prepared((db, p: { from: string; upTo: string }) =>
  db.deleteFrom('exceptions').where('entry_id', '>=', p.from).where('entry_id', '<', p.upTo),
)
