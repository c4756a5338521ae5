import { type RawBuilder, sql } from 'kysely'

/**
 * A condition for a query on `sales as sale`: the sale with this receipt number. No index has the number by itself, so the
 * sale's PC is looked up where returns are matched with their sale.
 */
export const salesNumbered = (pharmacyId: string, receiptNumber: string): RawBuilder<boolean> =>
  sql`(sale.receipt_number = ${receiptNumber} and sale.receipt_sequence = ${sequenceIn(receiptNumber)}
    and sale.device_id in (
      select device_id from receipt_points where pharmacy_id = ${pharmacyId} and receipt_number = ${receiptNumber}))`

const sequenceIn = (receiptNumber: string): number => {
  const sequence = Number(/\d+$/.exec(receiptNumber)?.[0])
  return Number.isSafeInteger(sequence) ? sequence : 0
}
