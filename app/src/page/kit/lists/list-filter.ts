import { useToday } from '../formats/clock.ts'
import { TIME_ZONE } from '../formats/country.ts'
import { type Left, leave, remembers, useScreenMemory } from '../reads/screen-memory.ts'
import { DATE_FILTER_DEFAULT, type DateFilter, dateFilterIsSet, dateRangeOf } from './date-filter.ts'

type Choices = Readonly<Record<string, readonly string[]>>
type Chosen<Of extends Choices> = { [Name in keyof Of]: Of[Name][number] }

interface Kept<Of extends Choices> {
  text: string
  date: DateFilter
  chosen: Partial<Chosen<Of>>
}

const remembersFilter = <Of extends Choices>(name: string) =>
  remembers<Kept<Of>>(name, { text: '', date: DATE_FILTER_DEFAULT, chosen: {} })

/** Whoever is sent to the list of that name finds what there is since that day, or of any day. */
export const leaveSince = (name: string, day: string | null): Left =>
  leave(remembersFilter(name), {
    text: '',
    date: day === null ? DATE_FILTER_DEFAULT : { preset: 'custom', from: day, to: '' },
    chosen: {},
  })

/**
 * By what a person narrows and orders a list: words, days, and the list's own choices, of which the first holds until
 * another is picked, and again when that one is no longer offered. It is as they left it when they come back to the screen. `asked` is what the list's query takes.
 */
export const useListFilter = <const Of extends Choices>(name: string, choices: Of) => {
  const today = useToday(TIME_ZONE)
  const [{ text, date, chosen }, keep] = useScreenMemory(remembersFilter<Of>(name))
  const first = Object.fromEntries(Object.entries(choices).map(([choice, [value]]) => [choice, value])) as Chosen<Of>
  const values = Object.fromEntries(
    Object.entries(choices).map(([choice, offered]) => [
      choice,
      offered.find(value => value === chosen[choice]) ?? offered[0],
    ]),
  ) as Chosen<Of>
  const narrowing = Object.keys(choices).filter(choice => choice !== 'sort')

  return {
    text,
    date,
    values,
    asked: { text: text.trim(), ...values, ...dateRangeOf(date, today) },
    /** Whether there may be more without it. The order hides nothing. */
    filtered: text.trim() !== '' || dateFilterIsSet(date) || narrowing.some(choice => values[choice] !== first[choice]),
    setText: (typed: string) => keep(now => ({ ...now, text: typed })),
    setDate: (days: DateFilter) => keep(now => ({ ...now, date: days })),
    choose: (choice: Partial<Chosen<Of>>) => keep(now => ({ ...now, chosen: { ...now.chosen, ...choice } })),
    clear: () =>
      keep(now => ({
        text: '',
        date: DATE_FILTER_DEFAULT,
        chosen: { ...now.chosen, ...Object.fromEntries(narrowing.map(choice => [choice, first[choice]])) },
      })),
  }
}

export type ListFilter = Pick<ReturnType<typeof useListFilter>, 'text' | 'setText' | 'filtered' | 'clear'>
