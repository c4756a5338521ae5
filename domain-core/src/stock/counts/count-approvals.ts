/**
 * A finished count changes stock once it is approved. Each line is compared with what was on record when it was counted,
 * so that what was sold since keeps its effect.
 *
 * 1. The approval waits until every other PC has told of all that it did before the count, or a manager goes without.
 * 2. A line counted while its PC's clock ran ahead may be compared with the wrong moment: it is left out, to be counted
 *    again.
 * 3. So is a line whose stock item was counted again since, in a count that is approved already.
 * 4. A count adjusts stock once. Of approvals made on PCs apart the first by position stands.
 */
import { sql } from 'kysely'
import type { FindStockItem } from '../../catalogue/stock-items.ts'
import { prepared } from '../../database/prepared.ts'
import { put } from '../../database/standing.ts'
import type { Row } from '../../database/table.ts'
import type { Transaction } from '../../database/tables.ts'
import type { Entry } from '../../log/entry.ts'
import { unflagDerivedMany } from '../../oversight/exceptions.ts'
import type { WriteAs } from '../../people/actor.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, isText, listOf, maybe } from '../../projections/payload-fields.ts'
import {
  type Approval,
  approvalFacts,
  approvalLine,
  type HeldApprovals,
  isApproval,
} from '../../selling/approvals/approval.ts'
import type { CheckAction } from '../../selling/approvals/protected-actions.ts'
import { isChange, isSum } from '../../vocabulary/ceilings.ts'
import type { Unchecked } from '../../vocabulary/checks.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { takeBackMovements } from '../stock-movements.ts'
import { takeBackLateSync } from './count-corrections.ts'
import {
  type approvalItems,
  type CountedLine,
  countedLines,
  isStandingApproval,
  readCount,
  type stockCountApprovals,
  stockCountCompared,
} from './count-records.ts'
import {
  type BatchMovement,
  batchesHeld,
  clearUnbatched,
  type FoundBatch,
  isBatchMovement,
  isFoundBatch,
  makeFoundBatches,
  moveBatches,
  settle,
  unknownBatch,
  withEmptied,
} from './count-settling.ts'
import { markCounted } from './counted-stock-items.ts'
import { standingAmong } from './first-stands.ts'
import { heldWhenCounted, isOutdated } from './latest-counting.ts'
import { linesCountedAhead } from './lines-to-count-again.ts'
import { pcsBehind } from './pcs-behind.ts'

