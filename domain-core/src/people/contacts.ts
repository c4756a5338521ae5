/**
 * The people and firms that a pharmacy deals with, as suppliers, patients, and customers who buy on credit. Each has a name,
 * and further details as a phone number.
 *
 * The details that somebody was added with hold until they are changed. Changes made on PCs apart are settled as settings,
 * each detail by itself.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import { latestStands, put } from '../database/standing.ts'
import type { Table } from '../database/table.ts'
import type { Transaction } from '../database/tables.ts'
import { canonicalJson } from '../log/canonical-json.ts'
import { refuseOtherwise } from '../log/sent-again.ts'
import type { SettingKind } from '../projections/setting-kind.ts'
import type { supplierSettings } from '../stock/suppliers/suppliers.ts'
import { type Unchecked, writtenOrNone } from '../vocabulary/checks.ts'
import { refuse } from '../vocabulary/refusal.ts'
import { foldedName } from './names.ts'

interface Kind<Details> {
  /**
   * Given when no two of a kind may have the same name in a pharmacy: what one of them is called, and the code of the
   * refusal.
   */
  unique?: { called: string; taken: RefusalCode }
  rows: Table
  /** The value that counts for each detail. A change may come from another PC before the entry that adds its person or firm. */
  settings: Table
  /** Answers how each detail is kept, or refuses it. People are told of changed details in this order. */
  checks: { readonly [Detail in keyof Details]: (typed: unknown) => Details[Detail] }
  columns: (details: Details) => object
}

export const contactsOf = <Details extends { name: string }>(kind: Kind<Details>) => {
  const { unique, checks, columns } = kind
  const fields = Object.keys(checks) as (keyof Details & string)[]
  // The tables of all kinds have the same columns, except for the one with the id of the person or firm.
  const rows = kind.rows.name as 'suppliers'
  const settings = kind.settings as unknown as typeof supplierSettings
  const [whose] = settings.key as ['supplier_id']

  const namesakeOf = prepared((db, p: { pharmacy: string; id: string; name: string }) =>
    db
      .selectFrom(rows)
      .select('id')
      .where('home_pharmacy_id', '=', p.pharmacy)
      .where('sort_name', '=', p.name)
      .where('id', '!=', p.id)
      .limit(sql.lit(1)),
  )
  const nameOf = prepared((db, p: { id: string }) => db.selectFrom(rows).select('name').where('id', '=', p.id))
  const putOnRow = prepared((db, { id, ...row }: { id: string }) => db.updateTable(rows).set(row).where('id', '=', id))

  const detailsOf = prepared((db, p: { id: string }) =>
    db.selectFrom(settings.name).select(['field', 'value']).where(whose, '=', p.id),
  )
  const setDetail = latestStands(settings, 'set_at')
  const standDetail = put(settings)

  /**
   * The details as they stand; null while the name is unknown, since the entry that adds it hasn't come yet. Those that an
   * earlier program didn't have are empty.
   */
  const standingOf = async (trx: Transaction, id: string): Promise<Details | null> => {
    const known = new Map((await detailsOf(trx, { id })).map(({ field, value }) => [field, JSON.parse(value)]))
    return known.has('name')
      ? (Object.fromEntries(fields.map(field => [field, known.get(field) ?? null])) as unknown as Details)
      : null
  }

  const copyToRow = async (trx: Transaction, id: string): Promise<void> => {
    const details = await standingOf(trx, id)
    if (details) await putOnRow(trx, { id, ...columns(details) })
  }

  return {
    /** For a new person: fields that are left out are empty. */
    checked: (typed: Unchecked<Details>): Details =>
      Object.fromEntries(fields.map(field => [field, checks[field](typed[field])])) as unknown as Details,

    /** For a change: fields that are left out keep their value. */
    checkedChange: (typed: Unchecked<Details>): Partial<Details> =>
      Object.fromEntries(
        fields.flatMap(field => (typed[field] === undefined ? [] : [[field, checks[field](typed[field])]])),
      ) as Partial<Details>,

    /** The fields with a new value. */
    changed: (held: Details, given: Partial<Details>): Partial<Details> =>
      Object.fromEntries(
        Object.entries(given).filter(([field, value]) => value !== held[field as keyof Details]),
      ) as Partial<Details>,

    /** Answers whether the form has been sent before. Refuses if it says something else now. */
    isAddedAlready: async (trx: Transaction, id: string, typed: Details): Promise<boolean> => {
      const standing = await standingOf(trx, id)
      return standing !== null && (canonicalJson(standing) === canonicalJson(typed) || refuseOtherwise())
    },

    refuseTakenName: async (trx: Transaction, pharmacy: string, id: string, name: string): Promise<void> => {
      if (unique && (await namesakeOf.first(trx, { pharmacy, id, name: foldedName(name) }))) {
        refuse(unique.taken, `There is already a ${unique.called} called ${name}.`)
      }
    },

    /** Writes the fields that an entry sets at its position. */
    setDetails: async (trx: Transaction, id: string, details: Partial<Details>, position: string): Promise<void> => {
      for (const field of fields) {
        if (details[field] === undefined) continue
        await setDetail(trx, { [whose]: id, field, value: JSON.stringify(details[field]), set_at: position })
      }
      await copyToRow(trx, id)
    },

    settingKind: {
      fields,
      stand: async (trx, id, field, { value, position }) => {
        await standDetail(trx, { [whose]: id, field, value, set_at: position })
        await copyToRow(trx, id)
      },
      known: { by: 'name', read: async (trx, id) => (await nameOf.first(trx, { id }))?.name ?? null },
    } satisfies SettingKind,
  }
}

const PHONE = /^\+?\d[\d\s-]*$/

export const contactName = (typed: unknown, code: RefusalCode, what: string, most: number): string => {
  const name = typeof typed === 'string' ? typed.trim() : ''
  return name !== '' && name.length <= most ? name : refuse(code, `${what} needs a name, up to ${most} characters.`)
}

export const contactPhone = (typed: unknown, code: RefusalCode, most: number): string | null =>
  writtenOrNone(
    typed,
    phone => phone.length <= most && PHONE.test(phone),
    code,
    'A phone number is digits, with spaces or dashes if you like.',
  )
