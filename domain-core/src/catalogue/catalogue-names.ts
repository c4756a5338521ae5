/**
 * The names of the Master Catalogue, kept in memory in the order in which a search shows them: one letter may match a
 * third of them, and the database would have to look at each and sort them all at every key that is pressed.
 */
import type { DialectAdapter } from 'kysely'
import { prepared } from '../database/prepared.ts'
import type { Db } from '../database/tables.ts'
import { byCodeUnits } from '../log/position.ts'
import { loadedCopy } from './master-catalogue.ts'
import { comparableText, productWordsOf } from './words.ts'

export interface Named {
  id: string
  name: string
  strength: string | null
  /** The business's own product, not the catalogue's. */
  local: boolean
}

export interface CatalogueNames {
  /** The products that have, for every word, one that begins with it. */
  matching(words: readonly string[]): Named[]
  /** The ids of the products of that name, however it is spaced or capitalised. */
  named(name: string): readonly string[]
}

/** By name, then strength: upper case before lower case, the same in every language. */
export const byName = (a: Named, b: Named): number =>
  byCodeUnits(a.name, b.name) || byCodeUnits(a.strength ?? '', b.strength ?? '') || byCodeUnits(a.id, b.id)

const allNames = prepared((db, _: object) => db.selectFrom('catalogue_products').select(['id', 'name', 'strength']))

const remembered = new WeakMap<DialectAdapter, { copy: string; names: CatalogueNames }>()

export const catalogueNames = async (db: Db): Promise<CatalogueNames> => {
  const copy = await loadedCopy(db)
  const { adapter } = db.getExecutor()
  const held = remembered.get(adapter)
  if (held && held.copy === copy) return held.names
  const names = arrange(await allNames(db, {}))
  // A host that provides the catalogue may change it at any time, and no copy is loaded then.
  if (copy !== null) remembered.set(adapter, { copy, names })
  return names
}

const arrange = (rows: readonly Omit<Named, 'local'>[]): CatalogueNames => {
  const products = rows.map(row => ({ ...row, local: false })).sort(byName)
  const all = products.map(product => ({ product, words: ['', ...productWordsOf(product)].join('\n') }))
  let sameNames: Map<string, Named[]> | undefined
  return {
    matching: words => {
      const beginnings = words.map(word => `\n${word}`)
      const found: Named[] = []
      for (const { product, words } of all) {
        if (beginnings.every(beginning => words.includes(beginning))) found.push(product)
      }
      return found
    },
    named: name => {
      sameNames ??= Map.groupBy(products, product => comparableText(product.name))
      return (sameNames.get(comparableText(name)) ?? []).map(({ id }) => id)
    },
  }
}
