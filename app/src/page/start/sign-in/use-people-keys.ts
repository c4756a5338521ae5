/** The keys of the names on the sign-in screen: the first letters of a name or the arrows find it, and Enter picks it. */
import { type RefObject, useEffect, useRef } from 'react'
import { typedAt } from '../../kit/keys/presses.ts'
import { isWritten } from '../../kit/keys/text-fields.ts'
import { NO_NAME_TYPED, nameWith } from '../../kit/keys/typed-name.ts'
import { useWindowKeys } from '../../kit/keys/use-window-keys.ts'
import { findPersonByTyping } from '../../words/people.ts'
import { peopleGridColumns } from './people-grid.tsx'

interface PeopleKeys<Person> {
  grid: RefObject<HTMLElement | null>
  people: readonly Person[]
  active: boolean
  onPick: (person: Person) => void
}

export const usePeopleKeys = <Person extends { name: string }>({
  grid,
  people,
  active,
  onPick,
}: PeopleKeys<Person>): void => {
  const typed = useRef(NO_NAME_TYPED)
  const tiles = () => [...(grid.current?.querySelectorAll('button') ?? [])]

  useEffect(() => {
    if (!active) typed.current = NO_NAME_TYPED
  }, [active])

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new list may lack the person whose tile had the focus
  useEffect(() => {
    if (!active || document.activeElement !== document.body) return
    // After a typed name that isn't in the list, no tile gets the focus.
    const place = typed.current === NO_NAME_TYPED ? grid.current?.querySelector('button') : grid.current
    place?.focus()
  }, [active, grid, people])

  const moveBy = (step: (columns: number) => number, focused: number) => {
    const all = tiles()
    const target = focused < 0 ? 0 : focused + step(peopleGridColumns(all))
    all[Math.min(Math.max(target, 0), all.length - 1)]?.focus()
  }

  /** Answers whether the key belongs to a name. A name that isn't in the list takes the focus off the tiles. */
  const typeAhead = (key: string, now: number): boolean => {
    const name = nameWith(typed.current, key, now)
    // No name begins with a digit: it is from a scan, or from a PIN typed too soon. A space alone presses the tile.
    if (name.text === key && !/\p{L}/u.test(key)) return false
    typed.current = name
    const found = findPersonByTyping(people, name.text.trimEnd())
    const place = found ? tiles()[people.indexOf(found)] : grid.current
    place?.focus()
    return true
  }

  useWindowKeys(
    event => {
      if (event.ctrlKey || event.altKey || event.metaKey) return
      const focused = tiles().findIndex(tile => tile.matches(':focus'))
      const step = STEPS[event.key]
      const person = people[focused]
      if (step) moveBy(step, focused)
      else if (event.key === 'Enter' && person) onPick(person)
      else if (!isWritten(event) || !typeAhead(event.key, typedAt(event))) return
      event.preventDefault()
    },
    { active },
  )
}

const STEPS: Partial<Record<string, (columns: number) => number>> = {
  ArrowRight: () => 1,
  ArrowLeft: () => -1,
  ArrowDown: columns => columns,
  ArrowUp: columns => -columns,
}
