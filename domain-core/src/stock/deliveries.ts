/**
 * A delivery is stock that came in on a supplier's invoice. Each of its lines becomes a batch of its own. It is never
 * changed: a batch's number and expiry are put right on the batch, and its quantity by a count.
 */

import { packLevelNamed, samePackLevel } from '../catalogue/pack-levels/pack-levels.ts'
import type { FindStockItem } from '../catalogue/stock-items.ts'
import type { Db } from '../database/tables.ts'
import { earliestAt, entryIdAt } from '../log/position.ts'
import { readEntry } from '../log/reads.ts'
import type { RequireActor, WriteAs } from '../people/actor.ts'
import { entryType } from '../projections/entry-type.ts'
import { fields, isCount, isFlag, isText, listOf, maybe, orNone } from '../projections/payload-fields.ts'
import { isCalendarDate } from '../vocabulary/calendar.ts'
import { isPrice, isQuantity, isSum } from '../vocabulary/ceilings.ts'
import { isPlainId, isWholeNumber, type Unchecked } from '../vocabulary/checks.ts'
import { refuse } from '../vocabulary/refusal.ts'
import { refuseLongNumber } from './batches/batch-details.ts'
import { firstOriginOf, forgetBatch, makeBatch } from './batches/batches.ts'
import { recordMovement, takeBackMovements } from './stock-movements.ts'
import { applySupplierDelivery, movedAt, takeBackMovement } from './suppliers/supplier-balances.ts'
import { findSupplier } from './suppliers/suppliers.ts'

export interface DeliveryLine {
  /** The batch that the line makes. */
  batchId: string
  stockItemId: string
  /** As the product spells it. */
  packLevel: string
  quantity: number
  baseUnitsPerPack: number
  baseUnitQuantity: number
  batchNumber: string
  expiry: string
  costPerPack: number
}

/** Entries of early versions lack the optional fields. */
export interface Delivery {
  deliveryId: string
  supplierInvoiceNumber: string
  lines: DeliveryLine[]
  by?: string
  supplierId?: string | null
  supplierName?: string | null
  onCredit?: boolean
  total?: number
}

export interface NewDeliveryLine {
  stockItemId: string
  packLevel: string
  quantity: number
  batchNumber: string
  /** May be in the past. */
  expiry: string
  costPerPack: number
}

export interface NewDelivery {
  /** Made by the form: sent again under the same id, it is recorded once. */
  deliveryId?: string
  supplierInvoiceNumber: string
  lines: NewDeliveryLine[]
  supplierId?: string | null
  onCredit?: boolean
}

export interface DeliveriesDeps {
  db: Db
  ids: { next(): string }
  pharmacyId: string
  writeAs: WriteAs
  requireActor: RequireActor
  findStockItem: FindStockItem
}

export const openDeliveries = ({ db, ids, pharmacyId, writeAs, requireActor, findStockItem }: DeliveriesDeps) => ({
  commands: {
    recordDelivery: async (delivery: NewDelivery): Promise<{ deliveryId: string; batchIds: string[] }> => {
      const supplierInvoiceNumber = trimmed(delivery.supplierInvoiceNumber)
      if (!supplierInvoiceNumber) refuse('invalidDelivery', "A Delivery needs the Supplier's invoice number.")
      if (!Array.isArray(delivery.lines) || delivery.lines.length === 0) {
        refuse('invalidDelivery', 'A Delivery needs at least one line.')
      }
      const onCredit = delivery.onCredit === true
      const deliveryId = delivery.deliveryId ?? ids.next()
      if (!isPlainId(deliveryId)) refuse('invalidDelivery', "A Delivery's id is a text without blanks.")
      return writeAs('receiveStock', async (trx, add, { staff }) => {
        const recorded = await readDelivery(trx, deliveryId)
        if (recorded) {
          if (!isSameDelivery(recorded, delivery)) {
            refuse('deliveryRecorded', 'That Delivery is on record already, with something else in it.')
          }
          return { deliveryId, batchIds: batchIdsOf(recorded) }
        }
        const named = delivery.supplierId ?? null
        const supplier = named === null ? null : await findSupplier(trx, pharmacyId, named)
        if (onCredit && !supplier) refuse('invalidDelivery', 'A Delivery bought on credit names its Supplier.')

        const lines: DeliveryLine[] = []
        for (const asked of delivery.lines) {
          const { quantity, batchNumber, expiry, costPerPack } = checkedLine(asked ?? {})
          const { stockItemId, product } = await findStockItem(trx, asked.stockItemId)
          const level = packLevelNamed(product.packLevels, trimmed(asked.packLevel))
          if (!level) return refuse('unknownPackLevel', `The Product has no Pack Level "${asked.packLevel}".`)
          const { name: packLevel, baseUnits: baseUnitsPerPack } = level
          const baseUnitQuantity = quantity * baseUnitsPerPack
          if (!isSum(baseUnitQuantity)) refuse('invalidQuantity', TOO_MANY)
          // The first batch has the delivery's id, by which the delivery is found.
          const batchId = lines.length === 0 ? deliveryId : ids.next()
          const packs = { packLevel, quantity, baseUnitsPerPack, baseUnitQuantity }
          lines.push({ batchId, stockItemId, ...packs, batchNumber, expiry, costPerPack })
        }
        const total = lines.reduce((sum, line) => sum + line.quantity * line.costPerPack, 0)
        if (!isSum(total)) refuse('invalidAmount', TOO_DEAR)
        if (onCredit && total === 0) {
          refuse('invalidDelivery', 'A Delivery bought on credit needs its costs: they are what is owed.')
        }
        const by = staff.staffMemberId
        const { supplierId = null, name: supplierName = null } = supplier ?? {}
        const from = { supplierId, supplierName, supplierInvoiceNumber }
        await add('delivery', { deliveryId, ...from, lines, by, onCredit, total })
        return { deliveryId, batchIds: batchIdsOf({ lines }) }
      })
    },
  },

  queries: {
    /** For a form that was sent, but never heard whether the delivery was recorded. Null when it wasn't. */
    recordedDelivery: async ({ deliveryId }: { deliveryId: string }) => {
      await requireActor(db, 'receiveStock')
      const recorded = isPlainId(deliveryId) && (await readDelivery(db, deliveryId))
      if (!recorded) return null
      return { supplierInvoiceNumber: recorded.supplierInvoiceNumber, batchIds: batchIdsOf(recorded) }
    },
  },
})

