/** Reads that both the matching and the importing of a workbook need. */
import { sql } from 'kysely'
import { standingHere } from '../../catalogue/merges/standing-products.ts'
import { readProducts } from '../../catalogue/products.ts'
import { textsIn } from '../../database/dialect.ts'
import { prepared } from '../../database/prepared.ts'
import type { Db } from '../../database/tables.ts'
import type { Actor, RequireActor } from '../../people/actor.ts'
import { isRecord, isWholeNumber } from '../../vocabulary/checks.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { rowNameKey } from './cell-text.ts'
import type { OwnProduct } from './import-packs.ts'
import type { ImportRowRead, WorkbookRow } from './import-records.ts'

/** The permission to stock products. The import also counts them, which needs `receiveStock`. */
export const STOCKS = 'editStockItems'

export const refuseUnlessCounts = ({ permissions }: Actor): void => {
  if (!permissions.has('receiveStock')) refuse('notPermitted', "You don't have permission to do that.")
}

export const requireImporter = async (db: Db, requireActor: RequireActor): Promise<void> =>
  refuseUnlessCounts(await requireActor(db, STOCKS))

/** No sheet has more rows. */
const LAST_ROW = 1_048_576

const isRow = (row: unknown): row is WorkbookRow => isRecord(row) && isWholeNumber(row.row, 1) && row.row <= LAST_ROW

export const checkedRows = (rows: readonly unknown[], most: number): WorkbookRow[] => {
  if (rows.length > most) refuse('invalidImport', `Send at most ${most} rows at a time.`)
  return rows.map(row => (isRow(row) ? row : refuse('invalidImport', 'Each row needs its number.')))
}

const rowsImported = prepared((db, p: { pharmacy: string; file: string; rows: string }) =>
  db
    .selectFrom('opening_import_rows as imported')
    .innerJoin('stock_items as item', 'item.id', 'imported.stock_item_id')
    .select('imported.row')
    .where('imported.file', '=', p.file)
    .where('imported.row', 'in', sql<number>`(select cast(value as integer) from ${textsIn(db, p.rows)} as listed)`)
    .where('item.pharmacy_id', '=', p.pharmacy),
)

/** The rows of this workbook that were imported before, on any PC of the pharmacy. */
export const importedRows = async (
  db: Db,
  { pharmacyId: pharmacy }: Scope,
  file: string,
  rows: readonly WorkbookRow[],
): Promise<Set<number>> => {
  const numbers = JSON.stringify(rows.map(({ row }) => row))
  return new Set((await rowsImported(db, { pharmacy, file, rows: numbers })).map(({ row }) => row))
}

const ownCalled = prepared((db, p: { business: string; names: string }) =>
  db
    .selectFrom('products')
    .select(['id', 'name', 'strength'])
    .where(({ fn }) => fn('lower', ['name']), 'in', textsIn(db, p.names))
    .where('business_id', '=', p.business)
    .orderBy('id'),
)

/** How many words a strength at the end of a row's name may have. */
const STRENGTH_WORDS = 6

/** What the product's name may be, if the rest of the row's name is a strength: the whole name, or its beginning. */
const namesWithin = (key: string): string[] => {
  const names = [key]
  for (let words = 0, end = key.lastIndexOf(' '); end > 0 && words < STRENGTH_WORDS; words++) {
    names.push(key.slice(0, end))
    end = key.lastIndexOf(' ', end - 1)
  }
  return names
}

/**
 * The business's own products, by the key of their name, and by that of name and strength together. A product that was merged
 * in this pharmacy is replaced by the catalogue's.
 */
export const localByName = async (
  db: Db,
  scope: Scope,
  reads: readonly Pick<ImportRowRead, 'name'>[],
): Promise<Map<string, OwnProduct[]>> => {
  const keys = new Set(reads.map(({ name }) => rowNameKey(name)))
  if (keys.size === 0) return new Map()
  const names = JSON.stringify([...new Set([...keys].flatMap(namesWithin))])
  const rows = await ownCalled(db, { business: scope.businessId, names })
  const ids = rows.map(({ id }) => id)
  const standing = await standingHere(db, scope, ids)
  const products = await readProducts(db, scope, ids.map(standing))
  const byName = new Map<string, OwnProduct[]>()
  for (const { id, name, strength } of rows) {
    const product = products.get(standing(id))
    for (const key of new Set([rowNameKey(name), rowNameKey([name, strength].filter(Boolean).join(' '))])) {
      if (!product || !keys.has(key)) continue
      const held = byName.get(key)
      if (held) held.push(product)
      else byName.set(key, [product])
    }
  }
  return byName
}
