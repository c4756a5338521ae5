/**
 * Finds the products that a name in a workbook may mean. It looks through the Master Catalogue's names, which the search keeps
 * in memory, and those of the business's own products.
 */

import {
  type ArrangedNames,
  arrangeNames,
  catalogueNames,
  type NamedForm,
} from '../../catalogue/master-catalogue/catalogue-names.ts'
import { standingHere } from '../../catalogue/merges/standing-products.ts'
import { keptAnswer } from '../../database/noted-changes.ts'
import { prepared } from '../../database/prepared.ts'
import type { Db } from '../../database/tables.ts'
import { inTurns, nextTurn } from '../../database/turns.ts'
import { byCodeUnits } from '../../log/position.ts'
import { isMadeId } from '../../vocabulary/made-id.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { rowNameKey } from './cell-text.ts'
import type { WorkbookCell } from './import-records.ts'
import { type NameTerms, nameConfidence, nameWords, numbersShared } from './name-likeness.ts'

export interface LikelyProduct {
  productId: string
  /** 0 to 100. */
  confidence: number
}

const NAME_LOOKED_AT = 200
const SCORED = 200
/** Less likely products aren't shown. */
const LEAST_CONFIDENCE = 30
const SHOWN = 5
/** Twice as many, since two of them may be the same product in this pharmacy. */
const KEPT = 2 * SHOWN

const SHORTEST_TERM = 2
/** A misspelt word is looked for by its beginning. */
const SHORTEST_MISSPELT = 5
const BEGINNING = 4

const ownNames = prepared((db, p: { business: string }) =>
  db.selectFrom('products').select(['id', 'name', 'strength', 'form']).where('business_id', '=', p.business),
)

/** The names of all rows of a workbook. */
export type RowNames = readonly (WorkbookCell | undefined)[]

/** The lists in which a row's name is looked for. */
export type NamesFor = (name: string) => readonly ArrangedNames[]

/** For a workbook of which an import has added products: the business's other own products, and the keys of the added names. */
interface NamesBefore {
  names: ArrangedNames
  added: ReadonlySet<string>
}

interface Scored extends LikelyProduct {
  /** Decides between the strengths of a medicine, which are all as likely. */
  numbers: number
  displayName: string
}

const likeliestFirst = (a: Scored, b: Scored): number =>
  b.confidence - a.confidence ||
  b.numbers - a.numbers ||
  byCodeUnits(a.displayName, b.displayName) ||
  byCodeUnits(a.productId, b.productId)

