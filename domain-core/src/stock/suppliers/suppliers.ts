/**
 * The wholesalers that a pharmacy buys from. Each belongs to the pharmacy that added them, and is never removed.
 *
 * What their adding says of them holds until it is changed; changes made on PCs apart are settled as settings, each detail
 * by itself.
 */
import { sql } from 'kysely'
import { prepared } from '../../database/prepared.ts'
import { latestStands, put } from '../../database/standing.ts'
import { index, orNull, type Row, table, text } from '../../database/table.ts'
import type { Db, Transaction } from '../../database/tables.ts'
import { asAdded } from '../../log/position.ts'
import type { WriteAs } from '../../people/actor.ts'
import { foldedName, nameColumns } from '../../people/names.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, isText, maybe, orNone } from '../../projections/payload-fields.ts'
import type { SettingKind } from '../../projections/setting-kind.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { SUPPLIER_NAME_MAX, SUPPLIER_NOTES_MAX, SUPPLIER_PHONE_MAX } from './supplier-rules.ts'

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

/** The standing value of each detail, kept also while the supplier's own entry is still on its way. */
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

const DETAILS = ['name', 'phone', 'notes'] as const satisfies (keyof Details)[]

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

/** Of whoever adds, changes or pays suppliers, or orders from them. */
export const SUPPLIER_PERMISSION = 'editStockItems'

export interface SuppliersDeps {
  scope: Scope
  ids: { next(): string }
  writeAs: WriteAs
}

