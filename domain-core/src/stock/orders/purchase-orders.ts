/**
 * A purchase order is what the pharmacy asks a supplier to send. It is never changed, and moves neither stock nor what is owed:
 * only a delivery does.
 *
 * Each PC numbers its own orders, under its own letters.
 */
import { sql } from 'kysely'
import { type PackLevel, packLevelNamed, samePackLevel } from '../../catalogue/pack-levels/pack-levels.ts'
import { type ProductRecord, readProducts } from '../../catalogue/products.ts'
import { prepared } from '../../database/prepared.ts'
import { bigint, index, integer, orNull, type Row, table, text } from '../../database/table.ts'
import type { Db } from '../../database/tables.ts'
import { newestOf } from '../../log/reads.ts'
import type { RequireActor, WriteAs } from '../../people/actor.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, isCount, isText, listOf, orNone } from '../../projections/payload-fields.ts'
import { isQuantity } from '../../vocabulary/ceilings.ts'
import { isPlainId, isWholeNumber, type Unchecked, writtenOrNone } from '../../vocabulary/checks.ts'
import {
  HISTORY_ORDERS,
  type ListPage,
  optionalText,
  pageSize,
  readChoice,
  textWords,
  wordsToFind,
} from '../../vocabulary/lists.ts'
import { countRows, type Keyset, keysetPage, keysetSelect, likePattern, textKey } from '../../vocabulary/paging.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { PURCHASE_ORDER_LINES_MAX, PURCHASE_ORDER_NOTE_MAX } from '../suppliers/supplier-rules.ts'
import { findSupplier, SUPPLIER_PERMISSION } from '../suppliers/suppliers.ts'

/** An order as it was sent: later changes of the supplier or the products leave it alone. */
export const purchaseOrders = table(
  'purchase_orders',
  {
    id: text,
    pharmacy_id: text,
    device_id: text,
    number: text,
    supplier_id: text,
    supplier_name: text,
    line_count: integer,
    note: orNull(text),
    staff_member_id: text,
    created_at: bigint,
    position: text,
    /** For the search: the whole number in lower case, then its words and those of the lines. */
    search: text,
    /** As JSON. The last column, since it is by far the longest, and a list doesn't read it. */
    lines: text,
  },
  ['id'],
  { indexes: [index('purchase_orders_position', ['pharmacy_id', 'position', 'id'])] },
)

export interface PurchaseOrderLine {
  productId: string
  name: string
  strength: string | null
  /** As the product spells it. */
  packLevel: string
  baseUnitsPerPack: number
  baseUnit: string
  /** In packs. */
  quantity: number
}

export interface PurchaseOrderCreated {
  purchaseOrderId: string
  /** Counts the orders of its PC. */
  sequence: number
  number: string
  supplierId: string
  supplierName: string
  lines: PurchaseOrderLine[]
  note: string | null
  by: string
}

export interface NewPurchaseOrderLine {
  productId: string
  packLevel: string
  quantity: number
}

export interface NewPurchaseOrder {
  /** Made by the form: sent again under the same id, it is made once. */
  purchaseOrderId?: string
  supplierId: string
  lines: NewPurchaseOrderLine[]
  note?: string | null
}

export interface PurchaseOrderRow {
  purchaseOrderId: string
  number: string
  supplierId: string
  /** The supplier's name as it is now. */
  supplierName: string
  createdAt: number
  lineCount: number
  staffName: string | null
}

export interface PurchaseOrderView extends Omit<PurchaseOrderRow, 'lineCount'> {
  supplierPhone: string | null
  note: string | null
  lines: PurchaseOrderLine[]
}

export interface PurchaseOrdersQuestion {
  order?: (typeof HISTORY_ORDERS)[number] | null
  supplierId?: string | null
  text?: string | null
  limit?: number
  after?: string | null
}

export interface PurchaseOrdersDeps {
  db: Db
  scope: Scope
  device: { id: string; receiptPrefix: string }
  ids: { next(): string }
  writeAs: WriteAs
  requireActor: RequireActor
}