export const openLikelyProducts = (scope: Scope) => {
  const keptOwnNames = keptAnswer<ArrangedNames>()
  let keptBefore: { rowNames: RowNames; names: ReturnType<typeof keptAnswer<NamesBefore | null>> } | null = null
  const terms = new WeakMap<NamedForm, NameTerms>()

  const termsOf = (product: NamedForm): NameTerms => {
    const known = terms.get(product)
    if (known) return known
    const { name, strength, form } = product
    const made = nameWords([name.slice(0, NAME_LOOKED_AT), strength, form].filter(Boolean).join(' '))
    terms.set(product, made)
    return made
  }

  const likeliest = (lists: readonly ArrangedNames[], name: string): Scored[] => {
    const row = nameWords(name)
    for (const words of wordsToShare(row)) {
      const scored: Scored[] = []
      for (const product of productsSharing(lists, words)) {
        const terms = termsOf(product)
        const confidence = nameConfidence(row, terms)
        if (confidence < LEAST_CONFIDENCE) continue
        const displayName = [product.name, product.strength].filter(Boolean).join(' ')
        scored.push({ productId: product.id, confidence, numbers: numbersShared(row, terms), displayName })
      }
      if (scored.length > 0) return scored.sort(likeliestFirst).slice(0, KEPT)
    }
    return []
  }

  /** Null when no import has added a product with one of the workbook's names. */
  const namesBefore = async (db: Db, rowNames: RowNames): Promise<NamesBefore | null> => {
    if (keptBefore?.rowNames !== rowNames) keptBefore = { rowNames, names: keptAnswer() }
    return keptBefore.names(db, { tables: ['products'] }, async () => {
      const own = await ownNames(db, { business: scope.businessId })
      // A product has a made id only if an import added it.
      const made = own.filter(({ id }) => isMadeId(id))
      if (made.length === 0) return null
      const named = new Set(await keysOf(rowNames))
      const keys = await keysOf(made.map(({ name }) => name))
      const added = new Set(made.filter((_, at) => named.has(keys[at]!)))
      if (added.size === 0) return null
      return {
        names: await arrangeNames(
          own.filter(product => !added.has(product)),
          nextTurn,
        ),
        added: new Set(keys.filter(key => named.has(key))),
      }
    })
  }

  return {
    /**
     * Reads and arranges all names. That takes long the first time, so sales get their turn in between.
     *
     * An import may be stopped and begun again, or its workbook corrected. Products that it added before are likely ones only
     * for rows of their own name: otherwise each of the other rows would have to be confirmed.
     */
    readNames: async (db: Db, rowNames: RowNames): Promise<NamesFor> => {
      const listed = await catalogueNames(db)
      await nextTurn()
      const own = await keptOwnNames(db, { tables: ['products'] }, async () =>
        arrangeNames(await ownNames(db, { business: scope.businessId }), nextTurn),
      )
      await nextTurn()
      const before = await namesBefore(db, rowNames)
      await nextTurn()
      return name => [listed, !before || before.added.has(rowNameKey(name)) ? own : before.names]
    },

    /** At most five products for each name, the likeliest first, each as the search shows it in this pharmacy. */
    likelyProducts: async (
      db: Db,
      namesFor: NamesFor,
      names: ReadonlySet<string>,
    ): Promise<Map<string, LikelyProduct[]>> => {
      const found = new Map([...names].map(name => [name, likeliest(namesFor(name), name.slice(0, NAME_LOOKED_AT))]))
      const standing = await standingHere(
        db,
        scope,
        [...found.values()].flatMap(products => products.map(({ productId }) => productId)),
      )
      return new Map(
        [...found].map(([name, products]) => {
          const confidences = new Map<string, number>()
          for (const { productId, confidence } of products) {
            const here = standing(productId)
            if (!confidences.has(here)) confidences.set(here, confidence)
          }
          const shown = [...confidences].slice(0, SHOWN)
          return [name, shown.map(([productId, confidence]) => ({ productId, confidence }))]
        }),
      )
    },
  }
}

/** In parts: all at once, 20,000 names take longer than a sale should wait. */
const keysOf = (names: RowNames): Promise<string[]> => inTurns(names, 1000, async part => part.map(rowNameKey))

/**
 * The words to look for products by: one list after the other, until a likely product is found. When a name is misspelt, its
 * words find only the thousands of products that have its strength, so the beginnings of its words are tried too.
 */
const wordsToShare = ({ words, strengths }: NameTerms): string[][] => {
  const whole = words.filter(word => word.length >= SHORTEST_TERM)
  const misspelt = words.filter(word => word.length >= SHORTEST_MISSPELT)
  const beginnings = [...new Set(misspelt.map(word => word.slice(0, BEGINNING)))]
  return [[...whole, ...strengths], [...beginnings, ...strengths], beginnings]
}

/** The products that have the most of the words, or one word less. */
const productsSharing = (lists: readonly ArrangedNames[], words: readonly string[]): NamedForm[] => {
  const found = lists.map(names => names.sharing(words, SCORED))
  const most = Math.max(...found.map(sharing => sharing.most))
  return found.flatMap(({ most: had, first, second }) =>
    (had === most ? [...first, ...second] : had === most - 1 ? first : []).slice(0, SCORED),
  )
}