export const openSuppliers = ({ scope: { pharmacyId }, ids, writeAs }: SuppliersDeps) => ({
  commands: {
    addSupplier: async (supplier: { name: string; phone?: string | null; notes?: string | null }) => {
      const details: Details = {
        name: supplierName(supplier.name),
        phone: supplierPhone(supplier.phone),
        notes: supplierNotes(supplier.notes),
      }
      const supplierId = ids.next()
      await writeAs(SUPPLIER_PERMISSION, async (trx, add, { staff }) => {
        await refuseTakenName(trx, pharmacyId, supplierId, details.name)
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
      const given: Partial<Details> = {
        ...(asked.name === undefined ? {} : { name: supplierName(asked.name) }),
        ...(asked.phone === undefined ? {} : { phone: supplierPhone(asked.phone) }),
        ...(asked.notes === undefined ? {} : { notes: supplierNotes(asked.notes) }),
      }
      await writeAs(SUPPLIER_PERMISSION, async (trx, add, { staff }) => {
        const held = await findSupplier(trx, pharmacyId, asked.supplierId)
        const { supplierId } = held
        const changed: Partial<Details> = Object.fromEntries(
          DETAILS.filter(detail => given[detail] !== undefined && given[detail] !== held[detail]).map(detail => [
            detail,
            given[detail],
          ]),
        )
        if (changed.name !== undefined) await refuseTakenName(trx, pharmacyId, supplierId, changed.name)
        if (Object.keys(changed).length === 0) return
        const supplierName = changed.name ?? held.name
        await add('supplierChanged', { supplierId, supplierName, ...changed, by: staff.staffMemberId })
      })
      return {}
    },
  },
})

const supplierName = (value: unknown): string => {
  const name = typeof value === 'string' ? value.trim() : ''
  if (name === '' || name.length > SUPPLIER_NAME_MAX) {
    refuse('invalidSupplier', `A Supplier needs a name, up to ${SUPPLIER_NAME_MAX} characters.`)
  }
  return name
}

const PHONE = /^\+?\d[\d\s-]*$/

const supplierPhone = (value: unknown): string | null =>
  writtenOrNone(
    value,
    phone => phone.length <= SUPPLIER_PHONE_MAX && PHONE.test(phone),
    'invalidSupplier',
    'A phone number is digits, with spaces or dashes if you like.',
  )

const supplierNotes = (value: unknown): string | null =>
  writtenOrNone(
    value,
    notes => notes.length <= SUPPLIER_NOTES_MAX,
    'invalidSupplier',
    `Notes are at most ${SUPPLIER_NOTES_MAX} characters.`,
  )

/** What may be left out, without the blanks around it: null when nothing is left. */
export const writtenOrNone = (
  value: unknown,
  fits: (text: string) => boolean,
  code: string,
  sentence: string,
): string | null => {
  if (value === undefined || value === null) return null
  if (typeof value !== 'string') return refuse(code, sentence)
  const text = value.trim()
  if (text !== '' && !fits(text)) refuse(code, sentence)
  return text || null
}

const namesakeOf = prepared((db, p: { pharmacy: string; id: string; name: string }) =>
  db
    .selectFrom('suppliers')
    .select('id')
    .where('home_pharmacy_id', '=', p.pharmacy)
    .where('sort_name', '=', p.name)
    .where('id', '!=', p.id)
    .limit(sql.lit(1)),
)

const refuseTakenName = async (trx: Transaction, pharmacy: string, id: string, name: string): Promise<void> => {
  if (await namesakeOf.first(trx, { pharmacy, id, name: foldedName(name) })) {
    refuse('supplierNameTaken', `There is already a Supplier called ${name}.`)
  }
}

/** As everyone reads a supplier. */
export interface SupplierView extends Details {
  supplierId: string
  /** What the pharmacy owes them, in minor units; below zero when PCs apart paid the same twice. */
  balance: number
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

const supplierOf = prepared((db, p: { pharmacy: string; id: string }) =>
  suppliersOf(db, p.pharmacy).where('suppliers.id', '=', p.id),
)

/** A supplier of this pharmacy as they stand now. */
export const findSupplier = async (db: Db, pharmacyId: string, supplierId: unknown): Promise<SupplierView> => {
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
    introduces: ({ payload: { supplierId } }) => [{ kind: 'supplier', id: supplierId }],
    activity: ({ by, name }) => ({ activityType: 'supplier', staffMemberId: by, subject: name }),
    apply: async (trx, { payload }, position) => {
      const { supplierId: id, homePharmacyId: home_pharmacy_id, name, phone, notes } = payload
      await insertSupplier(trx, { id, home_pharmacy_id, ...nameColumns(name), phone, notes })
      await setDetails(trx, id, payload, asAdded(position))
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
    apply: (trx, { payload }, position) => setDetails(trx, payload.supplierId, payload, position),
  }),
}

const insertSupplier = prepared((db, row: Row<typeof suppliers>) => db.insertInto('suppliers').values(row))

const setDetail = latestStands(supplierSettings, 'set_at')

const setDetails = async (trx: Transaction, id: string, details: Partial<Details>, position: string): Promise<void> => {
  for (const field of DETAILS) {
    if (details[field] === undefined) continue
    await setDetail(trx, { supplier_id: id, field, value: JSON.stringify(details[field]), set_at: position })
  }
  await copyDetails(trx, id)
}

const detailsOf = prepared((db, p: { id: string }) =>
  db.selectFrom('supplier_settings').select(['field', 'value']).where('supplier_id', '=', p.id),
)

const putOnRow = prepared((db, { id, ...row }: Omit<Row<typeof suppliers>, 'home_pharmacy_id'>) =>
  db.updateTable('suppliers').set(row).where('id', '=', id),
)

/** Puts what stands onto the supplier's row, once there is one: its adding brings all of its details. */
const copyDetails = async (trx: Transaction, id: string): Promise<void> => {
  const details = await detailsOf(trx, { id })
  if (details.length < DETAILS.length) return
  const standing = new Map(details.map(({ field, value }) => [field, JSON.parse(value)]))
  const [name, phone, notes] = DETAILS.map(detail => standing.get(detail))
  await putOnRow(trx, { id, ...nameColumns(name), phone, notes })
}

const standDetail = put(supplierSettings)

const nameOf = prepared((db, p: { id: string }) => db.selectFrom('suppliers').select('name').where('id', '=', p.id))

export const supplierSettingKind: SettingKind = {
  fields: DETAILS,
  stand: async (trx, id, field, { value, position }) => {
    await standDetail(trx, { supplier_id: id, field, value, set_at: position })
    await copyDetails(trx, id)
  },
  known: { by: 'name', read: async (trx, id) => (await nameOf.first(trx, { id }))?.name ?? null },
}
