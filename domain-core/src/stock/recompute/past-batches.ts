/**
 * The batches of a stock item as they were at a position. Only what stands before the position counts, so a PC to which a
 * correction comes late finds the same.
 */
import { prepared } from '../../database/prepared.ts'
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import type { Transaction } from '../../database/tables.ts'
import { type Made, madeOrder } from '../../oversight/made-order.ts'
import { byPickingOrder, type PickedInOrder } from '../batches/batches.ts'

export type BatchesAt = (position: string) => PickedInOrder[]

interface Correction extends Made {
  readonly subject: string
  readonly field: string
  readonly value: string
}

/** In picking order, each with the number and expiry that it showed then. */
export const readPastBatches = async (trx: Transaction, stockItemId: string): Promise<BatchesAt> => {
  const origins = await originsOf(trx, { stockItemId })
  const subjects = origins.map(({ batch_id }) => subjectOf(batch_id))
  const changes = await correctionsOf(trx, {}, subjects)
  const corrections = Map.groupBy(
    changes.map(({ device_id: deviceId, seen, ...change }): Correction => {
      return { ...change, deviceId, seen: seen === null ? null : JSON.parse(seen) }
    }),
    ({ subject }) => subject,
  )
  return position =>
    origins
      .filter(origin => origin.position <= position)
      .map(({ batch_id: batchId, batch_number, expiry }) => {
        const before = corrections.get(subjectOf(batchId))?.filter(change => change.position < position) ?? []
        const shown = (field: string, first: string | null): string | null => {
          const last = madeOrder(before.filter(change => change.field === field)).at(-1)
          return last ? JSON.parse(last.value) : first
        }
        return { batchId, batchNumber: shown('batchNumber', batch_number), expiry: shown('expiry', expiry) }
      })
      .sort(byPickingOrder)
}

const subjectOf = (batchId: string): string => `batch:${batchId}`

const originsOf = prepared((db, p: { stockItemId: string }) =>
  db
    .selectFrom('batch_origins')
    .select(['batch_id', 'position', 'batch_number', 'expiry'])
    .where('stock_item_id', '=', p.stockItemId),
)

const correctionsOf = preparedForTexts((db, _: object, subjects) =>
  db
    .selectFrom('setting_changes')
    .select(['subject', 'field', 'position', 'device_id', 'sequence', 'seen', 'value'])
    .where('subject', 'in', subjects)
    .orderBy('position'),
)
