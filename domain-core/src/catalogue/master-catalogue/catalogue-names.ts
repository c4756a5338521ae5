/**
 * The names of the Master Catalogue, kept in memory in the order in which a search shows them: one letter may match a
 * third of them, and the database would have to look at each and sort them all at every key that is pressed.
 */
import type { DialectAdapter } from 'kysely'
import { prepared } from '../../database/prepared.ts'
import type { Db } from '../../database/tables.ts'
import { nextTurn } from '../../database/turns.ts'
import { byCodeUnits } from '../../log/position.ts'
import { comparableText, productWordsOf, wordsLed } from '../words.ts'
import { loadedCopy } from './master-catalogue.ts'

export interface Named {
  id: string
  name: string
  strength: string | null
}

export interface NamedForm extends Named {
  form: string | null
}

export interface ArrangedNames {
  /** The products that have, for every word, one that begins with it: those first whose names begin as was typed. */
  matching(words: readonly string[]): NamedForm[]
  /**
   * For names that are written differently: the products that have the most of up to 200 words, and those that have one word
   * less. Of each at most `limit`.
   */
  sharing(words: readonly string[], limit: number): Sharing
  /** The ids of the products of that name and strength, however they are spaced or capitalised. */
  named(product: Omit<Named, 'id'>): readonly string[]
}

export interface Sharing {
  /** How many of the words the products in `first` have. Those in `second` have one less. */
  most: number
  first: NamedForm[]
  second: NamedForm[]
}

/** By name, then strength: upper case before lower case, the same in every language. */
export const byName = (a: Named, b: Named): number =>
  byCodeUnits(a.name, b.name) || byCodeUnits(a.strength ?? '', b.strength ?? '') || byCodeUnits(a.id, b.id)

const allNames = prepared((db, _: object) =>
  db.selectFrom('catalogue_products').select(['id', 'name', 'strength', 'form']),
)

const remembered = new WeakMap<DialectAdapter, { copy: string; names: ArrangedNames }>()

export const catalogueNames = async (db: Db): Promise<ArrangedNames> => {
  const copy = await loadedCopy(db)
  const { adapter } = db.getExecutor()
  const held = remembered.get(adapter)
  if (held && held.copy === copy) return held.names
  const names = await arrangeNames(await allNames(db, {}), db.isTransaction ? async () => {} : nextTurn)
  // Where a host provides the catalogue, no copy is loaded, and the names may change at any time.
  if (copy !== null) remembered.set(adapter, { copy, names })
  return names
}

/**
 * Arranges the names of any products, not only the Master Catalogue's. It sorts the given list itself. Since it takes long, it
 * calls `turn` in between, for others to have their turn.
 */
export const arrangeNames = async (products: NamedForm[], turn: () => Promise<void>): Promise<ArrangedNames> => {
  await turn()
  const all = products.sort(byName)
  await turn()
  const wordsAt = all.map(productWordsOf)
  await turn()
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
  let sameNames: Map<string, NamedForm[]> | undefined

  return {
    matching: words => {
      /** How many of the words each product was found to have, one after another. */
      const had = new Uint32Array(all.length)
      for (const [nth, beginning] of words.entries()) {
        for (let at = firstFrom(sorted, beginning); sorted[at]?.[0].startsWith(beginning); at++) {
          for (const place of sorted[at]![1]) if (had[place] === nth) had[place] = nth + 1
        }
      }
      const led: NamedForm[][] = words.map(() => [])
      const others: NamedForm[] = []
      for (let place = 0; place < all.length; place++) {
        if (had[place] !== words.length) continue
        const list = led[words.length - wordsLed(wordsAt[place]!, words)] ?? others
        list.push(all[place]!)
      }
      return [...led, others].flat()
    },
    sharing: (words, limit) => {
      const had = new Uint8Array(all.length)
      /** The last word that each product was found to have, counted from 1. */
      const last = new Uint8Array(all.length)
      let most = 0
      for (const [at, beginning] of words.entries()) {
        for (let from = firstFrom(sorted, beginning); sorted[from]?.[0].startsWith(beginning); from++) {
          for (const place of sorted[from]![1]) {
            if (last[place] === at + 1) continue
            last[place] = at + 1
            if (++had[place]! > most) most++
          }
        }
      }
      const having = (count: number): NamedForm[] => {
        const found: NamedForm[] = []
        if (count === 0) return found
        for (
          let place = had.indexOf(count);
          place >= 0 && found.length < limit;
          place = had.indexOf(count, place + 1)
        ) {
          found.push(all[place]!)
        }
        return found
      }
      return { most, first: having(most), second: having(most - 1) }
    },
    named: product => {
      sameNames ??= Map.groupBy(all, comparable)
      return (sameNames.get(comparable(product)) ?? []).map(({ id }) => id)
    },
  }
}

/** The place of the first word that doesn't sort before the text. */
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
