/**
 * What a sale's entry must hold, and what follows from it: it sells out of stock, and counts in whatever tells of sales.
 */
import { sql } from 'kysely'
import { recordSaleFacts } from '../../analytics/sale-facts.ts'
import { countTileSale } from '../../catalogue/tile-sales.ts'
import { prepared } from '../../database/prepared.ts'
import type { Row } from '../../database/table.ts'
import { applySaleMedicine, isLineMedicine } from '../../medicines/dispensing.ts'
import { unflagDerived } from '../../oversight/exceptions.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, type Is, isCount, isText, isWhole, listOf, maybe, orNone } from '../../projections/payload-fields.ts'
import { missingId } from '../../stock/recompute/missing-stock.ts'
import { recordMovement } from '../../stock/stock-movements.ts'
import { isChange, isPrice, isQuantity, isSum } from '../../vocabulary/ceilings.ts'
import { isApproval } from '../approvals/approval.ts'
import { recordSaleTax } from '../tax/tax-records.ts'
import { buyerOf } from './buyers.ts'
import { type PriceChange, priceChangesOf } from './sale-price-changes.ts'
import { type RecordedSaleLine, type Sale, saleLineOf, type sales } from './sales.ts'

const isNumber: Is<number> = value => typeof value === 'number'

/** What tax and buyer hold is looked at by whoever reads them. */
type CheckedLine = Omit<RecordedSaleLine, 'entered' | 'tax'>
type CheckedSale = Omit<Sale, 'lines' | 'countryPackVersion' | 'pharmacistOnDuty' | 'stretchId' | 'buyer'> & {
  lines: CheckedLine[]
}

const isRecordedLine = fields<CheckedLine>({
  stockItemId: isText,
  packLevel: isText,
  quantity: isQuantity,
  baseUnitsPerPack: isCount,
  baseUnitQuantity: isSum,
  unitPrice: isPrice,
  lineTotal: isSum,
  batchId: maybe(orNone(isText)),
  listPrice: maybe(isPrice),
  medicine: maybe(orNone(isLineMedicine)),
  priceChange: maybe(
    orNone(fields<PriceChange>({ amount: isChange, percent: orNone(isNumber), approval: isApproval })),
  ),
})

/** A counted stock item that a sale took from something, or nothing, to less than nothing. */
export interface MissingStock {
  stockItemId: string
  /** What the sale left, below zero. */
  quantity: number
  saleId: string
  receiptNumber: string
  by: string
}

const insertSale = prepared((db, row: Row<typeof sales>) => db.insertInto('sales').values(row))

export const saleEntries = {
  sale: entryType<Sale>({
    version: 6,
    carries: fields<CheckedSale>({
      saleId: isText,
      tillSessionId: maybe(isText),
      staffMemberId: maybe(isText),
      receiptSequence: isCount,
      receiptNumber: isText,
      currency: isText,
      lines: listOf(isRecordedLine),
      total: isSum,
    }),
    needs: 'sell',
    doer: ({ staffMemberId }) => staffMemberId ?? null,
    exception: ({ payload }) => priceChangesOf(payload),
    activity: ({ staffMemberId, receiptNumber, total }) => ({
      activityType: 'sale',
      staffMemberId,
      receiptNumber,
      amount: total,
    }),
    apply: async (trx, entry, position) => {
      const { id: entryId, pharmacyId, deviceId, correctedTime, payload } = entry
      const { saleId, lines, buyer } = payload
      const from = buyerOf(buyer)
      await insertSale(trx, {
        id: saleId,
        pharmacy_id: pharmacyId,
        device_id: deviceId,
        staff_member_id: payload.staffMemberId ?? null,
        till_session_id: payload.tillSessionId ?? null,
        receipt_sequence: payload.receiptSequence,
        receipt_number: payload.receiptNumber,
        completed_at: correctedTime,
        currency: payload.currency,
        total: payload.total,
        lines: JSON.stringify(lines.map(saleLineOf)),
        buyer_name: from?.name ?? null,
        buyer_tin: from?.tin ?? null,
      })
      const stockItemIds = [...new Set(lines.map(({ stockItemId }) => stockItemId))]
      await countTileSale(trx, { pharmacyId, saleId, completedAt: correctedTime, stockItemIds })
      for (const [part, { stockItemId, batchId = null, baseUnitQuantity }] of lines.entries()) {
        const place = { entryId, part, position, saleId }
        await recordMovement(trx, place, { stockItemId, batchId, baseUnits: -baseUnitQuantity })
      }
      await applySaleMedicine(trx, entry)
      await recordSaleTax(trx, entry, position)
      await recordSaleFacts(trx, entry, position)
    },
    takenAt: async (trx, { saleId }) => (await firstLineOf.first(trx, { saleId }))?.position ?? null,
  }),

  missingStock: entryType<MissingStock>({
    version: 1,
    carries: fields<MissingStock>({
      stockItemId: isText,
      quantity: isWhole,
      saleId: isText,
      receiptNumber: isText,
      by: isText,
    }),
    needs: null,
    exception: ({ payload: { stockItemId, quantity, receiptNumber, by } }) => ({
      kind: 'missingStock',
      staffMemberId: by,
      count: -quantity,
      receiptNumber,
      stockItemId,
    }),
    // Another PC may have found the same out for itself before it heard of this.
    activity: ({ by, stockItemId, receiptNumber }) => ({
      activityType: 'stockCount',
      staffMemberId: by,
      goodsId: stockItemId,
      receiptNumber,
    }),
    apply: async (trx, { payload: { saleId, stockItemId } }) => unflagDerived(trx, missingId(saleId, stockItemId)),
  }),
}

const firstLineOf = prepared((db, p: { saleId: string }) =>
  db.selectFrom('fact_sale_lines').select('position').where('sale_id', '=', p.saleId).limit(sql.lit(1)),
)
