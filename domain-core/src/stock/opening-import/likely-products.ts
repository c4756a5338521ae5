/**
 * Which products a name in a workbook may mean. The catalogue's names are asked where the search holds them, and those of
 * the business's own products beside them.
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
import { type NameTerms, nameConfidence, nameWords } from './name-likeness.ts'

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
/** Of two that are one product here only one stays. */
const KEPT = 2 * SHOWN

const SHORTEST_TERM = 2
/** A misspelt word is looked for by its beginning. */
const SHORTEST_MISSPELT = 5
const BEGINNING = 4

const ownNames = prepared((db, p: { business: string }) =>
  db.selectFrom('products').select(['id', 'name', 'strength', 'form']).where('business_id', '=', p.business),
)

/** Those of all rows of a workbook. */
export type RowNames = readonly (WorkbookCell | undefined)[]

/** Where a name is looked for. */
export type NamesFor = (name: string) => readonly ArrangedNames[]

/** The business's own names without those that imports of a workbook's rows added, and these. */
interface NamesBefore {
  names: ArrangedNames
  added: ReadonlySet<string>
}

interface Scored extends LikelyProduct {
  displayName: string
}

const likeliestFirst = (a: Scored, b: Scored): number =>
  b.confidence - a.confidence || byCodeUnits(a.displayName, b.displayName) || byCodeUnits(a.productId, b.productId)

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
        const confidence = nameConfidence(row, termsOf(product))
        if (confidence < LEAST_CONFIDENCE) continue
        const displayName = [product.name, product.strength].filter(Boolean).join(' ')
        scored.push({ productId: product.id, confidence, displayName })
      }
      if (scored.length > 0) return scored.sort(likeliestFirst).slice(0, KEPT)
    }
    return []
  }

  /** Null where no import added anything of the workbook's names yet. */
  const namesBefore = async (db: Db, rowNames: RowNames): Promise<NamesBefore | null> => {
    if (keptBefore?.rowNames !== rowNames) keptBefore = { rowNames, names: keptAnswer() }
    return keptBefore.names(db, { tables: ['products'] }, async () => {
      const own = await ownNames(db, { business: scope.businessId })
      // Only an import makes the id of a product that it adds.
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
     * To read and arrange all names takes long once, so whoever sells goes first in between. An import that was stopped goes on
     * as it began, and so does a workbook that was corrected: what was added for one of its rows is no likely product for the
     * others, or each would have to be confirmed.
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

    /** For each of the names at most five, the likeliest first: each as the search shows it in this pharmacy. */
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

/** Of 20,000 names it takes longer than a sale should wait. */
const keysOf = (names: RowNames): Promise<string[]> => inTurns(names, 1000, async part => part.map(rowNameKey))

/**
 * By what products are looked for, until a likely one is found. Thousands have the strength of a misspelt name, and nothing else
 * of it: then the beginnings of its words are tried.
 */
const wordsToShare = ({ words, strengths }: NameTerms): string[][] => {
  const whole = words.filter(word => word.length >= SHORTEST_TERM)
  const misspelt = words.filter(word => word.length >= SHORTEST_MISSPELT)
  const beginnings = [...new Set(misspelt.map(word => word.slice(0, BEGINNING)))]
  return [[...whole, ...strengths], [...beginnings, ...strengths], beginnings]
}

/** Those that have the most of the words, or all of them but one. */
const productsSharing = (lists: readonly ArrangedNames[], words: readonly string[]): NamedForm[] => {
  const found = lists.map(names => names.sharing(words, SCORED))
  const most = Math.max(...found.map(sharing => sharing.most))
  return found.flatMap(({ most: had, first, second }) =>
    (had === most ? [...first, ...second] : had === most - 1 ? first : []).slice(0, SCORED),
  )
}
