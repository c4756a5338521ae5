import { isWholeNumber } from '../vocabulary/checks.ts'
import { isOneOf } from '../vocabulary/lists.ts'

/**
 * Checks of a payload's form. An entry is signed, but its PC may be broken or stolen: an entry without the right form
 * changes nothing on any PC.
 *
 *   carries: fields<PackLevelAdded>({ productId: isText, packLevel: isPackLevel, by: isText })
 */
export type Is<T> = (value: unknown) => value is T

/** A field that may be missing, as in entries of an earlier version. */
export interface Maybe<T> {
  readonly unlessAbsent: Is<T>
}

export type Fields<P> = {
  readonly [Name in keyof P]-?: undefined extends P[Name] ? Maybe<Exclude<P[Name], undefined>> : Is<P[Name]>
}

export const isText: Is<string> = value => typeof value === 'string'

export const isFlag: Is<boolean> = value => typeof value === 'boolean'

export const isWhole: Is<number> = value => isWholeNumber(value, Number.MIN_SAFE_INTEGER)

export const isCount: Is<number> = value => isWholeNumber(value, 1)

/** One of a few words. */
export const isOne =
  <const Word extends string>(...words: readonly Word[]): Is<Word> =>
  (value): value is Word =>
    isOneOf(words, value)

export const maybe = <T>(is: Is<T>): Maybe<T> => ({ unlessAbsent: is })

export const orNone =
  <T>(is: Is<T>): Is<T | null> =>
  (value): value is T | null =>
    value === null || is(value)

export const listOf =
  <T>(is: Is<T>): Is<T[]> =>
  (value): value is T[] =>
    Array.isArray(value) && value.every(is)

/** Other fields may be there too: a newer version of the program may have added them. */
export const fields = <P extends object>(named: Fields<P>): Is<P> => {
  const checks = Object.entries<Is<unknown> | Maybe<unknown>>(named)
  return (value): value is P =>
    typeof value === 'object' &&
    value !== null &&
    checks.every(([name, check]) => {
      const held = (value as Readonly<Record<string, unknown>>)[name]
      return typeof check === 'function' ? check(held) : held === undefined || check.unlessAbsent(held)
    })
}
