import type { Core } from './core.ts'
import type { Dispatch } from './dispatch.ts'

type Queries = Core['query'] extends Dispatch<infer All> ? All : never
type Question<Q extends keyof Queries> = Parameters<Queries[Q]> extends [infer Asked] ? Asked : unknown

/** A question for every query, with each of its fields but those for pages. It doesn't compile when one is missing. */
export type EveryQuestion = {
  readonly [Q in keyof Queries]: {
    readonly [F in Exclude<keyof Question<Q>, 'limit' | 'after'>]-?: readonly Question<Q>[F][]
  }
}

/** Each query with the first value of each field, then with every other one in its place. */
export const questionsOf = (every: EveryQuestion): { type: string; [field: string]: unknown }[] =>
  Object.entries(every).flatMap(([type, fields]) => {
    const values = Object.entries<readonly unknown[]>(fields)
    const first = { type, ...Object.fromEntries(values.map(([field, [value]]) => [field, value])) }
    const others = values.flatMap(([field, [, ...more]]) => more.map(value => ({ ...first, [field]: value })))
    return [first, ...others]
  })
