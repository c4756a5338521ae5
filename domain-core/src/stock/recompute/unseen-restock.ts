/**
 * An unseen return brings back goods of a sale that its PC hadn't heard of. They go into the batch that this PC would sell
 * first. Entries that come later may show that this should have been another batch: the goods are moved there, and the return's
 * lines are changed.
 */
import { prepared } from '../../database/prepared.ts'
import type { Transaction } from '../../database/tables.ts'
import { readEntry } from '../../log/reads.ts'
import { dateOfUtc } from '../../vocabulary/calendar.ts'
import { type PickedInOrder, restockBatch } from '../batches/batches.ts'
import { recordMovement, takeBackMovement } from '../stock-movements.ts'
import type { Event } from './events.ts'

export const restockAsOf = async (
  trx: Transaction,
  stockItemId: string,
  { entryId, position, movements }: Event,
  inPickingOrder: readonly PickedInOrder[],
): Promise<void> => {
  const entry = await readEntry(trx, entryId)
  if (!entry) return
  const batchId = restockBatch(inPickingOrder, dateOfUtc(entry.correctedTime))?.batchId ?? null
  for (const movement of movements.filter(({ batch_id }) => batch_id !== batchId)) {
    await takeBackMovement(trx, movement)
    movement.batch_id = batchId
    const { part, base_units: baseUnits } = movement
    await recordMovement(trx, { entryId, part, position }, { stockItemId, batchId, baseUnits })
  }
  const { returnId } = entry.payload as { returnId: string }
  const returned = await linesOfReturn.first(trx, { returnId })
  const lines: { stockItemId: string; batchId: string | null }[] = returned ? JSON.parse(returned.lines) : []
  const wrong = lines.filter(line => line.stockItemId === stockItemId && line.batchId !== batchId)
  if (wrong.length === 0) return
  for (const line of wrong) line.batchId = batchId
  await setReturnLines(trx, { returnId, lines: JSON.stringify(lines) })
}

const linesOfReturn = prepared((db, p: { returnId: string }) =>
  db.selectFrom('sale_returns').select('lines').where('id', '=', p.returnId),
)

const setReturnLines = prepared((db, p: { returnId: string; lines: string }) =>
  db.updateTable('sale_returns').set({ lines: p.lines }).where('id', '=', p.returnId),
)
