/**
 * Corrections of a batch's number and expiry. Everybody who may receive stock may add an expiry that is missing. To correct
 * what is on record takes a manager's approval, and nothing is ever taken away.
 */
import { prepared } from '../../database/prepared.ts'
import type { Db } from '../../database/tables.ts'
import { loggedEntryOf } from '../../log/entries.ts'
import type { RequireActor, WriteAs } from '../../people/actor.ts'
import { readStaffNames } from '../../people/staff-members.ts'
import {
  type ApprovalView,
  approvalView,
  type HeldApprovals,
  type ProtectedAction,
} from '../../selling/approvals/approval.ts'
import type { CheckAction } from '../../selling/approvals/protected-actions.ts'
import { isCalendarDate, lastOfMonth } from '../../vocabulary/calendar.ts'
import { trimmedOrNull, type Unchecked } from '../../vocabulary/checks.ts'
import { BATCH_NUMBER_MAX } from '../../vocabulary/lists.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import type { BatchCorrected, BatchExpiryAdded } from './batch-settings.ts'

interface Details {
  batchNumber: string | null
  expiry: string | null
}

export interface BatchOnRecord extends Details {
  batchId: string
  stockItemId: string
  /** On record, in base units. */
  quantity: number
}

/**
 * The details as they should be. What the batch has must be given, even where it stays as it is. Only what it lacks may be left
 * out or null.
 */
export interface Correction {
  batchId: string
  batchNumber?: string | null
  /** A date, or a month, which means its last day. */
  expiry?: string | null
}

/** The value before, if there was one, and after. */
export interface DetailChange {
  from: string | null
  to: string
}

export interface BatchChangeView {
  entryId: string
  entryType: 'batchExpiryAdded' | 'batchCorrected'
  at: number
  batchNumber: DetailChange | null
  expiry: DetailChange | null
  /** The person who added the expiry, or asked for the correction. */
  staffMemberId: string
  staffName: string | null
  approval: ApprovalView | null
}

export interface BatchHistory extends Details {
  batchId: string
  stockItemId: string
  changes: BatchChangeView[]
}

export interface BatchDetailsDeps {
  db: Db
  scope: Scope
  writeAs: WriteAs
  requireActor: RequireActor
  approvals: HeldApprovals
}

export const openBatchDetails = ({ db, scope, writeAs, requireActor, approvals }: BatchDetailsDeps) => {
  const requireStockActor = async (): Promise<void> => {
    const { staff, permissions } = await requireActor(db)
    if (permissions.has('receiveStock') || permissions.has('approveStockChanges')) return
    refuse('notPermitted', `${staff.name} can't see the stock's Batches.`)
  }

  return {
    requireStockActor,
    checkCorrection: (async (trx, asked) =>
      (await checkBatchCorrection(trx, scope, asked)).request) satisfies CheckAction<'batchCorrection'>,

    commands: {
      addBatchExpiry: async (added: { batchId: string; expiry: string }) => {
        const expiry = requiredExpiry(added.expiry)
        await writeAs('receiveStock', async (trx, add, { staff }) => {
          const { batchId, stockItemId, batchNumber, expiry: known } = await readBatch(trx, scope, added.batchId)
          if (known !== null) refuse('expiryKnown', 'This Batch has an expiry already: a manager corrects it.')
          await add('batchExpiryAdded', { stockItemId, batchId, batchNumber, expiry, by: staff.staffMemberId })
        })
        return { expiry }
      },

      correctBatch: async (correction: Correction & { approvalId: string }) => {
        await approvals.spending(takeApproval =>
          writeAs(null, async (trx, add) => {
            const { request, batch } = await checkBatchCorrection(trx, scope, correction)
            const approval = takeApproval(correction.approvalId, request)
            const { batchId, stockItemId, batchNumber, expiry } = batch
            await add('batchCorrected', {
              stockItemId,
              batchId,
              ...(request.batchNumber !== null && request.batchNumber !== batchNumber
                ? { batchNumber: request.batchNumber }
                : {}),
              ...(request.expiry !== null && request.expiry !== expiry ? { expiry: request.expiry } : {}),
              previous: { batchNumber, expiry },
              approval,
            })
          }),
        )
        return {}
      },
    },

    queries: {
      /** Refuses what `correctBatch` would refuse, so that nobody is asked to approve it in vain. */
      batchCorrectionCheck: async (correction: Correction): Promise<null> => {
        await requireStockActor()
        await checkBatchCorrection(db, scope, correction)
        return null
      },

      batchHistory: async (asked: { batchId: string }): Promise<BatchHistory> => {
        await requireStockActor()
        const { batchId, stockItemId, batchNumber, expiry } = await readBatch(db, scope, asked.batchId)
        const staffNames = await readStaffNames(db, scope.businessId)
        const entries = (await changesOf(db, { batchId })).map(loggedEntryOf)
        const changes = entries.map(({ id: entryId, type, correctedTime: at, payload }): BatchChangeView => {
          const change =
            type === 'batchCorrected' ? corrected(payload as BatchCorrected) : expiryAdded(payload as BatchExpiryAdded)
          const { approval, ...told } = change
          const staffName = staffNames.get(change.staffMemberId) ?? null
          return { entryId, at, ...told, staffName, approval: approval && approvalView(approval, staffNames) }
        })
        return { batchId, stockItemId, batchNumber, expiry, changes }
      },
    },
  }
}

