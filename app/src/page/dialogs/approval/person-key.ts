import { useLayoutEffect, useRef } from 'react'
import { cycleIndex } from '../../kit/keys/cycle-index.ts'
import { typedAt } from '../../kit/keys/presses.ts'
import { isWritten } from '../../kit/keys/text-fields.ts'
import { NO_NAME_TYPED, nameWith } from '../../kit/keys/typed-name.ts'
import { findPersonByTyping } from '../../words/people.ts'

interface Person {
  staffMemberId: string
  name: string
}

/** In place of a person's id: nobody in the list has the typed name. */
const NOBODY = ''

/** The person who types their PIN next: the one that the keys led to, else the one who asks, else the first. */
export const selectedPerson = <One extends Person>(people: readonly One[], ledTo: string | null, asking: string) => {
  const withId = (id: string | null) => people.find(({ staffMemberId }) => staffMemberId === id)
  return ledTo === NOBODY ? null : (withId(ledTo) ?? withId(asking) ?? people[0] ?? null)
}

/** For the list of people: keeps the focus on the selected person. */
export const useSelectedFocus = (selected: Person | null) => {
  const list = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another person alone is the reason
  useLayoutEffect(() => {
    const row = list.current?.querySelector<HTMLElement>('[aria-pressed="true"]')
    ;(row ?? list.current)?.focus()
  }, [selected?.staffMemberId])
  return list
}

let typed = NO_NAME_TYPED

/**
 * Picks the person who types their PIN next: arrows and the first letters of a name move about; Enter chooses, and so does
 * a digit, which is then the PIN's first. A name that isn't in the list selects nobody: else a PIN could count against the
 * wrong person.
 * Answers whether the key was one for the list.
 */
export const personKey = <One extends Person>(
  event: KeyboardEvent,
  people: readonly One[],
  selected: One | null,
  leadTo: (staffMemberId: string) => void,
  choose: (person: One, firstDigit?: string) => void,
): boolean => {
  const { key } = event
  if (people.length === 0) return false
  if (key === 'ArrowDown' || key === 'ArrowUp') {
    const at = selected ? cycleIndex(people.indexOf(selected), people.length, key === 'ArrowDown') : 0
    leadTo(people[at]?.staffMemberId ?? NOBODY)
    return true
  }
  const name = nameWith(typed, key, typedAt(event))
  const found = findPersonByTyping(people, name.text.trimEnd())
  // "Manager 2" is a name too.
  const isDigit = /^\d$/.test(key) && !(name.text !== key && found) && !/ \d+$/.test(name.text)
  if (key === 'Enter' || isDigit) {
    typed = NO_NAME_TYPED
    if (selected) choose(selected, isDigit ? key : undefined)
    return true
  }
  // A blank within a name belongs to it; any other presses the button.
  if (!isWritten(event) || name.text === ' ') return false
  typed = name
  leadTo(found?.staffMemberId ?? NOBODY)
  return true
}
