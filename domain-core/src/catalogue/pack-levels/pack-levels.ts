/**
 * A pack level is a pack that a product is counted and sold in: a strip of 10 tablets, a box of 100.
 *
 * What a pharmacy reads for a product is put together from five lists: the Master Catalogue's, a local product's own,
 * what the pharmacy's stock item keeps, what it priced with a size, and what any pharmacy of the business added. Two
 * names are one level when their standard words are equal, however they are spelled; what was kept or priced here goes
 * before the catalogue, and this pharmacy's additions before another's.
 */
import { sql } from 'kysely'
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import type { Row } from '../../database/table.ts'
import type { Db } from '../../database/tables.ts'
import { fields, isCount, isText } from '../../projections/payload-fields.ts'
import type { stockItemLevels } from '../stock-items.ts'
import { standardWord } from '../words.ts'

export interface PackLevel {
  name: string
  baseUnits: number
}

export const isPackLevel = fields<PackLevel>({ name: isText, baseUnits: isCount })

export interface AddedLevel extends PackLevel {
  /** Which pharmacy of the business added it. */
  pharmacyId: string
}

export interface LevelSources {
  kept: readonly PackLevel[]
  priced: readonly PackLevel[]
  /** A local product's own levels. */
  own: readonly PackLevel[]
  /** The Master Catalogue's levels. */
  copy: readonly PackLevel[]
  /** In the order in which they were added. */
  added: readonly AddedLevel[]
}

export const samePackLevel = (a: string, b: string): boolean => standardWord(a) === standardWord(b)

export const packLevelNamed = <Level extends PackLevel>(levels: readonly Level[], name: string): Level | undefined => {
  const word = standardWord(name)
  return levels.find(level => standardWord(level.name) === word)
}

/** The levels by their standard words: of several for one word the first. */
export const levelsByWord = <Level extends PackLevel>(levels: readonly Level[]): Map<string, Level> => {
  const byWord = new Map<string, Level>()
  for (const level of levels) {
    const word = standardWord(level.name)
    if (!byWord.has(word)) byWord.set(word, level)
  }
  return byWord
}

const lackedBy = (levels: readonly PackLevel[], others: readonly PackLevel[]): readonly PackLevel[] => {
  if (levels.length === 0 || others.length === 0) return others
  const words = new Set(levels.map(({ name }) => standardWord(name)))
  return others.filter(({ name }) => !words.has(standardWord(name)))
}

/** The levels that this pharmacy reads, in the order in which it sees them. */
export const levelsRead = ({ kept, priced, own, copy, added }: LevelSources, pharmacyId: string): PackLevel[] => {
  const keptList = [...kept, ...lackedBy(kept, own)]
  // Nearly every product has neither, and a search reads fifty products.
  if (priced.length === 0 && added.length === 0) return [...keptList, ...lackedBy(keptList, copy)]
  const pricedList = lackedBy(keptList, priced)
  const addedInTurn = [
    ...added.filter(level => level.pharmacyId === pharmacyId),
    ...added.filter(level => level.pharmacyId !== pharmacyId),
  ]
  const addedList = [...levelsByWord(lackedBy([...keptList, ...pricedList], addedInTurn)).values()]

  const shown = [...keptList]
  const pricedLeft = new Set(pricedList)
  const pricedByWord = levelsByWord(pricedList)
  for (const level of lackedBy([...keptList, ...addedList], copy)) {
    const here = pricedByWord.get(standardWord(level.name))
    if (!here) shown.push(level)
    else if (pricedLeft.delete(here)) shown.push(here)
  }
  return [...shown, ...pricedLeft, ...addedList.map(({ name, baseUnits }) => ({ name, baseUnits }))]
}

interface LevelRow {
  product_id: string
  name: string
  base_units: number
}

const levelsHere = (table: 'stock_item_levels' | 'stock_item_priced_levels') =>
  preparedForTexts((db, p: { pharmacy: string }, products) =>
    db
      .selectFrom('stock_items as item')
      // SQLite keeps to the order of a cross join: otherwise it begins with every level that the pharmacy keeps.
      .crossJoin(sql<Row<typeof stockItemLevels>>`${sql.table(table)}`.as('level'))
      .select(['item.product_id', 'level.name', 'level.base_units'])
      .whereRef('level.pharmacy_id', '=', 'item.pharmacy_id')
      .whereRef('level.stock_item_id', '=', 'item.id')
      .where('item.pharmacy_id', '=', p.pharmacy)
      .where('item.product_id', 'in', products)
      .orderBy('item.product_id')
      .orderBy('level.idx'),
  )

const keptHere = levelsHere('stock_item_levels')
const pricedHere = levelsHere('stock_item_priced_levels')

const addedTo = preparedForTexts((db, _: object, products) =>
  db
    .selectFrom('added_pack_levels')
    .select(['product_id', 'name', 'base_units', 'pharmacy_id'])
    .where('product_id', 'in', products)
    .orderBy('product_id')
    .orderBy('position'),
)

const byProduct = <R extends LevelRow, L>(rows: readonly R[], levelOf: (row: R) => L): Map<string, L[]> => {
  const levels = new Map<string, L[]>()
  for (const row of rows) {
    const held = levels.get(row.product_id)
    if (held) held.push(levelOf(row))
    else levels.set(row.product_id, [levelOf(row)])
  }
  return levels
}

const packLevelOf = ({ name, base_units: baseUnits }: LevelRow): PackLevel => ({ name, baseUnits })

/** For each product, the packs that this pharmacy's stock item keeps, and those that were priced with a size. */
export const keptLevels = async (db: Db, pharmacyId: string, productIds: readonly string[]) => {
  const here = { pharmacy: pharmacyId }
  return {
    kept: byProduct(await keptHere(db, here, productIds), packLevelOf),
    priced: byProduct(await pricedHere(db, here, productIds), packLevelOf),
  }
}

/** The part of a product that its packs depend on. */
interface Levelled {
  productId: string
  source: 'catalogue' | 'local'
  packLevels: PackLevel[]
}

/** The products with the pack levels that this pharmacy reads in place of their own. */
export const withAddedLevels = async <P extends Levelled>(
  db: Db,
  pharmacyId: string,
  products: readonly P[],
): Promise<P[]> => {
  if (products.length === 0) return []
  const ids = products.map(({ productId }) => productId)
  const { kept, priced } = await keptLevels(db, pharmacyId, ids)
  const added = byProduct(await addedTo(db, {}, ids), row => ({
    ...packLevelOf(row),
    pharmacyId: row.pharmacy_id,
  }))
  return products.map(product => ({
    ...product,
    packLevels: levelsRead(
      {
        kept: kept.get(product.productId) ?? [],
        priced: priced.get(product.productId) ?? [],
        own: product.source === 'local' ? product.packLevels : [],
        copy: product.source === 'catalogue' ? product.packLevels : [],
        added: added.get(product.productId) ?? [],
      },
      pharmacyId,
    ),
  }))
}
