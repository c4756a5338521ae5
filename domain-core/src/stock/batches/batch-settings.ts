/**
 * Changes of a batch's number and expiry. Both are typed off a pack in a hurry, and any PC may put them right. Of changes that
 * were made on PCs apart, the one made last stands.
 */
import { prepared } from '../../database/prepared.ts'
import { latestStands, put } from '../../database/standing.ts'
import { index, type Row, table, text } from '../../database/table.ts'
import type { Transaction } from '../../database/tables.ts'
import type { Entry } from '../../log/entry.ts'
import { entryType, type TakenOver } from '../../projections/entry-type.ts'
import { fields, isText, maybe, orNone } from '../../projections/payload-fields.ts'
import type { SettingKind } from '../../projections/setting-kind.ts'
import { type Approval, approvalFacts, approvalLine, isApproval } from '../../selling/approvals/approval.ts'
import { isCalendarDate } from '../../vocabulary/calendar.ts'

/** The change that stands for each detail. It may come to this PC before its batch does. */
export const batchSettings = table('batch_settings', { batch_id: text, field: text, value: text, set_at: text }, [
  'batch_id',
  'field',
])

/** The entries that changed a batch's details, for its history. */
export const batchChanges = table('batch_changes', { entry_id: text, batch_id: text, position: text }, ['entry_id'], {
  indexes: [index('batch_changes_batch', ['batch_id', 'position'])],
})

export interface BatchExpiryAdded {
  stockItemId: string
  batchId: string
  /** The number that the batch had then. This entry doesn't change it. */
  batchNumber: string | null
  expiry: string
  by: string
}

/** `batchNumber` and `expiry` are there only if they change. */
export interface BatchCorrected {
  stockItemId: string
  batchId: string
  batchNumber?: string
  expiry?: string
  previous: { batchNumber: string | null; expiry: string | null }
  approval: Approval
}

const BATCH_FIELDS = ['batchNumber', 'expiry'] as const

export const batchDetailEntries = {
  batchExpiryAdded: entryType<BatchExpiryAdded>({
    version: 2,
    carries: fields<BatchExpiryAdded>({
      stockItemId: isText,
      batchId: isText,
      batchNumber: orNone(isText),
      expiry: isCalendarDate,
      by: isText,
    }),
    needs: 'receiveStock',
    settings: { kind: 'batch', id: ({ batchId }) => batchId, fields: ['expiry'] },
    activity: ({ by, stockItemId, batchNumber }) => ({
      activityType: 'stock',
      staffMemberId: by,
      goodsId: stockItemId,
      batchNumber,
    }),
    apply: (trx, entry, position) => changeBatch(trx, entry, position, { expiry: entry.payload.expiry }),
  }),

  batchCorrected: entryType<BatchCorrected>({
    version: 2,
    carries: fields<BatchCorrected>({
      stockItemId: isText,
      batchId: isText,
      batchNumber: maybe(isText),
      expiry: maybe(isCalendarDate),
      previous: fields<BatchCorrected['previous']>({ batchNumber: orNone(isText), expiry: orNone(isText) }),
      approval: isApproval,
    }),
    needs: 'receiveStock',
    exception: ({ payload: { approval, stockItemId, batchNumber, previous } }) => ({
      kind: 'batchCorrection',
      ...approvalFacts(approval),
      stockItemId,
      batchNumber: batchNumber ?? previous.batchNumber,
    }),
    settings: { kind: 'batch', id: ({ batchId }) => batchId },
    activity: ({ approval, stockItemId, batchNumber, previous }) => ({
      activityType: 'stock',
      ...approvalLine(approval),
      goodsId: stockItemId,
      batchNumber: batchNumber ?? previous.batchNumber,
    }),
    apply: (trx, entry, position) => changeBatch(trx, entry, position, entry.payload),
  }),
}

/**
 * Answers the batch's stock item, to be worked out anew: the batch may have expired by its new expiry, or be sold sooner or
 * later than others.
 */
const changeBatch = async (
  trx: Transaction,
  { id, payload: { batchId } }: Entry<{ batchId: string }>,
  position: string,
  changed: { readonly [Field in (typeof BATCH_FIELDS)[number]]?: string },
): Promise<TakenOver> => {
  await addToHistory(trx, { entry_id: id, batch_id: batchId, position })
  for (const field of BATCH_FIELDS) {
    if (changed[field] === undefined) continue
    await setDetail(trx, { batch_id: batchId, field, value: JSON.stringify(changed[field]), set_at: position })
  }
  await syncBatch(trx, batchId)
  const batch = await batchOf.first(trx, { batchId })
  return { stockItemIds: batch ? [batch.stock_item_id] : [] }
}

/** Writes the changes that stand into the batch, if it has come to this PC already. */
export const syncBatch = async (trx: Transaction, batchId: string): Promise<void> => {
  for (const { field, value } of await detailsOf(trx, { batchId })) {
    await (field === 'expiry' ? setExpiry : setNumber)(trx, { batchId, to: JSON.parse(value) })
  }
}

export const batchSettingKind: SettingKind = {
  fields: BATCH_FIELDS,
  stand: async (trx, batchId, field, { value, position }) => {
    await standDetail(trx, { batch_id: batchId, field, value, set_at: position })
    await syncBatch(trx, batchId)
  },
  known: { by: 'name', read: async (trx, batchId) => (await batchOf.first(trx, { batchId }))?.batch_number ?? null },
}

const setDetail = latestStands(batchSettings, 'set_at')
const standDetail = put(batchSettings)

const addToHistory = prepared((db, row: Row<typeof batchChanges>) => db.insertInto('batch_changes').values(row))

const detailsOf = prepared((db, p: { batchId: string }) =>
  db.selectFrom('batch_settings').select(['field', 'value']).where('batch_id', '=', p.batchId),
)

const batchOf = prepared((db, p: { batchId: string }) =>
  db.selectFrom('batches').select(['stock_item_id', 'batch_number']).where('id', '=', p.batchId),
)

const setNumber = prepared((db, p: { batchId: string; to: string }) =>
  db.updateTable('batches').set({ batch_number: p.to }).where('id', '=', p.batchId),
)

const setExpiry = prepared((db, p: { batchId: string; to: string }) =>
  db.updateTable('batches').set({ expiry: p.to }).where('id', '=', p.batchId),
)