const batchIdsOf = ({ lines }: { lines: readonly Pick<DeliveryLine, 'batchId'>[] }): string[] =>
  lines.map(({ batchId }) => batchId)

/** The delivery that was recorded under this id; null when there is none. */
const readDelivery = async (db: Db, deliveryId: string): Promise<Delivery | null> => {
  const position = await firstOriginOf(db, [deliveryId])
  const entry = position === null ? null : await readEntry(db, entryIdAt(position))
  const delivery = entry?.type === 'delivery' ? (entry.payload as Delivery) : null
  return delivery?.deliveryId === deliveryId ? delivery : null
}

const isSameDelivery = (recorded: Delivery, asked: NewDelivery): boolean =>
  recorded.supplierInvoiceNumber === trimmed(asked.supplierInvoiceNumber) &&
  recorded.supplierId === (asked.supplierId ?? null) &&
  recorded.onCredit === (asked.onCredit === true) &&
  recorded.lines.length === asked.lines.length &&
  recorded.lines.every((line, place) => {
    const again = asked.lines[place]
    return (
      again?.stockItemId === line.stockItemId &&
      samePackLevel(trimmed(again.packLevel), line.packLevel) &&
      again.quantity === line.quantity &&
      trimmed(again.batchNumber) === line.batchNumber &&
      again.expiry === line.expiry &&
      again.costPerPack === line.costPerPack
    )
  })

const TOO_MANY = 'That is more than a Delivery can hold: look at the quantity again.'
const TOO_DEAR = 'That costs more than a Delivery can: look at the costs again.'

const trimmed = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')

/** Checks what can be checked of a line without its stock item. */
const checkedLine = ({ quantity, batchNumber, expiry, costPerPack }: Unchecked<NewDeliveryLine>) => {
  if (!isWholeNumber(quantity, 1)) return refuse('invalidQuantity', 'Quantities are whole numbers above zero.')
  if (!isQuantity(quantity)) return refuse('invalidQuantity', TOO_MANY)
  const number = trimmed(batchNumber)
  if (!number) return refuse('invalidBatch', 'Every Delivery line needs a batch number.')
  refuseLongNumber(number)
  if (!isCalendarDate(expiry)) return refuse('invalidBatch', 'An expiry is a real date, written YYYY-MM-DD.')
  if (!isWholeNumber(costPerPack, 0)) {
    return refuse('invalidAmount', "A cost is a whole number of the currency's minor units, zero or more.")
  }
  if (!isPrice(costPerPack)) return refuse('invalidAmount', TOO_DEAR)
  return { quantity, batchNumber: number, expiry, costPerPack }
}

export const deliveryEntries = {
  delivery: entryType<Delivery>({
    version: 3,
    carries: fields<Delivery>({
      deliveryId: isText,
      supplierInvoiceNumber: isText,
      lines: listOf(
        fields<DeliveryLine>({
          batchId: isText,
          stockItemId: isText,
          packLevel: isText,
          quantity: isQuantity,
          baseUnitsPerPack: isCount,
          baseUnitQuantity: isSum,
          batchNumber: isText,
          expiry: isCalendarDate,
          costPerPack: isPrice,
        }),
      ),
      by: maybe(isText),
      supplierId: maybe(orNone(isText)),
      supplierName: maybe(orNone(isText)),
      onCredit: maybe(isFlag),
      total: maybe(isSum),
    }),
    needs: 'receiveStock',
    introduces: ({ payload: { lines } }) => lines.map(({ batchId }) => ({ kind: 'batch', id: batchId })),
    activity: ({ by, supplierInvoiceNumber, supplierName, onCredit, total }) => ({
      activityType: 'delivery',
      staffMemberId: by,
      subject: supplierInvoiceNumber,
      note: supplierName,
      amount: onCredit ? total : null,
    }),
    apply: async (trx, entry, position) => {
      const { id: entryId, payload } = entry
      const { deliveryId: sourceId, lines } = payload
      for (const [part, line] of lines.entries()) {
        await makeBatch(trx, { ...line, sourceId }, position)
        await recordMovement(trx, { entryId, part, position }, { ...line, baseUnits: line.baseUnitQuantity })
      }
      await applySupplierDelivery(trx, entry, position)
    },
    copies: {
      takenAt: async (trx, { payload }) =>
        earliestAt(await firstOriginOf(trx, batchIdsOf(payload)), await movedAt(trx, payload.deliveryId)),
      takeBack: async (trx, { id: entryId, pharmacyId, payload }) => {
        const { deliveryId: id, supplierId } = payload
        await takeBackMovements(trx, entryId)
        for (const batchId of batchIdsOf(payload)) await forgetBatch(trx, batchId)
        if (supplierId) await takeBackMovement(trx, { id, pharmacyId, supplierId })
      },
    },
  }),
}
