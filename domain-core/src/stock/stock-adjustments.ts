/** Stock that was damaged, expired or lost is written off its batch, with a manager's approval. */
import { sql } from 'kysely'
import { factsOfMoved } from '../analytics/stock-facts.ts'
import { prepared } from '../database/prepared.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { readEntry } from '../log/reads.ts'
import { refuseOtherwise } from '../log/sent-again.ts'
import type { WriteAs } from '../people/actor.ts'
import { entryType } from '../projections/entry-type.ts'
import { fields, isText, maybe } from '../projections/payload-fields.ts'
import {
  type Approval,
  approvalFacts,
  approvalLine,
  type HeldApprovals,
  isApproval,
  type ProtectedAction,
} from '../selling/approvals/approval.ts'
import type { CheckAction } from '../selling/approvals/protected-actions.ts'
import { isChange, isSum } from '../vocabulary/ceilings.ts'
import { isPlainId, isWholeNumber, type Unchecked } from '../vocabulary/checks.ts'
import { refuse } from '../vocabulary/refusal.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { batchesHeld, moveBatches } from './counts/count-settling.ts'
import { isCounted } from './counts/counted-stock-items.ts'
import { readHeld } from './stock-movements.ts'

type StockAdjustment = Extract<ProtectedAction, { kind: 'stockAdjustment' }>

export interface StockAdjusted {
  adjustmentId: string
  stockItemId: string
  batchId: string
  /** The quantity taken off, as a number below zero. */
  baseUnits: number
  /** How much of that had been sold before the batch was on record: the stock item's total lacked it already. */
  soldBefore?: number
  approval: Approval
}

export interface StockAdjustmentsDeps {
  scope: Scope
  ids: { next(): string }
  writeAs: WriteAs
  approvals: HeldApprovals
}

export const openStockAdjustments = ({ scope, ids, writeAs, approvals }: StockAdjustmentsDeps) => ({
  checkAdjustment: ((trx, asked) => adjustableBatch(trx, scope, asked)) satisfies CheckAction<'stockAdjustment'>,

  commands: {
    adjustStock: async (asked: {
      /** Made by the form: sent again under the same id, it is taken off once. */
      adjustmentId?: string
      stockItemId: string
      batchId: string
      quantity: number
      approvalId: string
    }) => {
      const adjustmentId = asked.adjustmentId ?? ids.next()
      if (!isPlainId(adjustmentId)) refuse('invalidQuantity', "A write-off's id is a text without blanks.")
      return approvals.spending(takeApproval =>
        writeAs(null, async (trx, add) => {
          const recorded = asked.adjustmentId === undefined ? null : await readRecorded(trx, adjustmentId, asked)
          if (recorded) return { adjustmentId, soldBefore: recorded.soldBefore ?? 0 }
          const action = await adjustableBatch(trx, scope, asked)
          const approval = takeApproval(asked.approvalId, action)
          const { stockItemId, batchId, quantity } = action
          const soldBefore = await readSoldBefore(trx, action)
          const adjustment = { adjustmentId, stockItemId, batchId, baseUnits: -quantity, approval }
          await add('stockAdjusted', { ...adjustment, ...(soldBefore > 0 && { soldBefore }) })
          return { adjustmentId, soldBefore }
        }),
      )
    },
  },
})

/**
 * Packs may be sold before their delivery is recorded, when there is no batch to take them from. The stock item's total is
 * right then, but the batch goes on showing them, until somebody writes off all that it shows. Answers how much of a write-off
 * had been sold like that. Who writes off only a part of a batch has counted it, so all of it was there.
 *
 * Of several batches that hold stock, it is the one sold first that shows them, unless it had expired when they were sold: then
 * it is the next.
 *
 * Before its first count, what a stock item sold from no batch was old stock, of which there never was a delivery.
 */
const readSoldBefore = async (
  trx: Transaction,
  { stockItemId, batchId, quantity }: StockAdjustment,
): Promise<number> => {
  if (!(await isCounted(trx, stockItemId))) return 0
  const { batches, unbatched } = await batchesHeld(trx, await readHeld(trx, stockItemId))
  const place = batches.findIndex(batch => batch.batchId === batchId)
  const [batch, soldFirst] = [batches[place], batches[place - 1]]
  if (unbatched >= 0 || !batch || quantity < batch.quantity) return 0
  const after = soldFirst ? (soldFirst.expiry ?? LAST_DAY) : ''
  const sold = await soldFromNoBatch.first(trx, { stockItemId, after, upTo: batch.expiry ?? LAST_DAY })
  return Math.min(quantity, -unbatched, Number(sold?.units))
}

const LAST_DAY = '9999-12-31'

