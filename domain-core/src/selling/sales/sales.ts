/**
 * A sale as it was made and printed. It is never changed: what is undone later stands as a void or a return.
 */
import { sql } from 'kysely'
import { prepared } from '../../database/prepared.ts'
import { bigint, index, orNull, table, text } from '../../database/table.ts'
import type { Db } from '../../database/tables.ts'
import type { WordIndex } from '../../database/words.ts'
import type { LineMedicine, PharmacistStamp } from '../../medicines/dispensing.ts'
import { isOneOf } from '../../vocabulary/lists.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Buyer, LineTax } from '../tax/tax.ts'
import type { PriceChange } from './sale-price-changes.ts'

/** Each PC numbers its receipts without gaps or repeats. Rows must never change, since the word index isn't updated then. */
export const sales = table(
  'sales',
  {
    id: text,
    pharmacy_id: text,
    device_id: text,
    staff_member_id: orNull(text),
    till_session_id: orNull(text),
    receipt_sequence: bigint,
    receipt_number: text,
    completed_at: bigint,
    currency: text,
    total: bigint,
    /** JSON list of the lines as the entry gave them, every member present. */
    lines: text,
    buyer_name: orNull(text),
    buyer_tin: orNull(text),
  },
  ['id'],
  {
    unique: [index('sales_device_receipt_sequence', ['device_id', 'receipt_sequence'])],
    indexes: [
      index('sales_till_session_time', ['till_session_id', 'completed_at', 'receipt_sequence']),
      index('sales_staff_member', ['staff_member_id'], 'staff_member_id is not null'),
      // Has the receipt number too, since searches look for a part of it in all sales.
      index('sales_pharmacy_time', ['pharmacy_id', 'completed_at', 'id', 'receipt_number', 'staff_member_id']),
      index('sales_pharmacy_total', ['pharmacy_id', 'total', 'id']),
    ],
  },
)

export const saleWords = { name: 'sale_words', of: sales, column: 'receipt_number' } as const satisfies WordIndex

/** How a line came into the basket. */
const LINE_ENTERED = ['scan', 'typed', 'tapped'] as const

export type LineEntered = (typeof LINE_ENTERED)[number]

/** A line of a sale, as the entry and `sales.lines` hold it. */
export interface SaleLine {
  stockItemId: string
  /** As the product spells it. */
  packLevel: string
  quantity: number
  baseUnitsPerPack: number
  /** How much it takes out of stock. */
  baseUnitQuantity: number
  unitPrice: number
  lineTotal: number
  /** The whole line comes out of one batch; null when none was left to pick. */
  batchId: string | null
  listPrice: number
  priceChange: PriceChange | null
  entered: LineEntered | null
  medicine: LineMedicine | null
  /** Written for every line, whether or not the pharmacy charges tax. */
  tax: LineTax | null
}

/** A line as a sale's entry has it. Early entries lack the other fields. */
export type RecordedSaleLine = Pick<
  SaleLine,
  'stockItemId' | 'packLevel' | 'quantity' | 'baseUnitsPerPack' | 'baseUnitQuantity' | 'unitPrice' | 'lineTotal'
> &
  Partial<SaleLine>

export interface Sale {
  saleId: string
  tillSessionId?: string
  staffMemberId?: string
  receiptSequence: number
  receiptNumber: string
  currency: string
  countryPackVersion: string
  lines: RecordedSaleLine[]
  total: number
  pharmacistOnDuty?: (PharmacistStamp & { dutyId: string }) | null
  /** The stretch of time without a pharmacist on duty in which the sale was made. */
  stretchId?: string | null
  buyer?: Buyer | null
}

export const lineEnteredOf = (entered: unknown): LineEntered | null => (isOneOf(LINE_ENTERED, entered) ? entered : null)

/** Fills in the fields that lines of early entries lack. */
export const saleLineOf = (line: RecordedSaleLine): SaleLine => ({
  stockItemId: line.stockItemId,
  packLevel: line.packLevel,
  quantity: line.quantity,
  baseUnitsPerPack: line.baseUnitsPerPack,
  baseUnitQuantity: line.baseUnitQuantity,
  unitPrice: line.unitPrice,
  lineTotal: line.lineTotal,
  batchId: line.batchId ?? null,
  listPrice: line.listPrice ?? line.unitPrice,
  priceChange: line.priceChange ?? null,
  entered: lineEnteredOf(line.entered),
  medicine: line.medicine ?? null,
  tax: line.tax ?? null,
})

const saleOf = prepared((db, p: { pharmacyId: string; id: string }) =>
  db.selectFrom('sales').selectAll().where('id', '=', p.id).where('pharmacy_id', '=', p.pharmacyId),
)

export const readSale = async (db: Db, pharmacyId: string, id: string) => {
  const sale = await saleOf.first(db, { pharmacyId, id })
  return sale ? { ...sale, lines: JSON.parse(sale.lines) as SaleLine[] } : null
}

export const findSale = async (db: Db, pharmacyId: string, saleId: unknown) =>
  (typeof saleId === 'string' ? await readSale(db, pharmacyId, saleId) : null) ??
  refuse('unknownSale', `No Sale ${saleId}.`)

const newestReceipt = prepared((db, p: { device: string }) =>
  db
    .selectFrom('sales')
    .select('receipt_number')
    .where('device_id', '=', p.device)
    .orderBy('receipt_sequence', 'desc')
    .limit(sql.lit(1)),
)

/** The letters before a PC's receipt numbers; null for a PC that has sold nothing. */
export const readReceiptPrefix = async (db: Db, deviceId: string): Promise<string | null> =>
  (await newestReceipt.first(db, { device: deviceId }))?.receipt_number.replace(/-?\d+$/, '') || null
