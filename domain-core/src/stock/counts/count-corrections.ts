/**
 * A count is compared with what the PC that approved it held. What moved before the counting, but was heard of only
 * after the approval, was in what was counted already: the approval is corrected by it, so that the count still stands. One
 * that was approved without knowing of a later count is taken back.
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

/** What the correction reads of a count's approval: of its lines, which may be thousands, only its own. */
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
  /** What the approving PC held of each batch when the line was counted. Early ones do not tell, and are not corrected. */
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

/** Under one derived id, each line of an approval and each stock item of an entry has parts of its own. */
export const PARTS = 1_000_000

/**
 * Corrects one line of an approval, which moved this much, by the difference between what was expected and what is known now
 * to have been there, batch by batch. Answers what it moved.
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
  // In an order of their own: the parts are numbered by it, on every PC alike.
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

/** For an approval that no longer stands. Answers the stock items whose corrections it took back, ascending. */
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
