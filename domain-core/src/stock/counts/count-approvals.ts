/**
 * A finished count changes stock once it is approved. Each line is compared with what was on record when it was counted, so
 * that what was sold since keeps its effect.
 *
 * 1. The approval waits until every other PC has reported all that it did before the count, or a manager approves without that.
 * 2. A line that was counted while its PC's clock ran ahead may be compared with the wrong moment. It is left out, to be
 *    counted again.
 * 3. A line is also left out if its stock item was counted again since, in a count that is approved already.
 */
import type { FindStockItem } from '../../catalogue/stock-items.ts'
import { inTransaction } from '../../database/in-transaction.ts'
import type { Db, Transaction } from '../../database/tables.ts'
import { inTurns, nextTurn } from '../../database/turns.ts'
import { writeOutAhead } from '../../log/canonical-json.ts'
import type { WriteAs } from '../../people/actor.ts'
import type { HeldApprovals } from '../../selling/approvals/approval.ts'
import type { CheckAction } from '../../selling/approvals/protected-actions.ts'
import type { Unchecked } from '../../vocabulary/checks.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { type ApprovedLine, adjustedLines } from './count-approval-entries.ts'
import { type CountedLine, countedLines, readCount } from './count-records.ts'
import { type BatchMovement, batchesHeld, clearUnbatched, settle, unknownBatch, withEmptied } from './count-settling.ts'
import { heldWhenCounted, isOutdated } from './latest-counting.ts'
import { type LineToCountAgain, linesCountedAhead } from './lines-to-count-again.ts'
import { pcsBehind } from './pcs-behind.ts'

export interface CountApprovalsDeps {
  db: Db
  scope: Scope
  device: { id: string }
  clock: { correctedNow(): number }
  ids: { next(): string }
  writeAs: WriteAs
  approvals: HeldApprovals
  findStockItem: FindStockItem
  today: () => string
}

interface Compared {
  /** By the position at which the line was counted; null for a line whose stock item was counted again since. */
  lines: ReadonlyMap<string, ApprovedLine | null>
  countAgain: LineToCountAgain[]
}

/** How many lines are compared before sales get their turn. */
const COMPARED_AT_ONCE = 50

export const openCountApprovals = (deps: CountApprovalsDeps) => {
  const { db, scope, device, clock, ids, writeAs, approvals, findStockItem, today } = deps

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

  /**
   * Works out the movements that bring a stock item to its count, as of the moment when it was counted. Null if it was counted
   * again since.
   */
  const compareLine = async (
    trx: Transaction,
    { stockItemId, counted, position }: CountedLine,
  ): Promise<ApprovedLine | null> => {
    if (await isOutdated(trx, stockItemId, position)) return null
    const held = await heldWhenCounted(trx, stockItemId, position)
    const { batches, unbatched, total: expected } = await batchesHeld(trx, held)
    const expectedBatches: BatchMovement[] = batches.map(({ batchId, quantity }) => ({ batchId, baseUnits: quantity }))
    if (unbatched !== 0) expectedBatches.push({ batchId: null, baseUnits: unbatched })
    const line = { stockItemId, counted, expected, expectedBatches }
    if (counted === expected) return { ...line, movements: [], newBatches: [] }

    const inBatches = batches.reduce((sum, { quantity }) => sum + Math.max(quantity, 0), 0)
    // Batches that were sold out are read only if more was counted than there is: reading them takes longer with the years.
    const settled = counted > inBatches ? await withEmptied(trx, stockItemId, batches, position) : batches
    const { movements, surplus } = settle(settled, counted, today())
    movements.push(...clearUnbatched(unbatched))
    if (surplus === 0) return { ...line, movements, newBatches: [] }
    const found = unknownBatch(ids.next(), (await findStockItem(trx, stockItemId)).packLevels)
    movements.push({ batchId: found.batchId, baseUnits: surplus })
    return { ...line, movements, newBatches: [found] }
  }

  /**
   * Compares the lines before anything is written, part by part, so that sales get their turn in between. Entries that come in
   * meanwhile count as if they came after the approval, which is then corrected by them.
   */
  const compareAhead = async (countId: unknown): Promise<Compared> => {
    if (typeof countId !== 'string') return { lines: new Map(), countAgain: [] }
    const lines = await countedLines(db, { countId })
    const compared = await inTurns(lines, COMPARED_AT_ONCE, part =>
      inTransaction(db, async trx => {
        const done: [position: string, line: ApprovedLine | null][] = []
        for (const counted of part) {
          const line = await compareLine(trx, counted)
          done.push([counted.position, line && writeOutAhead(line)])
        }
        return done
      }),
    )
    await nextTurn()
    const countAgain = await inTransaction(db, trx => linesCountedAhead(trx, countId, clock.correctedNow()))
    await nextTurn()
    return { lines: new Map(compared), countAgain }
  }

  return {
    checkCount: ((trx, asked) => approvableCount(trx, asked)) satisfies CheckAction<'stockCount'>,

    commands: {
      approveStockCount: async (asked: { countId: string; approvalId: string; override?: boolean }) =>
        approvals.spending(async takeApproval => {
          const compared = await compareAhead(asked.countId)
          return writeAs(null, async (trx, add) => {
            const action = await approvableCount(trx, asked)
            const approval = takeApproval(asked.approvalId, action)
            const { countId, override } = action
            const now = clock.correctedNow()
            const overrode = override ? await pcsBehind(trx, countId, device.id, now) : []
            const counted = await countedLines(trx, { countId })
            const isAsCompared = counted.every(({ position }) => compared.lines.has(position))
            const countAgain = isAsCompared ? compared.countAgain : await linesCountedAhead(trx, countId, now)
            const leftOut = new Set(countAgain.map(({ stockItemId }) => stockItemId))
            const lines: ApprovedLine[] = []
            for (const countedLine of counted) {
              if (leftOut.has(countedLine.stockItemId)) continue
              const known = compared.lines.get(countedLine.position)
              const line = known === undefined ? await compareLine(trx, countedLine) : known
              if (line) lines.push(line)
            }
            await add('stockCountApproved', {
              countId,
              lines,
              approval,
              overrode: overrode.map(({ deviceId }) => deviceId),
            })
            return { adjusted: adjustedLines(lines).length, countAgain }
          })
        }),
    },
  }
}
