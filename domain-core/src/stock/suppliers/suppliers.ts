/**
 * The wholesalers that a pharmacy buys from. Each belongs to the pharmacy that added them, and is never removed.
 */
import { prepared } from '../../database/prepared.ts'
import { index, orNull, type Row, table, text } from '../../database/table.ts'
import type { Db } from '../../database/tables.ts'
import { asAdded } from '../../log/position.ts'
import { formId } from '../../log/sent-again.ts'
import type { WriteAs } from '../../people/actor.ts'
import { contactName, contactPhone, contactsOf } from '../../people/contacts.ts'
import { nameColumns } from '../../people/names.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, isText, maybe, orNone } from '../../projections/payload-fields.ts'
import { writtenOrNone } from '../../vocabulary/checks.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { SUPPLIER_NAME_MAX, SUPPLIER_NOTES_MAX, SUPPLIER_PHONE_MAX } from './supplier-rules.ts'

/**
 * The row holds the details as they stand, next to a sort name and search text made from the name.
 * The index serves lists of one pharmacy's suppliers in the order of their names.
 */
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

/** The value that stands for each detail. It may come to this PC before the entry that adds the supplier. */
export const supplierSettings = table(
  'supplier_settings',
  { supplier_id: text, field: text, value: text, set_at: text },
  ['supplier_id', 'field'],
)

interface Details {
  name: string
  phone: string | null
  notes: string | null
}

/**
 * Carries all the details, so the supplier can be built from this entry alone.
 */
export interface SupplierAdded extends Details {
  supplierId: string
  homePharmacyId: string
  by: string
}

/** Only what was changed is there. */
export interface SupplierChanged extends Partial<Details> {
  supplierId: string
  /** As the supplier is called after the change. */
  supplierName: string
  by: string
}

/**
 * The shared rules for contacts, set up for suppliers: what is typed goes through these checks,
 * the newest value of each detail is kept in the settings table, and the suppliers table holds the
 * result. Names are unique, and a taken one is refused as supplierNameTaken.
 */
const contacts = contactsOf<Details>({
  unique: { called: 'Supplier', taken: 'supplierNameTaken' },
  rows: suppliers,
  settings: supplierSettings,
  checks: {
    name: typed => contactName(typed, 'invalidSupplier', 'A Supplier', SUPPLIER_NAME_MAX),
    phone: typed => contactPhone(typed, 'invalidSupplier', SUPPLIER_PHONE_MAX),
    notes: typed =>
      writtenOrNone(
        typed,
        notes => notes.length <= SUPPLIER_NOTES_MAX,
        'invalidSupplier',
        `Notes are at most ${SUPPLIER_NOTES_MAX} characters.`,
      ),
  },
  // Sort name and search text are made from the name, so they have to be written along with it
  // whenever it changes.
  columns: ({ name, phone, notes }) => ({ ...nameColumns(name), phone, notes }),
})

/** The permission to add, change and pay suppliers, and to order from them. */
export const SUPPLIER_PERMISSION = 'editStockItems'

export interface SuppliersDeps {
  scope: Scope
  ids: { next(): string }
  writeAs: WriteAs
}

/**
 * Both commands check what was typed before the write begins, and then compare it with what is
 * stored inside the write, so that the comparison and the new entry belong together.
 */
export const openSuppliers = ({ scope: { pharmacyId }, ids, writeAs }: SuppliersDeps) => ({
  commands: {
    addSupplier: async (supplier: {
      /** Made by the form: sent again under the same id, they are added once. */
      supplierId?: string
      name: string
      phone?: string | null
      notes?: string | null
    }) => {
      const details = contacts.checked(supplier)
      const supplierId = formId(supplier.supplierId, ids)
      await writeAs(SUPPLIER_PERMISSION, async (trx, add, { staff }) => {
        // A form sent again stops here without a second entry, and the caller still gets the same
        // id back.
        if (await contacts.isAddedAlready(trx, supplierId, details)) return
        await contacts.refuseTakenName(trx, pharmacyId, supplierId, details.name)
        await add('supplierAdded', { supplierId, homePharmacyId: pharmacyId, ...details, by: staff.staffMemberId })
      })
      return { supplierId }
    },

    /** What is left out stays; a phone or notes that are null or blank are cleared. */
    changeSupplier: async (asked: {
      supplierId: string
      name?: string
      phone?: string | null
      notes?: string | null
    }) => {
      // Keeps apart what was left out and what was cleared: a phone that is left out stays, while
      // null removes it.
      const given = contacts.checkedChange(asked)
      await writeAs(SUPPLIER_PERMISSION, async (trx, add, { staff }) => {
        // Looks within this pharmacy only, so a supplier of another pharmacy is refused as
        // unknown.
        const held = await findSupplier(trx, pharmacyId, asked.supplierId)
        const { supplierId } = held
        // Drops what equals the held value, so that only real changes reach the entry.
        const changed = contacts.changed(held, given)
        // Checked only if the name changes, so a new phone number does not depend on whether the
        // name is still unique.
        if (changed.name !== undefined) await contacts.refuseTakenName(trx, pharmacyId, supplierId, changed.name)
        // Saving a form without changes writes nothing to the log.
        if (Object.keys(changed).length === 0) return
        // The new name if there is one, otherwise the held one, so the activity line has a name
        // even when only the phone changed.
        const supplierName = changed.name ?? held.name
        await add('supplierChanged', { supplierId, supplierName, ...changed, by: staff.staffMemberId })
      })
      return {}
    },
  },
})

