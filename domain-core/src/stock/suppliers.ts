/**
 * Suppliers, and what the pharmacy owes each of them.
 */
import { bigint, index, orNull, table, text } from '../database/table.ts'

export const suppliers = table(
  'suppliers',
  {
    id: text,
    home_pharmacy_id: text,
    name: text,
    sort_name: text,
    phone: orNull(text),
    notes: orNull(text),
    search: text,
  },
  ['id'],
  { indexes: [index('suppliers_home', ['home_pharmacy_id', 'sort_name'])] },
)

/** The latest value of each detail by position, kept also while the supplier's own entry is still on its way. */
export const supplierSettings = table(
  'supplier_settings',
  { supplier_id: text, field: text, value: text, set_at: text },
  ['supplier_id', 'field'],
)

/** What is owed is the sum of the changes. */
export const supplierMovements = table(
  'supplier_movements',
  {
    id: text,
    supplier_id: text,
    pharmacy_id: text,
    /** "creditDelivery", "paidDelivery", "payment" or "adjustment". */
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
  },
  ['id'],
  {
    indexes: [
      index('supplier_movements_supplier', ['supplier_id', 'position', 'id']),
      index('supplier_movements_pharmacy_supplier', ['pharmacy_id', 'supplier_id', 'kind', 'at', 'change']),
      index('supplier_movements_pharmacy_kind_at', ['pharmacy_id', 'kind', 'at']),
    ],
  },
)