const soldFromNoBatch = prepared((db, p: { stockItemId: string; after: string; upTo: string }) =>
  factsOfMoved(db)
    .select(sql<number>`coalesce(-sum(moved.base_units), 0)`.as('units'))
    .where('moved.stock_item_id', '=', p.stockItemId)
    .where('moved.batch_id', 'is', null)
    .where('moved.base_units', '<', sql.lit(0))
    .where('fact.day', '>', p.after)
    .where('fact.day', '<=', p.upTo),
)

/**
 * The write-off, if it was recorded already. If it is sent again, that was a moment ago, so only the stock item's latest ones
 * are looked at.
 */
const readRecorded = async (
  db: Db,
  adjustmentId: string,
  { stockItemId, batchId, quantity }: Unchecked<StockAdjustment>,
): Promise<StockAdjusted | null> => {
  if (typeof stockItemId !== 'string' || !isWholeNumber(quantity, 1)) return null
  for (const { entry_id } of await latestWrittenOff(db, { stockItemId })) {
    const recorded = (await readEntry(db, entry_id))?.payload as StockAdjusted | undefined
    if (recorded?.adjustmentId !== adjustmentId) continue
    return recorded.batchId === batchId && recorded.baseUnits === -quantity ? recorded : refuseOtherwise()
  }
  return null
}

/** Found by the reason of its movements, since years of sales and deliveries may lie between two write-offs. */
const latestWrittenOff = prepared((db, p: { stockItemId: string }) =>
  db
    .selectFrom('fact_stock_movements')
    .select('entry_id')
    .where('stock_item_id', '=', p.stockItemId)
    .where('reason', '=', sql.lit('adjustment'))
    // Written as in the condition of `fact_stock_movements_item_reason`: SQLite uses that index only then.
    .where(sql<boolean>`reason <> 'sale'`)
    .orderBy('day', 'desc')
    .orderBy('position', 'desc')
    .limit(sql.lit(20)),
)

const adjustableBatch = async (
  db: Db,
  { pharmacyId }: Scope,
  { stockItemId, batchId, quantity }: Unchecked<StockAdjustment>,
): Promise<StockAdjustment> => {
  if (!isWholeNumber(quantity, 1)) {
    return refuse('invalidQuantity', 'Say how many Base Units to take off: a whole number above zero.')
  }
  const batch =
    typeof batchId === 'string' && typeof stockItemId === 'string'
      ? await batchOf.first(db, { pharmacyId, stockItemId, batchId })
      : undefined
  if (!batch) return refuse('unknownBatch', `The Stock Item has no Batch ${batchId}.`)
  if (quantity > (batch.quantity ?? 0)) refuse('invalidQuantity', 'That is more than the Batch holds on record.')
  return { kind: 'stockAdjustment', stockItemId: batch.stock_item_id, batchId: batch.id, quantity }
}

const batchOf = prepared((db, p: { pharmacyId: string; stockItemId: string; batchId: string }) =>
  db
    .selectFrom('batches as batch')
    .innerJoin('stock_items as item', 'item.id', 'batch.stock_item_id')
    .leftJoin('batch_quantities as held', join =>
      join.onRef('held.batch_id', '=', 'batch.id').onRef('held.stock_item_id', '=', 'batch.stock_item_id'),
    )
    .select(['batch.id', 'batch.stock_item_id', 'held.quantity'])
    .where('batch.id', '=', p.batchId)
    .where('batch.stock_item_id', '=', p.stockItemId)
    .where('item.pharmacy_id', '=', p.pharmacyId),
)

export const stockAdjustmentEntries = {
  stockAdjusted: entryType<StockAdjusted>({
    version: 1,
    carries: fields<StockAdjusted>({
      adjustmentId: isText,
      stockItemId: isText,
      batchId: isText,
      baseUnits: isChange,
      soldBefore: maybe(isSum),
      approval: isApproval,
    }),
    needs: 'receiveStock',
    exception: ({ payload: { approval, baseUnits, stockItemId } }) => ({
      kind: 'stockAdjustment',
      ...approvalFacts(approval),
      count: Math.abs(baseUnits),
      stockItemId,
    }),
    activity: ({ approval, stockItemId }) => ({
      activityType: 'stockCount',
      ...approvalLine(approval),
      goodsId: stockItemId,
    }),
    apply: async (trx, { id: entryId, payload: { stockItemId, batchId, baseUnits, soldBefore = 0 } }, position) => {
      const movements = [{ batchId, baseUnits }, ...(soldBefore > 0 ? [{ batchId: null, baseUnits: soldBefore }] : [])]
      await moveBatches(trx, { entryId, position }, stockItemId, movements)
    },
  }),
}
