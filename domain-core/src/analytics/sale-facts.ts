/**
 * What each sold and returned line brought in, and what it had cost. Every figure about sales rests on this. A cost rate is per
 * base unit, a million times as large, so that it stays a whole number; null is a cost not known.
 */
import { prepared } from '../database/prepared.ts'
import { bigint, index, integer, orNull, type Row, table, text } from '../database/table.ts'
import type { Transaction } from '../database/tables.ts'
import type { Entry } from '../log/entry.ts'
import { byCodeUnits } from '../log/position.ts'
import type { Approval } from '../selling/approvals/approval.ts'
import { type Sale, saleLineOf } from '../selling/sales/sales.ts'

/** A voided sale keeps its lines, marked with the void that stands. */
export const factSaleLines = table(
  'fact_sale_lines',
  {
    sale_id: text,
    line: integer,
    entry_id: text,
    position: text,
    pharmacy_id: text,
    device_id: text,
    till_session_id: orNull(text),
    staff_member_id: orNull(text),
    /** The person who approved a changed price. */
    approved_by: orNull(text),
    pharmacist_id: orNull(text),
    completed_at: bigint,
    stock_item_id: text,
    batch_id: orNull(text),
    medicine_class: orNull(text),
    pack_level: text,
    quantity: bigint,
    base_units: bigint,
    list_price: bigint,
    unit_price: bigint,
    line_total: bigint,
    discount: bigint,
    cost_rate: orNull(bigint),
    cost_total: orNull(bigint),
    void_id: orNull(text),
    voided_at: orNull(bigint),
    /** "scan", "typed" or "tapped". */
    entered: orNull(text),
  },
  ['sale_id', 'line'],
  {
    // No index by stock item: its stock movements lie together, and lead to the lines.
    indexes: [
      index('fact_sale_lines_pharmacy_time', ['pharmacy_id', 'completed_at']),
      index('fact_sale_lines_voided', ['pharmacy_id', 'voided_at'], 'voided_at is not null'),
    ],
  },
)

export const factReturnLines = table(
  'fact_return_lines',
  {
    return_id: text,
    line: integer,
    entry_id: text,
    /** The part of the stock movement that put it back; null when it did not go back. */
    part: orNull(integer),
    position: text,
    pharmacy_id: text,
    device_id: text,
    staff_member_id: text,
    approved_by: text,
    returned_at: bigint,
    /** Sale and line are null for a return whose sale was not known. */
    sale_id: orNull(text),
    sale_line: orNull(integer),
    stock_item_id: text,
    batch_id: orNull(text),
    pack_level: text,
    quantity: bigint,
    base_units: bigint,
    unit_price: bigint,
    line_total: bigint,
    restock: integer,
    cost_rate: orNull(bigint),
    /** The cost that came back into stock with it. */
    cost_back: orNull(bigint),
  },
  ['return_id', 'line'],
  {
    indexes: [
      index('fact_return_lines_item_position', ['stock_item_id', 'position']),
      index('fact_return_lines_pharmacy_time', ['pharmacy_id', 'returned_at']),
      index('fact_return_lines_sale', ['sale_id', 'returned_at']),
    ],
  },
)

/**
 * Writes the lines of a sale, once its own rows and its stock movements are written. Their costs follow when the stock items'
 * costs are worked out. The movement of a line has the line's index as its part.
 */
