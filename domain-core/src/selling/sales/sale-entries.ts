/** The form of a sale's entry, and the rows that follow from it: stock is taken, and figures about sales are counted. */
import { sql } from 'kysely'
import { forgetSaleFacts, recordSaleFacts } from '../../analytics/sale-facts.ts'
import { countTileSale, uncountTileSale } from '../../catalogue/tile-sales.ts'
import { prepared } from '../../database/prepared.ts'
import type { Row } from '../../database/table.ts'
import { deviceAt, END, entryIdAt, sequenceAt } from '../../log/position.ts'
import { applySaleMedicine, isLineMedicine, takeBackSaleMedicine } from '../../medicines/dispensing.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, type Is, isCount, isText, isWhole, listOf, maybe, orNone } from '../../projections/payload-fields.ts'
import { unflagMissing } from '../../stock/recompute/missing-stock.ts'
import { recordMovement, takeBackMovement } from '../../stock/stock-movements.ts'
import { isChange, isPrice, isQuantity, isSum } from '../../vocabulary/ceilings.ts'
import { isApproval } from '../approvals/approval.ts'
import { recordSaleTax, takeBackSaleTax } from '../tax/tax-records.ts'
import { buyerOf } from './buyers.ts'
import { type PriceChange, priceChangesOf } from './sale-price-changes.ts'
import { type RecordedSaleLine, type Sale, saleLineOf, type sales } from './sales.ts'

const isNumber: Is<number> = value => typeof value === 'number'

/** Without the fields that are checked where they are read, as `tax` and `buyer`. */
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

/** Recorded when a sale takes a counted stock item below zero, from zero or more. */
export interface MissingStock {
  stockItemId: string
  /** The quantity after the sale, below zero. */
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
    copies: {
      // Besides the sale's id, its receipt number may be taken, by another sale of the same PC.
      takenAt: async (trx, { deviceId, payload: { saleId, receiptSequence } }) => {
        const numbered = await saleNumbered.first(trx, { deviceId, receiptSequence })
        const taken = numbered ?? (await saleWithId.first(trx, { saleId }))
        // A sale's position stands with its lines. A sale without lines, which only a broken PC makes, has none.
        return taken ? ((await firstLineOf.first(trx, { saleId: taken.id }))?.position ?? END) : null
      },
      takeBack: async (trx, entry, position) => {
        const { id: entry_id, pharmacyId, correctedTime: completedAt, payload } = entry
        const { saleId, lines } = payload
        await forgetSale(trx, { saleId })
        const stockItemIds = [...new Set(lines.map(({ stockItemId }) => stockItemId))]
        await uncountTileSale(trx, { pharmacyId, saleId, completedAt, stockItemIds })
        for (const [part, { stockItemId, batchId = null, baseUnitQuantity }] of lines.entries()) {
          const moved = { stock_item_id: stockItemId, batch_id: batchId, base_units: -baseUnitQuantity }
          await takeBackMovement(trx, { entry_id, part, position, ...moved })
        }
        await takeBackSaleMedicine(trx, entry)
        await takeBackSaleTax(trx, entry)
        await forgetSaleFacts(trx, { saleId })
      },
      // A payment's entry takes the seller and the receipt number from its sale.
      followers: async (trx, { deviceId, sequence, payload: { saleId } }) =>
        (await paymentsOf(trx, { saleId }))
          .filter(({ position }) => deviceAt(position) === deviceId && sequenceAt(position) > sequence)
          .map(({ position }) => entryIdAt(position)),
      kept: async (trx, { id, deviceId, payload: { receiptSequence } }) => {
        const flags = { from: `unprojectable:${deviceId}:`, upTo: `unprojectable:${deviceId};` }
        const sales = await unprojectedSales(trx, { ...flags, numbered: `%"receiptSequence":${receiptSequence}%` })
        return sales
          .filter(sale => sale.id !== id && JSON.parse(sale.payload).receiptSequence === receiptSequence)
          .map(sale => sale.id)
      },
    },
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
    activity: ({ by, stockItemId, receiptNumber }) => ({
      activityType: 'stockCount',
      staffMemberId: by,
      goodsId: stockItemId,
      receiptNumber,
    }),
    // This PC may have flagged the missing stock by itself before the entry came. The entry's exception takes the place of
    // that one.
    apply: async (trx, { deviceId: device, payload: { stockItemId, receiptNumber } }, position) => {
      await unflagMissing(trx, { stockItemId, receiptNumber, device, position })
    },
  }),
}

const forgetSale = prepared((db, p: { saleId: string }) => db.deleteFrom('sales').where('id', '=', p.saleId))

const saleWithId = prepared((db, p: { saleId: string }) =>
  db.selectFrom('sales').select('id').where('id', '=', p.saleId),
)

const saleNumbered = prepared((db, p: { deviceId: string; receiptSequence: number }) =>
  db
    .selectFrom('sales')
    .select('id')
    .where('device_id', '=', p.deviceId)
    .where('receipt_sequence', '=', p.receiptSequence),
)

const paymentsOf = prepared((db, p: { saleId: string }) =>
  db.selectFrom('sale_payments').select('position').where('sale_id', '=', p.saleId).orderBy('position'),
)

/**
 * The flagged sales of a PC whose payload may have the receipt number. Only these are read, since a PC may have copied
 * thousands.
 */
const unprojectedSales = prepared((db, p: { from: string; upTo: string; numbered: string }) =>
  db
    .selectFrom('exceptions')
    .innerJoin('entries', 'entries.id', 'exceptions.subject')
    .select(['entries.id', 'entries.payload'])
    .where('exceptions.entry_id', '>', p.from)
    .where('exceptions.entry_id', '<', p.upTo)
    .where('exceptions.detail', 'like', sql.lit('sale@%'))
    .where('entries.payload', 'like', p.numbered)
    .orderBy('entries.sequence'),
)

const firstLineOf = prepared((db, p: { saleId: string }) =>
  db.selectFrom('fact_sale_lines').select('position').where('sale_id', '=', p.saleId).limit(sql.lit(1)),
)