export interface ApprovedLine {
  stockItemId: string
  counted: number
  /** On record when it was counted. */
  expected: number
  /** The same by batch, without those that held nothing. Early approvals do not tell. */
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

export interface CountApprovalsDeps {
  scope: Scope
  device: { id: string }
  clock: { correctedNow(): number }
  ids: { next(): string }
  writeAs: WriteAs
  approvals: HeldApprovals
  findStockItem: FindStockItem
}

export const openCountApprovals = (deps: CountApprovalsDeps) => {
  const { scope, device, clock, ids, writeAs, approvals, findStockItem } = deps

  const approvableCount = async (
    trx: Transaction,
    asked: Unchecked<{ countId: string; override: boolean }>,
  ): Promise<{ kind: 'stockCount'; countId: string; override?: true }> => {
    const { countId, status } = await readCount(trx, scope, asked.countId)
    if (status === 'approved') {
      refuse('stockCountApproved', 'This Stock Count is approved already: it adjusts stock once.')
    }
    if (status === 'discarded') refuse('stockCountDiscarded', 'This Stock Count was discarded.')
    if (status === 'counting') refuse('stockCountNotFinished', 'This Stock Count is still being counted.')
    if (asked.override === true) return { kind: 'stockCount', countId, override: true }
    const { length: waitingFor } = await pcsBehind(trx, countId, device.id, clock.correctedNow())
    if (waitingFor > 0) {
      refuse(
        'stockCountWaiting',
        `Waiting for ${waitingFor === 1 ? 'a PC' : `${waitingFor} PCs`} to report in up to the count's time: they may still hold Sales from before it. A manager can approve now with their PIN.`,
      )
    }
    return { kind: 'stockCount', countId }
  }

  /** What brings a stock item to what was counted, as of the moment when it was. */
  const compareLine = async (
    trx: Transaction,
    { stockItemId, counted, position }: CountedLine,
  ): Promise<ApprovedLine> => {
    const held = await heldWhenCounted(trx, stockItemId, position)
    const { batches, unbatched, total: expected } = await batchesHeld(trx, held)
    const expectedBatches: BatchMovement[] = batches.map(({ batchId, quantity }) => ({ batchId, baseUnits: quantity }))
    if (unbatched !== 0) expectedBatches.push({ batchId: null, baseUnits: unbatched })
    const line = { stockItemId, counted, expected, expectedBatches }
    if (counted === expected) return { ...line, movements: [], newBatches: [] }

    const inBatches = batches.reduce((sum, { quantity }) => sum + Math.max(quantity, 0), 0)
    // Only what is too many may go onto a batch that was sold out: to look for those takes longer with the years.
    const settled = counted > inBatches ? await withEmptied(trx, stockItemId, batches, position) : batches
    const { movements, surplus } = settle(settled, counted)
    movements.push(...clearUnbatched(unbatched))
    if (surplus === 0) return { ...line, movements, newBatches: [] }
    const found = unknownBatch(ids.next(), (await findStockItem(trx, stockItemId)).packLevels)
    movements.push({ batchId: found.batchId, baseUnits: surplus })
    return { ...line, movements, newBatches: [found] }
  }

  return {
    checkCount: ((trx, asked) => approvableCount(trx, asked)) satisfies CheckAction<'stockCount'>,

    commands: {
      approveStockCount: async (asked: { countId: string; approvalId: string; override?: boolean }) =>
        approvals.spending(takeApproval =>
          writeAs(null, async (trx, add) => {
            const action = await approvableCount(trx, asked)
            const approval = takeApproval(asked.approvalId, action)
            const { countId, override } = action
            const now = clock.correctedNow()
            const overrode = override ? await pcsBehind(trx, countId, device.id, now) : []
            const countAgain = await linesCountedAhead(trx, countId, now)
            const leftOut = new Set(countAgain.map(({ stockItemId }) => stockItemId))
            const lines: ApprovedLine[] = []
            for (const line of await countedLines(trx, { countId })) {
              const { stockItemId, position } = line
              if (leftOut.has(stockItemId) || (await isOutdated(trx, stockItemId, position))) continue
              lines.push(await compareLine(trx, line))
            }
            await add('stockCountApproved', {
              countId,
              lines,
              approval,
              overrode: overrode.map(({ deviceId }) => deviceId),
            })
            return { adjusted: adjustedLines(lines).length, countAgain }
          }),
        ),
    },
  }
}

const adjustedLines = (lines: readonly ApprovedLine[]) => lines.filter(({ movements }) => movements.length > 0)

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

/** An approval that no longer stands: what it counted is counted since its next count, or never was. */
const takeBackMarks = async (trx: Transaction, approval: { position: string; at: number }): Promise<void> => {
  for (const { stock_item_id } of await markedBy(trx, approval)) {
    await unmark(trx, { stockItemId: stock_item_id })
    const first = await firstCountOf.first(trx, { stockItemId: stock_item_id })
    if (first) await markCounted(trx, { stock_item_id, ...first })
  }
}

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
    apply: async (trx, { id: entryId, correctedTime: at, payload }, position) => {
      const { countId, lines, approval } = payload
      const row = { entry_id: entryId, count_id: countId, position }
      const adjusted = adjustedLines(lines).length
      await addApproval(trx, { ...row, at, approval: JSON.stringify(approval), adjusted })
      for (const [line, { stockItemId, newBatches }] of lines.entries()) {
        await makeFoundBatches(trx, newBatches, { stockItemId, sourceId: entryId, position })
        await addItem(trx, { ...row, stock_item_id: stockItemId, line })
      }
      const stockItemIds = lines.map(({ stockItemId }) => stockItemId)
      const recorded = await approvalsOf(trx, { countId })
      const { stands, replaced } = standingAmong(recorded, entryId)
      if (!stands) return { stockItemIds }

      if (replaced !== null) {
        await takeBackMovements(trx, replaced)
        await takeBackLateSync(trx, replaced)
        await takeBackMarks(trx, recorded[1]!)
        // Also where it moved nothing, it may have outdated the line of another count.
        for (const { stock_item_id } of await forgetCompared(trx, { countId })) stockItemIds.push(stock_item_id)
      }
      let part = 0
      for (const { stockItemId, expected, movements } of lines) {
        part = await moveBatches(trx, { entryId, position }, stockItemId, movements, part)
        await setCompared(trx, { count_id: countId, stock_item_id: stockItemId, expected })
        await markCounted(trx, { stock_item_id: stockItemId, position, at })
      }
      return { stockItemIds }
    },
  }),
}

/** A count is one adjustment of stock, however often it was approved: that of the approval that stands. */
export const keepFirstOfCount = async (trx: Transaction, { type, payload }: Entry): Promise<void> => {
  if (type !== 'stockCountApproved') return
  const [, ...later] = await approvalsOf(trx, payload as StockCountApproved)
  await unflagDerivedMany(
    trx,
    later.map(({ entry_id }) => entry_id),
  )
}
