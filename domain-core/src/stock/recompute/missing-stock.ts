/**
 * Flags sales that took a counted stock item below zero. If the sale's own PC saw that, it has recorded it, and that stands. If
 * other PCs had sold the rest meanwhile, it is found here.
 */
import { sql } from 'kysely'
import { prepared } from '../../database/prepared.ts'
import type { Transaction } from '../../database/tables.ts'
import type { Entry } from '../../log/entry.ts'
import { flagDerived } from '../../oversight/exceptions.ts'
import { firstCountOf } from '../counts/counted-stock-items.ts'
import { isSale } from './events.ts'

interface Missed {
  stockItemId: string
  receiptNumber: string
  /** The PC that made the sale. What another PC says of it doesn't count. */
  device: string
  position: string
}

export const flagMissing = async (
  trx: Transaction,
  stockItemId: string,
  entry: Entry,
  position: string,
  missing: number,
): Promise<void> => {
  if (!isSale(entry)) return
  const counted = await firstCountOf(trx, stockItemId)
  if (counted === null || counted >= position) return
  const { saleId, receiptNumber, staffMemberId } = entry.payload
  if (await ownMissingStock.first(trx, { stockItemId, receiptNumber, device: entry.deviceId, position })) return
  await flagDerived(trx, `missing:${saleId}:${stockItemId}`, entry, position, {
    kind: 'missingStock',
    staffMemberId,
    count: missing,
    receiptNumber,
    stockItemId,
    detail: 'afterSync',
  })
}

/** What the sale's own PC recorded, right after the sale. */
const ownMissingStock = prepared((db, p: Missed) =>
  db
    .selectFrom('exceptions')
    .select('entry_id')
    .where('position', '>', p.position)
    .where('kind', '=', 'missingStock')
    .where('receipt_number', '=', p.receiptNumber)
    .where('stock_item_id', '=', p.stockItemId)
    .where('device_id', '=', p.device)
    .where('entry_id', 'not like', sql.lit('missing:%')),
)

/** Deletes what was found here, once the word of the sale's own PC has come. `position` is where that stands. */
export const unflagMissing = prepared((db, p: Missed) =>
  db
    .deleteFrom('exceptions')
    .where('position', '<', p.position)
    .where('kind', '=', 'missingStock')
    .where('receipt_number', '=', p.receiptNumber)
    .where('stock_item_id', '=', p.stockItemId)
    .where('device_id', '=', p.device)
    .where('entry_id', 'like', sql.lit('missing:%')),
)
