/**
 * Works in the approval of a count, on every PC. A count adjusts stock once: of approvals made on PCs apart the first by
 * position stands, and the others move nothing.
 */
import { sql } from 'kysely'
import { prepared } from '../../database/prepared.ts'
import { put } from '../../database/standing.ts'
import type { Row } from '../../database/table.ts'
import type { Transaction } from '../../database/tables.ts'
import type { Entry } from '../../log/entry.ts'
import { unflagDerivedMany } from '../../oversight/exceptions.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, isText, listOf, maybe } from '../../projections/payload-fields.ts'
import { type Approval, approvalFacts, approvalLine, isApproval } from '../../selling/approvals/approval.ts'
import { isChange, isSum } from '../../vocabulary/ceilings.ts'
import { takeBackMovements } from '../stock-movements.ts'
import { takeBackLateSync } from './count-corrections.ts'
import {
  type approvalItems,
  isStandingApproval,
  type stockCountApprovals,
  stockCountCompared,
} from './count-records.ts'
import {
  type BatchMovement,
  type FoundBatch,
  isBatchMovement,
  isFoundBatch,
  makeFoundBatches,
  moveBatches,
} from './count-settling.ts'
import { markCounted } from './counted-stock-items.ts'
import { standingAmong } from './first-stands.ts'

export interface ApprovedLine {
  stockItemId: string
  counted: number
  /** On record when it was counted. */
  expected: number
  /** The same by batch, without batches that held nothing. Missing in early approvals. */
  expectedBatches?: BatchMovement[]
  movements: BatchMovement[]
  newBatches: FoundBatch[]
}

export interface StockCountApproved {
  countId: string
  lines: ApprovedLine[]
  approval: Approval
  /** The PCs that were not waited for. */
  overrode?: string[]
}

/** The lines that moved something. */
export const adjustedLines = (lines: readonly ApprovedLine[]) => lines.filter(({ movements }) => movements.length > 0)

export const countApprovalEntries = {
  stockCountApproved: entryType<StockCountApproved>({
    version: 2,
    carries: fields<StockCountApproved>({
      countId: isText,
      lines: listOf(
        fields<ApprovedLine>({
          stockItemId: isText,
          counted: isSum,
          expected: isChange,
          expectedBatches: maybe(listOf(isBatchMovement)),
          movements: listOf(isBatchMovement),
          newBatches: listOf(isFoundBatch),
        }),
      ),
      approval: isApproval,
      overrode: maybe(listOf(isText)),
    }),
    needs: 'receiveStock',
    exception: ({ payload: { lines, approval } }) => {
      const adjusted = adjustedLines(lines)
      if (adjusted.length === 0) return null
      const stockItemId = adjusted.length === 1 ? adjusted[0]?.stockItemId : null
      return { kind: 'stockAdjustment', ...approvalFacts(approval), count: adjusted.length, stockItemId }
    },
    introduces: ({ payload: { lines } }) =>
      lines.flatMap(({ newBatches }) => newBatches.map(({ batchId }) => ({ kind: 'batch', id: batchId }))),
    activity: ({ approval }) => ({ activityType: 'stockCount', ...approvalLine(approval) }),
    apply: async (trx, { id: entryId, correctedTime: at, payload: { countId, lines, approval } }, position) => {
      const adjusted = adjustedLines(lines).length
      const row = { entry_id: entryId, count_id: countId, position, at }
      await addApproval(trx, { ...row, approval: JSON.stringify(approval), adjusted })
      for (const { stockItemId, newBatches } of lines) {
        await makeFoundBatches(trx, newBatches, { stockItemId, sourceId: entryId, position })
      }
      const recorded = await approvalsOf(trx, { countId })
      const { replaced } = standingAmong(recorded, entryId)
      return { stockItemIds: replaced === null ? [] : await takeBackApproval(trx, countId, recorded[1]!) }
    },
    lines: {
      count: ({ lines }) => lines.length,
      apply: async (trx, { id: entryId, correctedTime: at, payload: { countId, lines } }, position, { from, upTo }) => {
        const { stands } = standingAmong(await approvalsOf(trx, { countId }), entryId)
        const now = lines.slice(from, upTo)
        let part = lines.slice(0, from).reduce((parts, { movements }) => parts + movements.length, 0)
        for (const [place, { stockItemId, expected, movements }] of now.entries()) {
          const item = { stock_item_id: stockItemId, position, entry_id: entryId, count_id: countId }
          await addItem(trx, { ...item, line: from + place })
          if (!stands) continue
          part = await moveBatches(trx, { entryId, position }, stockItemId, movements, part)
          await setCompared(trx, { count_id: countId, stock_item_id: stockItemId, expected })
          await markCounted(trx, { stock_item_id: stockItemId, position, at })
        }
        return { stockItemIds: now.map(({ stockItemId }) => stockItemId) }
      },
    },
  }),
}

