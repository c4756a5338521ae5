/**
 * What the pharmacy owes its suppliers, and whatever moved that: deliveries bought on credit add to it, payments take off
 * it, and an approved adjustment does either. A delivery paid at once moves nothing, but is the supplier's latest.
 *
 * Nothing is checked when a movement of another PC is heard of: two PCs apart that pay the same balance leave it below zero.
 */
import { sql } from 'kysely'
import { prepared } from '../../database/prepared.ts'
import { bigint, index, orNull, type Row, table, text } from '../../database/table.ts'
import type { Transaction } from '../../database/tables.ts'
import type { Entry } from '../../log/entry.ts'
import type { CopiesOf } from '../../projections/entry-type.ts'
import type { Approval } from '../../selling/approvals/approval.ts'
import type { SUPPLIER_MOVEMENT_KINDS } from '../../vocabulary/lists.ts'
import type { Delivery } from '../deliveries.ts'

export const supplierMovements = table(
  'supplier_movements',
  {
    /** The id of the delivery, the payment or the adjustment. */
    id: text,
    supplier_id: text,
    pharmacy_id: text,
    /** One of `SUPPLIER_MOVEMENT_KINDS`. */
    kind: text,
    /** Never negative. */
    total: bigint,
    /** What it adds to the balance owed: nothing for a delivery paid at once. */
    change: bigint,
    at: bigint,
    position: text,
    invoice_number: orNull(text),
    method: orNull(text),
    reference: orNull(text),
    /** Who recorded it, or asked for an adjustment. */
    staff_member_id: orNull(text),
    approval: orNull(text),
    /** The invoice number or the reference in lower case. */
    search: text,
  },
  ['id'],
  {
    indexes: [
      index('supplier_movements_supplier', ['supplier_id', 'position', 'id']),
      index('supplier_movements_pharmacy_kind_at', ['pharmacy_id', 'kind', 'at']),
    ],
  },
)

/** The sum of a supplier's movements and the time of their latest delivery, kept with each movement. */
export const supplierBalances = table(
  'supplier_balances',
  { pharmacy_id: text, supplier_id: text, balance: bigint, last_delivery_at: orNull(bigint) },
  ['pharmacy_id', 'supplier_id'],
)

export interface SupplierMovement {
  id: string
  supplierId: string
  kind: (typeof SUPPLIER_MOVEMENT_KINDS)[number]
  total: number
  change: number
  by: string | null
  invoiceNumber?: string
  method?: string
  reference?: string | null
  approval?: Approval
}

const insertMovement = prepared((db, row: Row<typeof supplierMovements>) =>
  db.insertInto('supplier_movements').values(row),
)

const addToBalance = prepared((db, row: Row<typeof supplierBalances>) =>
  db
    .insertInto('supplier_balances')
    .values(row)
    .onConflict(conflict =>
      conflict.columns(['pharmacy_id', 'supplier_id']).doUpdateSet({
        balance: sql`supplier_balances.balance + excluded.balance`,
        last_delivery_at: sql`case when excluded.last_delivery_at > supplier_balances.last_delivery_at
          or supplier_balances.last_delivery_at is null
          then excluded.last_delivery_at else supplier_balances.last_delivery_at end`,
      }),
    ),
)

/** Records a movement, and changes the balance. For every entry that moves what is owed, and every delivery of a supplier. */
export const moveBalance = async (
  trx: Transaction,
  { pharmacyId: pharmacy_id, correctedTime: at }: Entry,
  position: string,
  movement: SupplierMovement,
): Promise<void> => {
  const { supplierId: supplier_id, kind, change, invoiceNumber = null, reference = null, approval } = movement
  await insertMovement(trx, {
    id: movement.id,
    supplier_id,
    pharmacy_id,
    kind,
    total: movement.total,
    change,
    at,
    position,
    invoice_number: invoiceNumber,
    method: movement.method ?? null,
    reference,
    staff_member_id: movement.by,
    approval: approval ? JSON.stringify(approval) : null,
    search: (invoiceNumber ?? reference ?? '').toLocaleLowerCase('en'),
  })
  const isDelivery = kind === 'creditDelivery' || kind === 'paidDelivery'
  await addToBalance(trx, { pharmacy_id, supplier_id, balance: change, last_delivery_at: isDelivery ? at : null })
}

/** Records a delivery with its supplier: what is owed for it, and when it came. Early deliveries name no supplier. */
export const applySupplierDelivery = async (
  trx: Transaction,
  entry: Entry<Delivery>,
  position: string,
): Promise<void> => {
  const { deliveryId: id, supplierInvoiceNumber: invoiceNumber, supplierId, onCredit, total = 0, by } = entry.payload
  if (!supplierId) return
  await moveBalance(trx, entry, position, {
    id,
    supplierId,
    kind: onCredit ? 'creditDelivery' : 'paidDelivery',
    total,
    change: onCredit ? total : 0,
    by: by ?? null,
    invoiceNumber,
  })
}

/** Deletes the movement of an entry that is taken back, and works out the balance anew. */
export const takeBackMovement = async (
  trx: Transaction,
  { id, ...supplier }: OneSupplier & { id: string },
): Promise<void> => {
  await deleteMovement(trx, { id })
  // The time of the latest delivery can only be found among all movements that are left.
  await forgetBalance(trx, supplier)
  await sumUpAgain(trx, supplier)
}

/** The position of the entry that made the movement with this id; null when there is none. */
export const movedAt = async (trx: Transaction, id: string): Promise<string | null> =>
  (await movementWithId.first(trx, { id }))?.position ?? null

/** The `copies` of an entry type that writes one movement, and nothing else. */
export const copiesOfMovement = <P extends { supplierId: string }>(idOf: (payload: P) => string): CopiesOf<P> => ({
  takenAt: (trx, { payload }) => movedAt(trx, idOf(payload)),
  takeBack: (trx, { pharmacyId, payload }) =>
    takeBackMovement(trx, { id: idOf(payload), pharmacyId, supplierId: payload.supplierId }),
})

const movementWithId = prepared((db, p: { id: string }) =>
  db.selectFrom('supplier_movements').select('position').where('id', '=', p.id),
)

const deleteMovement = prepared((db, p: { id: string }) => db.deleteFrom('supplier_movements').where('id', '=', p.id))

interface OneSupplier {
  pharmacyId: string
  supplierId: string
}

const forgetBalance = prepared((db, p: OneSupplier) =>
  db.deleteFrom('supplier_balances').where('pharmacy_id', '=', p.pharmacyId).where('supplier_id', '=', p.supplierId),
)

const sumUpAgain = prepared((db, p: OneSupplier) =>
  db
    .insertInto('supplier_balances')
    .columns(['pharmacy_id', 'supplier_id', 'balance', 'last_delivery_at'])
    .expression(({ selectFrom }) =>
      selectFrom('supplier_movements')
        .select(['pharmacy_id', 'supplier_id'])
        .select(({ fn }) => [
          fn.sum<number>('change').as('balance'),
          sql<number>`max(case when kind in ('creditDelivery', 'paidDelivery') then at end)`.as('last_delivery_at'),
        ])
        .where('pharmacy_id', '=', p.pharmacyId)
        .where('supplier_id', '=', p.supplierId)
        .groupBy(['pharmacy_id', 'supplier_id']),
    ),
)