export const openPurchaseOrders = ({ db, scope, device, ids, writeAs, requireActor }: PurchaseOrdersDeps) => {
  const { pharmacyId } = scope

  return {
    commands: {
      createPurchaseOrder: async (asked: NewPurchaseOrder) => {
        const { lines: wanted } = asked
        if (!Array.isArray(wanted) || wanted.length === 0 || wanted.length > PURCHASE_ORDER_LINES_MAX) {
          refuse('invalidPurchaseOrder', `A Purchase Order lists 1 to ${PURCHASE_ORDER_LINES_MAX} Products.`)
        }
        const note = orderNote(asked.note)
        const purchaseOrderId = asked.purchaseOrderId ?? ids.next()
        if (!isPlainId(purchaseOrderId)) {
          refuse('invalidPurchaseOrder', "A Purchase Order's id is a text without blanks.")
        }
        return writeAs(SUPPLIER_PERMISSION, async (trx, add, { staff }) => {
          const made = await orderOf.first(trx, { pharmacy: pharmacyId, id: purchaseOrderId })
          if (made) {
            const { supplierId, lines, number } = made
            if (supplierId !== asked.supplierId || made.note !== note || !areSameLines(JSON.parse(lines), wanted)) {
              refuse('purchaseOrderMade', 'That Purchase Order is made already, with something else in it.')
            }
            return { purchaseOrderId, number }
          }
          const { supplierId, name: supplierName } = await findSupplier(trx, pharmacyId, asked.supplierId)
          const products = await readProducts(
            trx,
            scope,
            wanted.map(line => line?.productId),
          )
          const lines = wanted.map(line => orderLine(line ?? {}, products))
          const sequence = ((await newestOrder(trx, device.id))?.sequence ?? 0) + 1
          const number = `${device.receiptPrefix}-P${String(sequence).padStart(6, '0')}`
          const order = { purchaseOrderId, sequence, number, supplierId, supplierName, lines, note }
          await add('purchaseOrderCreated', { ...order, by: staff.staffMemberId })
          return { purchaseOrderId, number }
        })
      },
    },

    queries: {
      purchaseOrders: async (question: PurchaseOrdersQuestion): Promise<ListPage<PurchaseOrderRow>> => {
        await requireActor(db, SUPPLIER_PERMISSION)
        const order = readChoice(HISTORY_ORDERS, question.order, 'newest', 'order of Purchase Orders')
        const supplierId = optionalText(question.supplierId, 'A Supplier')
        const words = wordsToFind(textWords(optionalText(question.text, 'Words')))
        const limit = pageSize(question.limit)

        let matching = ordersOf(db, pharmacyId)
        if (supplierId !== null) matching = matching.where('supplier_id', '=', supplierId)
        for (const word of words) {
          matching = matching.where(({ eb, or }) =>
            or([
              eb('purchase_orders.search', 'like', likePattern('%', word)),
              eb('supplier.search', 'like', likePattern('% ', word)),
            ]),
          )
        }
        const rows = await keysetSelect(matching, BY_POSITION[order], question.after, limit).execute()
        return keysetPage(
          rows,
          limit,
          ({ position, purchaseOrderId }) => [position, purchaseOrderId],
          ({ position: _, ...row }): PurchaseOrderRow => row,
          await countRows(matching),
        )
      },

      purchaseOrder: async ({ purchaseOrderId }: { purchaseOrderId: string }): Promise<PurchaseOrderView> => {
        await requireActor(db, SUPPLIER_PERMISSION)
        const row =
          typeof purchaseOrderId === 'string' &&
          (await orderOf.first(db, { pharmacy: pharmacyId, id: purchaseOrderId }))
        if (!row) return refuse('unknownPurchaseOrder', `No Purchase Order ${purchaseOrderId}.`)
        const { position: _, lineCount: __, lines, ...order } = row
        return { ...order, lines: JSON.parse(lines) }
      },
    },
  }
}

/** Anything that isn't text counts as no note. */
const orderNote = (note: unknown): string | null =>
  writtenOrNone(
    typeof note === 'string' ? note : null,
    text => text.length <= PURCHASE_ORDER_NOTE_MAX,
    'invalidPurchaseOrder',
    `A note is at most ${PURCHASE_ORDER_NOTE_MAX} characters.`,
  )

const areSameLines = (made: readonly PurchaseOrderLine[], asked: readonly NewPurchaseOrderLine[]): boolean =>
  made.length === asked.length &&
  made.every(({ productId, packLevel, quantity }, place) => {
    const again = asked[place]
    return (
      again?.productId === productId && again.quantity === quantity && samePackLevel(String(again.packLevel), packLevel)
    )
  })

const newestOrder = newestOf<PurchaseOrderCreated>('purchaseOrderCreated')