/** Of several approvals of a count, only the one that stands keeps its exception. */
export const keepFirstOfCount = async (trx: Transaction, { type, payload }: Entry): Promise<void> => {
  if (type !== 'stockCountApproved') return
  const [, ...later] = await approvalsOf(trx, payload as StockCountApproved)
  await unflagDerivedMany(
    trx,
    later.map(({ entry_id }) => entry_id),
  )
}

/**
 * Takes back an approval that no longer stands. It moves nothing, and its stock items count as counted by their next count, or
 * as never counted. Answers all of them, also where it moved nothing: it may have outdated another count's line.
 */
const takeBackApproval = async (
  trx: Transaction,
  countId: string,
  approval: { entry_id: string; position: string; at: number },
): Promise<string[]> => {
  await takeBackMovements(trx, approval.entry_id)
  await takeBackLateSync(trx, approval.entry_id)
  for (const { stock_item_id } of await markedBy(trx, approval)) {
    await unmark(trx, { stockItemId: stock_item_id })
    const first = await firstCountOf.first(trx, { stockItemId: stock_item_id })
    if (first) await markCounted(trx, { stock_item_id, ...first })
  }
  return (await forgetCompared(trx, { countId })).map(({ stock_item_id }) => stock_item_id)
}

const approvalsOf = prepared((db, p: { countId: string }) =>
  db
    .selectFrom('stock_count_approvals')
    .select(['entry_id', 'position', 'at'])
    .where('count_id', '=', p.countId)
    .orderBy('position'),
)

const addApproval = prepared((db, row: Row<typeof stockCountApprovals>) =>
  db.insertInto('stock_count_approvals').values(row),
)

const addItem = prepared((db, row: Row<typeof approvalItems>) =>
  db
    .insertInto('approval_items')
    .values(row)
    .onConflict(conflict => conflict.doNothing()),
)

const forgetCompared = prepared((db, p: { countId: string }) =>
  db.deleteFrom('stock_count_compared').where('count_id', '=', p.countId).returning('stock_item_id'),
)

const setCompared = put(stockCountCompared)

const markedBy = prepared((db, p: { position: string; at: number }) =>
  db
    .selectFrom('counted_stock_items')
    .select('stock_item_id')
    .where('at', '=', p.at)
    .where('position', '=', p.position),
)

const unmark = prepared((db, p: { stockItemId: string }) =>
  db.deleteFrom('counted_stock_items').where('stock_item_id', '=', p.stockItemId),
)

/** The first opening count or standing approval of a stock item. */
const firstCountOf = prepared((db, p: { stockItemId: string }) =>
  db
    .selectFrom('opening_counts')
    .select(['position', 'at'])
    .where('stock_item_id', '=', p.stockItemId)
    .unionAll(
      db
        .selectFrom('approval_items as item')
        .innerJoin('stock_count_approvals as approval', 'approval.entry_id', 'item.entry_id')
        .select(['approval.position', 'approval.at'])
        .where('item.stock_item_id', '=', p.stockItemId)
        .where(isStandingApproval),
    )
    .orderBy('position')
    .limit(sql.lit(1)),
)
