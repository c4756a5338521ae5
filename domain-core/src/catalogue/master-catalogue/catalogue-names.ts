/**
 * The names of the Master Catalogue, kept in memory in the order in which a search shows them: one letter may match a
 * third of them, and the database would have to look at each and sort them all at every key that is pressed.
 */
import type { DialectAdapter } from 'kysely'
import { prepared } from '../../database/prepared.ts'
import type { Db } from '../../database/tables.ts'
import { byCodeUnits } from '../../log/position.ts'
import { comparableText, productWordsOf, wordsLed } from '../words.ts'
import { loadedCopy } from './master-catalogue.ts'

export interface Named {
  id: string
  name: string
  strength: string | null
}

export interface CatalogueNames {
  /** The products that have, for every word, one that begins with it: those first whose names begin as was typed. */
  matching(words: readonly string[]): Named[]
  /** The ids of the products of that name and strength, however they are spaced or capitalised. */
  named(product: Omit<Named, 'id'>): readonly string[]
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

const arrange = (products: Named[]): CatalogueNames => {
  const all = products.sort(byName)
  const wordsAt = all.map(productWordsOf)
  const placesByWord = new Map<string, number[]>()
  for (const [place, words] of wordsAt.entries()) {
    for (const word of words) {
      const places = placesByWord.get(word)
      if (places) places.push(place)
      else placesByWord.set(word, [place])
    }
  }
  const sorted = [...placesByWord].sort(([a], [b]) => byCodeUnits(a, b))
  const comparable = ({ name, strength }: Omit<Named, 'id'>) => [name, strength ?? ''].map(comparableText).join('\n')
  let sameNames: Map<string, Named[]> | undefined

  return {
    matching: words => {
      /** How many of the words each product was found to have, one after another. */
      const had = new Uint32Array(all.length)
      for (const [nth, beginning] of words.entries()) {
        for (let at = firstFrom(sorted, beginning); sorted[at]?.[0].startsWith(beginning); at++) {
          for (const place of sorted[at]![1]) if (had[place] === nth) had[place] = nth + 1
        }
      }
      const led: Named[][] = words.map(() => [])
      const others: Named[] = []
      for (let place = 0; place < all.length; place++) {
        if (had[place] !== words.length) continue
        const list = led[words.length - wordsLed(wordsAt[place]!, words)] ?? others
        list.push(all[place]!)
      }
      return [...led, others].flat()
    },
    named: product => {
      sameNames ??= Map.groupBy(all, comparable)
      return (sameNames.get(comparable(product)) ?? []).map(({ id }) => id)
    },
  }
}

/** Where the first word stands that does not come before the text. */
const firstFrom = (sorted: readonly (readonly [string, unknown])[], text: string): number => {
  let from = 0
  let to = sorted.length
  while (from < to) {
    const middle = (from + to) >> 1
    if (sorted[middle]![0] < text) from = middle + 1
    else to = middle
  }
  return from
}
