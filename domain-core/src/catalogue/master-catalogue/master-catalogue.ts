/**
 * The Master Catalogue is the country's shared list of products, of which every PC holds one copy. A newer copy takes its place
 * whole, except that products which are stocked stay even if it drops them. What a pharmacy adds to its products is in other
 * tables.
 *
 * The counter goes on selling while a copy is loaded. The copy is first checked and compared with the one held, in short
 * stretches. The transaction, for which sales have to wait, writes only what differs.
 */
import type { MasterCatalogueCopy } from '@corvessa/country-pack-ghana'
import { sql } from 'kysely'
import { textsOf } from '../../database/dialect.ts'
import { prepared } from '../../database/prepared.ts'
import { bigint, type Columns, index, integer, type Row, type Table, table, text } from '../../database/table.ts'
import type { Db, Transaction } from '../../database/tables.ts'
import { wordTable } from '../../database/words.ts'
import { deleteMeta, readMeta, writeMeta } from '../../log/core-meta.ts'
import { byCodeUnits } from '../../log/position.ts'
import { isWholeNumber, type Unchecked } from '../../vocabulary/checks.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import { byNameIndex, productColumns } from '../products.ts'
import { type CopyRows, checkedRows, inStretches } from './checked-copy.ts'

export const catalogueProducts = table('catalogue_products', productColumns, ['id'], {
  indexes: [byNameIndex('catalogue_products_name')],
})

/** The product and the pack of each barcode, by its 14 digits. */
export const catalogueBarcodes = table(
  'catalogue_barcodes',
  { gtin: text, product_id: text, pack_level: text },
  ['gtin'],
  { indexes: [index('catalogue_barcodes_product', ['product_id'])] },
)

export const catalogueWords = wordTable('catalogue_words')

/** The product group that a product starts in, by the key that the country pack gives it. */
export const catalogueStarterGroups = table('catalogue_starter_groups', { product_id: text, group_key: text }, [
  'group_key',
  'product_id',
])

/**
 * The parts of newer copies, as they arrive. Those of the copy being fetched and of the one loaded are kept, to be passed on.
 */
export const catalogueParts = table('catalogue_parts', { serial: bigint, idx: integer, text }, ['serial', 'idx'])

export const VERSION_META = 'catalogueVersion'
export const SERIAL_META = 'catalogueSerial'
/** The last product that was taken up from an entry instead of a copy. */
export const TAKEN_UP_META = 'catalogueTakenUp'

/** The serial of the copy held: 0 for the one that comes with the program, and for none. */
export const loadedSerial = async (db: Db): Promise<number> => Number((await readMeta(db, SERIAL_META)) ?? 0)

const copyMeta = prepared((db, _: object) =>
  db
    .selectFrom('core_meta')
    .select('value')
    .where('key', 'in', [VERSION_META, SERIAL_META, TAKEN_UP_META])
    .orderBy('key'),
)

/**
 * A text that changes with each copy that is loaded, and with each product that is taken up from an entry; null when no copy
 * was loaded.
 */
export const loadedCopy = async (db: Db): Promise<string | null> => {
  const values = await copyMeta(db, {})
  return values.length === 0 ? null : values.map(({ value }) => value).join(' ')
}

/** The fields of a stocked product that a copy has changed. */
export interface ChangedProduct {
  productId: string
  name: string
  strength: string | null
  fields: string[]
}

export interface NewCopy {
  version: string
  serial: number
  rows: CopyRows
}

/** The copy checked, or null when the one held is as new. */
export const newerCopy = async (db: Db, copy: Unchecked<MasterCatalogueCopy>): Promise<NewCopy | null> => {
  const version = String(copy.version ?? '')
  if (version === '') refuse('invalidCatalogue', 'A Master Catalogue needs a version.')
  const serial = copy.serial ?? 0
  if (!isWholeNumber(serial, 0)) return refuse('invalidCatalogue', "A Master Catalogue's serial is a whole number.")
  const held = await loadedSerial(db)
  if (serial < held || (serial === held && version === (await readMeta(db, VERSION_META)))) return null
  return { version, serial, rows: await checkedRows(copy) }
}

/** What has to change in one table for the new copy. */
interface Changes<R> {
  /** The new copy's rows that are missing in the old one, or differ there. */
  written: R[]
  /** The old rows that are replaced. */
  replaced: R[]
  /** Rows that the new copy no longer has. They are deleted, unless their product is stocked. */
  gone: R[]
  write(trx: Transaction, kept: ReadonlySet<string>): Promise<void>
}