const expiryAdded = ({ expiry, by }: BatchExpiryAdded) => ({
  entryType: 'batchExpiryAdded' as const,
  batchNumber: null,
  expiry: { from: null, to: expiry },
  staffMemberId: by,
  approval: null,
})

const corrected = ({ batchNumber, expiry, previous, approval }: BatchCorrected) => ({
  entryType: 'batchCorrected' as const,
  batchNumber: batchNumber === undefined ? null : { from: previous.batchNumber, to: batchNumber },
  expiry: expiry === undefined ? null : { from: previous.expiry, to: expiry },
  staffMemberId: approval.requestedBy,
  approval,
})

/** Reads the expiry printed on a pack: a date, or a month and year, which is good until the month's last day. */
export const readExpiry = (value: unknown): string | null => {
  if (value === undefined || value === null || value === '') return null
  if (isCalendarDate(value)) return value
  if (typeof value !== 'string' || !isCalendarDate(`${value}-01`)) {
    return refuse('invalidBatch', 'An expiry is a date (YYYY-MM-DD), a month and year (YYYY-MM), or left out.')
  }
  return lastOfMonth(value)
}

const requiredExpiry = (value: unknown): string =>
  readExpiry(value) ?? refuse('invalidBatch', 'Give the expiry printed on the pack: a date, or a month and year.')

export const readBatch = async (db: Db, { pharmacyId }: Scope, batchId: unknown): Promise<BatchOnRecord> => {
  const batch = typeof batchId === 'string' && (await batchHere.first(db, { batchId, pharmacyId }))
  if (!batch) return refuse('unknownBatch', `No Batch ${batchId}.`)
  return {
    batchId: batch.id,
    stockItemId: batch.stock_item_id,
    batchNumber: batch.batch_number,
    expiry: batch.expiry,
    quantity: batch.quantity ?? 0,
  }
}

/** For every batch number that is typed in. Longer ones that are on record stay as they are. */
export const refuseLongNumber = (batchNumber: string): void => {
  if (batchNumber.length <= BATCH_NUMBER_MAX) return
  refuse('invalidBatch', `A batch number is at most ${BATCH_NUMBER_MAX} characters.`)
}

type BatchCorrection = Extract<ProtectedAction, { kind: 'batchCorrection' }>

/** Refuses a correction that can't be made. Answers it as the action to approve, and the batch as it is. */
const checkBatchCorrection = async (
  db: Db,
  scope: Scope,
  asked: Unchecked<Correction>,
): Promise<{ request: BatchCorrection; batch: BatchOnRecord }> => {
  const batch = await readBatch(db, scope, asked.batchId)
  const { batchId, stockItemId } = batch
  const batchNumber = typeof asked.batchNumber === 'string' ? trimmedOrNull(asked.batchNumber) : null
  if (batchNumber === null && batch.batchNumber !== null) {
    refuse('invalidBatch', "A batch number can't be taken away.")
  }
  if (batchNumber !== null && batchNumber !== batch.batchNumber) refuseLongNumber(batchNumber)
  const expiry = asked.expiry === undefined || asked.expiry === null ? null : requiredExpiry(asked.expiry)
  if (expiry === null && batch.expiry !== null) refuse('invalidBatch', "An expiry can't be taken away.")
  if (batchNumber === batch.batchNumber && expiry === batch.expiry) {
    refuse('nothingToCorrect', 'That is what the Batch says already.')
  }
  if (batchNumber !== null && batchNumber !== batch.batchNumber) {
    const folded = batchNumber.toLocaleLowerCase('en')
    const others = (await numbersOf(db, { stockItemId })).filter(({ id }) => id !== batchId)
    if (others.some(({ batch_number }) => batch_number?.toLocaleLowerCase('en') === folded)) {
      refuse('batchNumberTaken', `Another Batch of this Stock Item is numbered ${batchNumber}.`)
    }
  }
  return { request: { kind: 'batchCorrection', batchId, batchNumber, expiry }, batch }
}

const batchHere = prepared((db, p: { batchId: string; pharmacyId: string }) =>
  db
    .selectFrom('batches as batch')
    .innerJoin('stock_items as item', 'item.id', 'batch.stock_item_id')
    .leftJoin('batch_quantities as held', join =>
      join.onRef('held.batch_id', '=', 'batch.id').onRef('held.stock_item_id', '=', 'batch.stock_item_id'),
    )
    .select(['batch.id', 'batch.stock_item_id', 'batch.batch_number', 'batch.expiry', 'held.quantity'])
    .where('batch.id', '=', p.batchId)
    .where('item.pharmacy_id', '=', p.pharmacyId),
)

const numbersOf = prepared((db, p: { stockItemId: string }) =>
  db.selectFrom('batches').select(['id', 'batch_number']).where('stock_item_id', '=', p.stockItemId),
)

const changesOf = prepared((db, p: { batchId: string }) =>
  db
    .selectFrom('batch_changes as change')
    .innerJoin('entries', 'entries.id', 'change.entry_id')
    .selectAll('entries')
    .where('change.batch_id', '=', p.batchId)
    .orderBy('change.position'),
)