const orderLine = (
  { productId, packLevel, quantity }: Unchecked<NewPurchaseOrderLine>,
  products: ReadonlyMap<unknown, ProductRecord>,
): PurchaseOrderLine => {
  if (!isWholeNumber(quantity, 1)) return refuse('invalidQuantity', 'Quantities are whole numbers above zero.')
  if (!isQuantity(quantity)) {
    return refuse('invalidQuantity', 'That is more than a Purchase Order can ask for: look at the quantity again.')
  }
  const product = products.get(productId)
  if (!product) return refuse('unknownProduct', `No Product ${productId}.`)
  const level: PackLevel | undefined =
    typeof packLevel === 'string' ? packLevelNamed(product.packLevels, packLevel) : undefined
  if (!level) return refuse('unknownPackLevel', `The Product has no Pack Level "${packLevel}".`)
  return {
    productId: product.productId,
    name: product.name,
    strength: product.strength,
    packLevel: level.name,
    baseUnitsPerPack: level.baseUnits,
    baseUnit: product.baseUnit,
    quantity,
  }
}

const ordersOf = (db: Db, pharmacyId: string) =>
  db
    .selectFrom('purchase_orders')
    .leftJoin('suppliers as supplier', 'supplier.id', 'supplier_id')
    .leftJoin('staff_members as maker', 'maker.id', 'staff_member_id')
    .select([
      'purchase_orders.id as purchaseOrderId',
      'number',
      'supplier_id as supplierId',
      'created_at as createdAt',
      'line_count as lineCount',
      'maker.name as staffName',
      'purchase_orders.position',
    ])
    .select(({ fn }) => fn.coalesce('supplier.name', 'supplier_name').as('supplierName'))
    .where('purchase_orders.pharmacy_id', '=', pharmacyId)

const orderOf = prepared((db, p: { pharmacy: string; id: string }) =>
  ordersOf(db, p.pharmacy)
    .select(['supplier.phone as supplierPhone', 'note', 'lines'])
    .where('purchase_orders.id', '=', p.id),
)

const place = [textKey(sql.ref('purchase_orders.position')), textKey(sql.ref('purchase_orders.id'))]

const BY_POSITION: Record<(typeof HISTORY_ORDERS)[number], Keyset> = {
  newest: { direction: 'desc', keys: place },
  oldest: { direction: 'asc', keys: place },
}

const insertOrder = prepared((db, row: Row<typeof purchaseOrders>) => db.insertInto('purchase_orders').values(row))

const orderWithId = prepared((db, p: { id: string }) =>
  db.selectFrom('purchase_orders').select('position').where('id', '=', p.id),
)

const deleteOrder = prepared((db, p: { id: string }) => db.deleteFrom('purchase_orders').where('id', '=', p.id))

export const purchaseOrderEntries = {
  purchaseOrderCreated: entryType<PurchaseOrderCreated>({
    version: 1,
    carries: fields<PurchaseOrderCreated>({
      purchaseOrderId: isText,
      sequence: isCount,
      number: isText,
      supplierId: isText,
      supplierName: isText,
      lines: listOf(
        fields<PurchaseOrderLine>({
          productId: isText,
          name: isText,
          strength: orNone(isText),
          packLevel: isText,
          baseUnitsPerPack: isCount,
          baseUnit: isText,
          quantity: isQuantity,
        }),
      ),
      note: orNone(isText),
      by: isText,
    }),
    needs: SUPPLIER_PERMISSION,
    activity: ({ by, number, supplierName }) => ({
      activityType: 'supplier',
      staffMemberId: by,
      subject: number,
      note: supplierName,
    }),
    apply: async (trx, { pharmacyId, deviceId, correctedTime, payload }, position) => {
      const { number, lines } = payload
      const words = [number, ...lines.flatMap(({ name, strength }) => [name, strength])].flatMap(textWords)
      await insertOrder(trx, {
        id: payload.purchaseOrderId,
        pharmacy_id: pharmacyId,
        device_id: deviceId,
        number,
        supplier_id: payload.supplierId,
        supplier_name: payload.supplierName,
        line_count: lines.length,
        note: payload.note,
        staff_member_id: payload.by,
        created_at: correctedTime,
        position,
        search: ` ${[number.toLocaleLowerCase('en'), ...words].join(' ')}`,
        lines: JSON.stringify(lines),
      })
    },
    copies: {
      takenAt: async (trx, { payload: { purchaseOrderId: id } }) =>
        (await orderWithId.first(trx, { id }))?.position ?? null,
      takeBack: async (trx, { payload: { purchaseOrderId: id } }) => {
        await deleteOrder(trx, { id })
      },
    },
  }),
}