const tableOfCopy = <N extends string, C extends Columns>(
  made: Table<N, C>,
  productOf: (row: Row<Table<N, C>>) => string,
) => {
  type R = Row<Table<N, C>>
  const name = sql.table(made.name)
  const columns = Object.keys(made.columns)
  const put = prepared((db, row: R) => {
    const values = sql.join(columns.map(column => row[column]))
    const anew = sql.join(columns.map(column => sql`${sql.ref(column)} = ${sql.ref(`excluded.${column}`)}`))
    const insert = sql<R>`insert into ${name} (${sql.join(columns.map(sql.ref))}) values (${values})
      on conflict (${sql.join(made.key.map(sql.ref))}) do update set ${anew}`
    return { compile: () => insert.compile(db) }
  })
  const drop = prepared((db, row: R) => {
    const key = made.key.map(column => sql`${sql.ref(column)} = ${row[column]}`)
    return { compile: () => sql<R>`delete from ${name} where ${sql.join(key, sql` and `)}`.compile(db) }
  })
  const keyOf = (row: R) => made.key.map(column => row[column]).join('\n')

  return async (db: Db, wanted: readonly R[]): Promise<Changes<R>> => {
    const { rows: held } = await sql<R>`select * from ${name}`.execute(db)
    const differing = new Map<string, R>()
    await inStretches(wanted, row => void differing.set(keyOf(row), row))
    const replaced: R[] = []
    const gone: R[] = []
    await inStretches(held, row => {
      const key = keyOf(row)
      const next = differing.get(key)
      if (!next) gone.push(row)
      else if (columns.every(column => row[column] === next[column])) differing.delete(key)
      else replaced.push(row)
    })
    // Sorted by key, they are written in half the time.
    const written = [...differing].sort(([a], [b]) => byCodeUnits(a, b)).map(([, row]) => row)
    return {
      written,
      replaced,
      gone,
      write: async (trx, kept) => {
        for (const row of gone) if (!kept.has(productOf(row))) await drop(trx, row)
        for (const row of written) await put(trx, row)
      },
    }
  }
}

const productChanges = tableOfCopy(catalogueProducts, row => row.id)
const barcodeChanges = tableOfCopy(catalogueBarcodes, row => row.product_id)
const wordChanges = tableOfCopy(catalogueWords, row => row.product_id)
const starterGroupChanges = tableOfCopy(catalogueStarterGroups, row => row.product_id)

/** The rows to write so that the new copy takes the place of the old one. */
export const changesForCopy = async (db: Db, { products, barcodes, words, starterGroups }: CopyRows) => ({
  products: await productChanges(db, products),
  barcodes: await barcodeChanges(db, barcodes),
  words: await wordChanges(db, words),
  starterGroups: await starterGroupChanges(db, starterGroups),
})

type CopyChanges = Awaited<ReturnType<typeof changesForCopy>>
type ProductRow = Row<typeof catalogueProducts>

/** The facts whose change a pharmacy is told of, as its entry names them. Pack levels are offered to it elsewhere. */
const FACTS = {
  name: row => row.name,
  strength: row => row.strength,
  kind: row => row.kind,
  medicineClass: row => row.medicine_class,
  controlled: row => row.controlled,
  precursor: row => row.precursor,
} satisfies Record<string, (row: ProductRow) => string | number | null>

const changedFacts = ({ written, replaced }: CopyChanges['products']): ChangedProduct[] => {
  const before = new Map(replaced.map(row => [row.id, row]))
  return written.flatMap(row => {
    const old = before.get(row.id)
    const fields = old ? Object.entries(FACTS).flatMap(([name, of]) => (of(old) === of(row) ? [] : [name])) : []
    return fields.length === 0 ? [] : [{ productId: row.id, name: row.name, strength: row.strength, fields }]
  })
}

/** Puts the new copy in the place of the old one, and answers what it changed of stocked products, by their ids. */
export const replaceCopy = async (
  trx: Transaction,
  { version, serial }: Pick<NewCopy, 'version' | 'serial'>,
  changes: CopyChanges,
): Promise<ChangedProduct[]> => {
  const changed = changedFacts(changes.products)
  const gone = changes.products.gone.map(({ id }) => id)
  const stocked = await stockedAmong(trx, [...gone, ...changed.map(({ productId }) => productId)])
  const kept = new Set(gone.filter(id => stocked.has(id)))
  for (const { write } of Object.values(changes)) await write(trx, kept)
  await writeMeta(trx, VERSION_META, version)
  await writeMeta(trx, SERIAL_META, String(serial))
  // A product that this copy dropped may be taken up from an entry again. That has to change `loadedCopy`, even if it is the
  // same product as last time.
  await deleteMeta(trx, TAKEN_UP_META)
  return changed.filter(({ productId }) => stocked.has(productId))
}

/** The products of those ids that any pharmacy stocks. */
const stockedAmong = async (trx: Transaction, ids: readonly string[]): Promise<Set<string>> => {
  if (ids.length === 0) return new Set()
  const stocked = trx.selectFrom('stock_items').select('product_id').distinct()
  return new Set((await stocked.where('product_id', 'in', textsOf(trx, ids)).execute()).map(row => row.product_id))
}
