import { useState } from 'react'
import { useToday } from '../formats/clock.ts'
import { TIME_ZONE } from '../formats/country.ts'
import { type Left, leave, remembers, useScreenMemory } from '../reads/screen-memory.ts'
import { type DateFilter, type DatePreset, dateFilterOf, dateRangeOf, sameDays } from './date-filter.ts'

/** A value that was read from the records, as a person or a group. Neighbours of the same `group` stand under its name. */
export interface Named {
  value: string
  label: string
  group?: string
}

type Few = readonly string[]
/** Null while the values are being read: the chosen one holds until then. */
interface AnyOf {
  anyOf: readonly (string | Named)[] | null
}
type Narrows = Readonly<Record<string, Few | AnyOf>>
type Keeps = Readonly<Record<string, Few>>
type NoChoices = Readonly<Record<never, Few>>

type ValueOf<Offered> = Offered extends { anyOf: infer Of }
  ? ValueOf<NonNullable<Of>>
  : Offered extends readonly (infer One)[]
    ? One extends string
      ? One
      : string
    : never

type Chosen<N extends Narrows, K extends Keeps> = {
  [Name in keyof N]: ValueOf<N[Name]> | (N[Name] extends AnyOf ? '' : never)
} & { [Name in keyof K]: ValueOf<K[Name]> }

/** The filter as the list's query takes it. A choice of "any value" is left out. */
type Asked<N extends Narrows, K extends Keeps, D> = { text: string } & (D extends DatePreset
  ? { from?: string; to?: string }
  : unknown) & {
    [Name in keyof N as N[Name] extends AnyOf ? never : Name]: ValueOf<N[Name]>
  } & { [Name in keyof N as N[Name] extends AnyOf ? Name : never]?: ValueOf<N[Name]> } & {
    [Name in keyof K]: ValueOf<K[Name]>
  }

interface Kept {
  text: string
  /** Null for the days that the list begins with. */
  date: DateFilter | null
  chosen: Readonly<Record<string, string>>
}

const NOTHING_KEPT: Kept = { text: '', date: null, chosen: {} }

const remembersFilter = (name: string) => remembers<Kept>(name, NOTHING_KEPT)

/** For a link to the list of that name: it opens with everything since that day, or of any day for null. */
export const leaveSince = (name: string, day: string | null): Left =>
  leave(remembersFilter(name), {
    ...NOTHING_KEPT,
    date: day === null ? dateFilterOf('any') : { preset: 'custom', from: day, to: '' },
  })

interface Choices<N extends Narrows, K extends Keeps, D extends DatePreset | undefined> {
  /**
   * The choices that hide rows: a few values, of which the first hides nothing, or `anyOf` many, with none chosen at first.
   */
  narrows?: N
  /** The choices that hide no rows, as the order. "Clear filters" leaves them alone. */
  keeps?: K
  /** The values that choices begin with, where that isn't the first one. */
  starts?: Partial<NoInfer<Chosen<N, K>>>
  /** The days that the list begins with. Left out where it has no days. */
  days?: D
  /**
   * For a list within another, as a customer's sales: the customer. With another one the filter begins afresh. Only for a
   * `name` of null.
   */
  about?: string | null
}

/**
 * What a person searches for in a list, and how they narrow and order it:
 *
 *   const filter = useListFilter('patients.list', { narrows: { filter: PATIENT_FILTERS }, keeps: { sort: PATIENT_SORTS } })
 *   const list = useGrowingList(filter.asked, …)
 *   <ListToolbar filter={filter} …><FilterChips filter={filter} of="filter" label="patients.filter" /></ListToolbar>
 *
 * Under its name the filter is remembered until sign-out; with null it is gone once the screen is left. A value that is no
 * longer offered gives way to the one that the choice began with.
 */
export const useListFilter = <
  const N extends Narrows = NoChoices,
  const K extends Keeps = NoChoices,
  const D extends DatePreset | undefined = undefined,
>(
  name: string | null,
  { narrows, keeps, starts = {}, days, about = null }: Choices<N, K, D> = {},
) => {
  const today = useToday(TIME_ZONE)
  const remembered = useScreenMemory(remembersFilter(name ?? ''))
  const [passing, pass] = useState({ about, kept: NOTHING_KEPT })
  const kept = name !== null ? remembered[0] : passing.about === about ? passing.kept : NOTHING_KEPT
  const keep = (change: (now: Kept) => Kept) => {
    if (name !== null) remembered[1](change)
    else pass(now => ({ about, kept: change(now.about === about ? now.kept : NOTHING_KEPT) }))
  }

  const offered: Record<string, AnyOf['anyOf']> = {}
  const first: Record<string, string> = {}
  const values: Record<string, string> = {}
  const asked: Record<string, string> = { text: kept.text.trim() }
  for (const [choice, of] of Object.entries<Few | AnyOf>({ ...narrows, ...keeps })) {
    const many = 'anyOf' in of
    const known = many ? of.anyOf : of
    const begins = (starts as Record<string, string>)[choice] ?? (many ? '' : (of[0] ?? ''))
    const chosen = kept.chosen[choice] ?? begins
    const value = known === null || known.some(one => choiceValue(one) === chosen) ? chosen : begins
    offered[choice] = known
    first[choice] = begins
    values[choice] = value
    if (value !== '') asked[choice] = value
  }
  const startDays = dateFilterOf(days ?? 'any')
  const date = (days && kept.date) ?? startDays
  const narrowing = Object.keys(narrows ?? {})

  return {
    text: kept.text,
    date,
    values: values as Chosen<N, K>,
    asked: { ...asked, ...dateRangeOf(date, today) } as Asked<N, K, D>,
    /** Whether the filter may hide rows. */
    filtered:
      kept.text.trim() !== '' ||
      !sameDays(date, startDays) ||
      narrowing.some(choice => values[choice] !== first[choice]),
    /** The values of each choice, for the chips. */
    offered: offered as Readonly<Record<keyof N | keyof K, AnyOf['anyOf']>>,
    first: first as Chosen<N, K>,
    startDays,
    setText: (text: string) => keep(now => ({ ...now, text })),
    setDate: (covered: DateFilter) => keep(now => ({ ...now, date: covered })),
    choose: (choice: Partial<Chosen<N, K>>) => keep(now => ({ ...now, chosen: { ...now.chosen, ...choice } })),
    clear: () =>
      keep(now => ({
        ...NOTHING_KEPT,
        chosen: Object.fromEntries(Object.entries(now.chosen).filter(([choice]) => !narrowing.includes(choice))),
      })),
  }
}

export const choiceValue = (one: string | Named): string => (typeof one === 'string' ? one : one.value)

/** What a list and its toolbar need of the filter. */
export type ListFilter = Pick<ReturnType<typeof useListFilter>, 'text' | 'setText' | 'filtered' | 'clear'>