export interface SupplierView extends Details {
  supplierId: string
  /** What the pharmacy owes them, in minor units; below zero when PCs apart paid the same twice. */
  balance: number
  /**
   * Null until there has been a delivery.
   */
  lastDeliveryAt: number | null
}

/** The suppliers of a pharmacy, with what it owes each of them. */
export const suppliersOf = (db: Db, pharmacyId: string) =>
  db
    .selectFrom('suppliers')
    .leftJoin('supplier_balances as owed', join =>
      join.onRef('owed.pharmacy_id', '=', 'home_pharmacy_id').onRef('owed.supplier_id', '=', 'suppliers.id'),
    )
    .select(['suppliers.id as supplierId', 'name', 'phone', 'notes', 'last_delivery_at as lastDeliveryAt'])
    .select(({ fn, lit }) => fn.coalesce('owed.balance', lit(0)).as('balance'))
    .where('home_pharmacy_id', '=', pharmacyId)

/**
 * A supplier without a balance row is still found, because the balances are joined from the left:
 * the balance is then 0 and the last delivery null.
 */
const supplierOf = prepared((db, p: { pharmacy: string; id: string }) =>
  suppliersOf(db, p.pharmacy).where('suppliers.id', '=', p.id),
)

/** A supplier of this pharmacy as they stand now. */
export const findSupplier = async (db: Db, pharmacyId: string, supplierId: unknown): Promise<SupplierView> => {
  // An id that is not text skips the query and ends in the same refusal as an unknown one.
  const found = typeof supplierId === 'string' && (await supplierOf.first(db, { pharmacy: pharmacyId, id: supplierId }))
  return found || refuse('unknownSupplier', `No Supplier ${supplierId} here.`)
}

export const supplierEntries = {
  supplierAdded: entryType<SupplierAdded>({
    version: 1,
    carries: fields<SupplierAdded>({
      supplierId: isText,
      homePharmacyId: isText,
      name: isText,
      phone: orNone(isText),
      notes: orNone(isText),
      by: isText,
    }),
    needs: SUPPLIER_PERMISSION,
    // Names the supplier that this entry brings in. Entries of supplierChanged point to the same
    // kind and id, which lets a change that arrives first wait for its supplier.
    introduces: ({ payload: { supplierId } }) => [{ kind: 'supplier', id: supplierId }],
    activity: ({ by, name }) => ({ activityType: 'supplier', staffMemberId: by, subject: name }),
    apply: async (trx, { payload }, position) => {
      const { supplierId: id, homePharmacyId: home_pharmacy_id, name, phone, notes } = payload
      await insertSupplier(trx, { id, home_pharmacy_id, ...nameColumns(name), phone, notes })
      // Runs after the insert and goes in at asAdded(position), not at the plain position, so that
      // these first values give way to a change. That holds even if the PC that added the supplier
      // had a fast clock, or if the change came to this PC first.
      await contacts.setDetails(trx, id, payload, asAdded(position))
    },
  }),

  supplierChanged: entryType<SupplierChanged>({
    version: 2,
    carries: fields<SupplierChanged>({
      supplierId: isText,
      supplierName: isText,
      name: maybe(isText),
      phone: maybe(orNone(isText)),
      notes: maybe(orNone(isText)),
      by: isText,
    }),
    needs: SUPPLIER_PERMISSION,
    settings: { kind: 'supplier', id: ({ supplierId }) => supplierId },
    activity: ({ by, supplierName }) => ({ activityType: 'supplier', staffMemberId: by, subject: supplierName }),
    // Writes at the entry's own position, so of two changes to the same detail the position
    // decides, not the order of arrival. Details missing from the payload are left alone.
    apply: (trx, { payload }, position) => contacts.setDetails(trx, payload.supplierId, payload, position),
  }),
}

/**
 * Prepared once, with a row that must fit the columns of the table.
 */
const insertSupplier = prepared((db, row: Row<typeof suppliers>) => db.insertInto('suppliers').values(row))

export const supplierSettingKind = contacts.settingKind
