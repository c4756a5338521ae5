/**
 * Finds the catalogue products that look like one that somebody is about to add, so that nobody makes a second "Paracetamoll".
 * A look-alike agrees on strength, form, base unit and every number in the name, and differs only in the letters of the name.
 */

import { asOfOneMoment } from '../database/one-moment.ts'
import type { Db } from '../database/tables.ts'
import { byCodeUnits } from '../log/position.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { catalogueNames } from './master-catalogue/catalogue-names.ts'
import { hiddenTwinsAmong } from './merges/waiting-twins.ts'
import { readLevels } from './pack-levels/kept-levels.ts'
import { trimmedText } from './product-checks.ts'
import { type ProductMatch, readProducts, stockItemFor } from './products.ts'
import { isNumber, isStandardUnit, isStandardWord, normalised, normalisedText, rankedWords } from './words.ts'

/** The least likeness of names, from 0 to 1. */
const SIMILARITY_FLOOR = 0.6
const OFFERED = 5
const PREFIX_LENGTH = 4
const SHORTEST_PREFIX = 3

export interface TypedProduct {
  name: string
  strength: string | null
  form: string | null
  baseUnit: string
}

/** A text's runs of letters and digits, cut into every three characters that follow each other. */
const trigramsOf = (text: string): Set<string> => {
  const trigrams = new Set<string>()
  for (const run of text.match(/[\p{L}\p{N}]+/gu) ?? []) {
    const characters = [' ', ' ', ...run, ' ']
    for (let at = 0; at + 3 <= characters.length; at++) trigrams.add(characters.slice(at, at + 3).join(''))
  }
  return trigrams
}

/** How much another name is like this one: of all their trigrams together, the part that they share. */
const similarityTo = (name: string): ((other: string) => number) => {
  const own = trigramsOf(name)
  return other => {
    const trigrams = trigramsOf(other)
    let shared = 0
    for (const trigram of trigrams) if (own.has(trigram)) shared++
    const all = own.size + trigrams.size - shared
    return all === 0 ? 0 : shared / all
  }
}

const factsOf = ({ name, strength, form, baseUnit }: TypedProduct): string =>
  [
    normalised(strength ?? ''),
    normalised(form ?? ''),
    normalised(baseUnit),
    normalised(name).split(' ').filter(isNumber).join(' '),
  ].join('\n')

const lookAlikesAmong = <P extends TypedProduct & { productId: string }>(
  typed: TypedProduct,
  candidates: readonly P[],
  limit: number,
): P[] => {
  const facts = factsOf(typed)
  const likenessOf = similarityTo(normalised(typed.name))
  return candidates
    .filter(candidate => factsOf(candidate) === facts)
    .map(candidate => ({ candidate, likeness: likenessOf(normalised(candidate.name)) }))
    .filter(({ likeness }) => likeness >= SIMILARITY_FLOOR)
    .sort(
      (a, b) =>
        b.likeness - a.likeness ||
        byCodeUnits(a.candidate.name, b.candidate.name) ||
        byCodeUnits(a.candidate.productId, b.candidate.productId),
    )
    .slice(0, limit)
    .map(({ candidate }) => candidate)
}

/** The beginning of the longest word of the name that is neither a number nor a form or unit. */
const leadingPrefix = (name: string): string => {
  const terms = normalisedText(name)
    .split(' ')
    .filter(word => /^[\p{L}\p{N}]+$/u.test(word) && !isNumber(word) && !isStandardWord(word) && !isStandardUnit(word))
  const longest = terms.reduce((held, term) => (term.length > held.length ? term : held), '')
  return longest.slice(0, PREFIX_LENGTH)
}

const lookAlikeProducts = (db: Db, scope: Scope, typed: TypedProduct): Promise<ProductMatch[]> => {
  const prefix = leadingPrefix(typed.name)
  if (prefix.length < SHORTEST_PREFIX) return Promise.resolve([])
  const strength = normalised(typed.strength ?? '')
  const likenessOf = similarityTo(normalised(typed.name))
  return asOfOneMoment(db, async db => {
    const named = (await catalogueNames(db)).matching([prefix])
    const likely = named.filter(
      product =>
        normalised(product.strength ?? '') === strength && likenessOf(normalised(product.name)) >= SIMILARITY_FLOOR,
    )
    const ids = likely.map(({ id }) => id)
    const hidden = await hiddenTwinsAmong(db, scope, ids)
    const products = await readProducts(
      db,
      scope,
      ids.filter(id => !hidden.has(id)),
    )
    const matches: ProductMatch[] = []
    for (const product of lookAlikesAmong(typed, [...products.values()], OFFERED)) {
      matches.push({ ...product, stockItem: await stockItemFor(db, scope, product.productId) })
    }
    return matches
  })
}

export interface ProductWords {
  forms: string[]
  baseUnits: string[]
  packLevels: string[]
}

/** The words for forms, units and packs that the catalogue and the business use, the most used first. */
const productWords = async (db: Db, { businessId }: Scope): Promise<ProductWords> => {
  const columns = ['form', 'base_unit', 'pack_levels'] as const
  const listed = await db
    .selectFrom('catalogue_products')
    .select(columns)
    .select(({ fn }) => fn.countAll<number>().as('count'))
    .groupBy(columns)
    .execute()
  const locals = await db
    .selectFrom('products')
    .select(columns)
    .select(({ fn }) => fn.countAll<number>().as('count'))
    .where('business_id', '=', businessId)
    .groupBy(columns)
    .execute()
  const groups = [...listed, ...locals].map(group => ({ ...group, count: Number(group.count) }))
  return {
    forms: rankedWords(groups.map(({ form, count }) => [form ?? '', count])),
    baseUnits: rankedWords(groups.map(({ base_unit: unit, count }) => [unit, count])),
    packLevels: rankedWords(
      groups.flatMap(({ pack_levels: levels, count }) =>
        (readLevels(JSON.parse(levels)) ?? []).map(({ name }): [string, number] => [name, count]),
      ),
    ),
  }
}

export interface LookAlikeQuestion {
  name: string
  strength?: string | null
  form?: string | null
  baseUnit: string
}

export const openLookAlikes = ({ db, scope }: { db: Db; scope: Scope }) => ({
  queries: {
    lookAlikeProducts: ({ name, strength, form, baseUnit }: LookAlikeQuestion) =>
      lookAlikeProducts(db, scope, {
        name: trimmedText(name),
        strength: trimmedText(strength),
        form: trimmedText(form),
        baseUnit: trimmedText(baseUnit),
      }),
    productWords: () => productWords(db, scope),
  },
})
