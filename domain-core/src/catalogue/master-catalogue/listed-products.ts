/**
 * A product that a pharmacy stocks stays when a newer copy of the Master Catalogue drops it. The entry that stocks it also
 * holds what that PC's copy lists of it. PCs whose copy lacks the product take it from there: their copy is older, or had
 * dropped the product before they heard that it is stocked.
 */
import { prepared } from '../../database/prepared.ts'
import type { Row } from '../../database/table.ts'
import type { Db, Transaction } from '../../database/tables.ts'
import { writeMeta } from '../../log/core-meta.ts'
import { fields, isFlag, isText, listOf, orNone } from '../../projections/payload-fields.ts'
import { isPackLevel, type PackLevel } from '../pack-levels/pack-levels.ts'
import { type ProductFacts, toProductRecord, toProductRow } from '../products.ts'
import { productWordsOf } from '../words.ts'
import { type catalogueBarcodes, type catalogueWords, loadedCopy, TAKEN_UP_META } from './master-catalogue.ts'

export interface ListedProduct extends ProductFacts {
  packLevels: PackLevel[]
  barcodes: PrintedBarcode[]
}

interface PrintedBarcode {
  gtin: string
  packLevel: string
}

const isListedProduct = fields<ListedProduct>({
  name: isText,
  strength: orNone(isText),
  form: orNone(isText),
  baseUnit: isText,
  kind: orNone(isText),
  medicineClass: orNone(isText),
  controlled: isFlag,
  precursor: isFlag,
  taxCategory: orNone(isText),
  packLevels: listOf(isPackLevel),
  barcodes: listOf(fields<PrintedBarcode>({ gtin: isText, packLevel: isText })),
})

const barcodesOf = prepared((db, p: { product: string }) =>
  db
    .selectFrom('catalogue_barcodes')
    .select(['gtin', 'pack_level as packLevel'])
    .where('product_id', '=', p.product)
    .orderBy('gtin'),
)

const listedRow = prepared((db, p: { id: string }) =>
  db.selectFrom('catalogue_products').selectAll().where('id', '=', p.id),
)

/** The product as this PC's copy lists it; null when it doesn't. */
export const listedProduct = async (db: Db, productId: string): Promise<ListedProduct | null> => {
  const row = await listedRow.first(db, { id: productId })
  if (!row) return null
  const { source, productId: _, ...product } = toProductRecord(row, 'catalogue')
  return { ...product, barcodes: await barcodesOf(db, { product: productId }) }
}

/**
 * Adds a product from an entry to the catalogue of this PC, if that lacks it. Barcodes that the catalogue gives to other
 * products stay theirs.
 */
export const takeUpListed = async (trx: Transaction, productId: string, listed: unknown): Promise<void> => {
  if (!isListedProduct(listed) || (await listedRow.first(trx, { id: productId }))) return
  if ((await loadedCopy(trx)) === null) return
  const row = toProductRow(productId, listed, listed.packLevels)
  await trx.insertInto('catalogue_products').values(row).execute()
  for (const word of productWordsOf(listed)) await addWord(trx, { product_id: productId, word })
  for (const { gtin, packLevel } of listed.barcodes) {
    await addBarcode(trx, { gtin, product_id: productId, pack_level: packLevel })
  }
  await writeMeta(trx, TAKEN_UP_META, productId)
}

// Two words that differ in half a character only are one to the database.
const addWord = prepared((db, row: Row<typeof catalogueWords>) =>
  db
    .insertInto('catalogue_words')
    .values(row)
    .onConflict(conflict => conflict.doNothing()),
)

const addBarcode = prepared((db, row: Row<typeof catalogueBarcodes>) =>
  db
    .insertInto('catalogue_barcodes')
    .values(row)
    .onConflict(conflict => conflict.doNothing()),
)