export const recordSaleFacts = async (trx: Transaction, entry: Entry<Sale>, position: string): Promise<void> => {
  const { saleId, tillSessionId, staffMemberId, lines } = entry.payload
  if (lines.length === 0) return
  const voided = await voidOf.first(trx, { saleId })
  for (const [at, recorded] of lines.entries()) {
    const line = saleLineOf(recorded)
    await insertSaleLine(trx, {
      sale_id: saleId,
      line: at,
      entry_id: entry.id,
      position,
      pharmacy_id: entry.pharmacyId,
      device_id: entry.deviceId,
      till_session_id: tillSessionId ?? null,
      staff_member_id: staffMemberId ?? null,
      approved_by: line.priceChange?.approval.approvedBy ?? null,
      pharmacist_id: line.medicine?.pharmacist?.staffMemberId ?? null,
      completed_at: entry.correctedTime,
      stock_item_id: line.stockItemId,
      batch_id: line.batchId,
      medicine_class: line.medicine?.medicineClass ?? null,
      pack_level: line.packLevel,
      quantity: line.quantity,
      base_units: line.baseUnitQuantity,
      list_price: line.listPrice,
      unit_price: line.unitPrice,
      line_total: line.lineTotal,
      discount: line.priceChange?.amount ?? 0,
      cost_rate: null,
      cost_total: null,
      void_id: voided?.void_id ?? null,
      voided_at: voided?.voided_at ?? null,
      entered: line.entered,
    })
  }
}

/** Marks a sale's lines with the void that stands. If the sale comes to this PC only later, its lines are marked then. */
export const markSaleVoided = async (
  trx: Transaction,
  saleId: string,
  voidId: string,
  voidedAt: number,
): Promise<void> => {
  await markVoided(trx, { saleId, voidId, voidedAt })
}

/** What the entries of both kinds of returns tell. */
export interface ReturnedGoods {
  returnId: string
  /** Left out by a return whose sale was not known, as is each line's place in it. */
  saleId?: string
  lines: {
    line?: number
    stockItemId: string
    batchId?: string | null
    packLevel: string
    quantity: number
    baseUnitQuantity: number
    unitPrice: number
    lineTotal: number
    restock: boolean
  }[]
  approval: Pick<Approval, 'requestedBy' | 'approvedBy'>
}

/**
 * Writes the lines of a return. Only goods that went back into stock have stock movements: their lines are the parts, from 0.
 * Answers all stock items of the return, whose costs must be worked out anew: goods that were thrown away have a cost too.
 */
export const recordReturnFacts = async (
  trx: Transaction,
  entry: Entry<ReturnedGoods>,
  position: string,
): Promise<string[]> => {
  const { returnId, saleId, lines, approval } = entry.payload
  let parts = 0
  for (const [at, line] of lines.entries()) {
    await insertReturnLine(trx, {
      return_id: returnId,
      line: at,
      entry_id: entry.id,
      part: line.restock ? parts++ : null,
      position,
      pharmacy_id: entry.pharmacyId,
      device_id: entry.deviceId,
      staff_member_id: approval.requestedBy,
      approved_by: approval.approvedBy,
      returned_at: entry.correctedTime,
      sale_id: saleId ?? null,
      sale_line: line.line ?? null,
      stock_item_id: line.stockItemId,
      batch_id: line.batchId ?? null,
      pack_level: line.packLevel,
      quantity: line.quantity,
      base_units: line.baseUnitQuantity,
      unit_price: line.unitPrice,
      line_total: line.lineTotal,
      restock: line.restock ? 1 : 0,
      cost_rate: null,
      cost_back: null,
    })
  }
  return [...new Set(lines.map(({ stockItemId }) => stockItemId))].sort(byCodeUnits)
}

const voidOf = prepared((db, p: { saleId: string }) =>
  db.selectFrom('sale_voids').select(['void_id', 'voided_at']).where('sale_id', '=', p.saleId),
)

const insertSaleLine = prepared((db, row: Row<typeof factSaleLines>) =>
  db
    .insertInto('fact_sale_lines')
    .values(row)
    .onConflict(conflict => conflict.doNothing()),
)

const insertReturnLine = prepared((db, row: Row<typeof factReturnLines>) =>
  db
    .insertInto('fact_return_lines')
    .values(row)
    .onConflict(conflict => conflict.doNothing()),
)

/** For a sale that is taken back. */
export const forgetSaleFacts = prepared((db, p: { saleId: string }) =>
  db.deleteFrom('fact_sale_lines').where('sale_id', '=', p.saleId),
)

const markVoided = prepared((db, p: { saleId: string; voidId: string; voidedAt: number }) =>
  db.updateTable('fact_sale_lines').set({ void_id: p.voidId, voided_at: p.voidedAt }).where('sale_id', '=', p.saleId),
)
