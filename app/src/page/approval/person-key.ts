import { cycleIndex } from '../keys/cycle-index.ts'
import { isWritten } from '../keys/text-fields.ts'
import { findPersonByTyping } from '../signin/people.ts'

/**
 * Picks who types their PIN next: arrows and first letters move about; Enter chooses, and so does a digit, which is then
 * the PIN's first. Answers whether the key was one for the list.
 */
export const personKey = <Person extends { name: string }>(
  event: KeyboardEvent,
  people: readonly Person[],
  selected: Person | null,
  move: (person: Person) => void,
  choose: (person: Person, firstDigit?: string) => void,
): boolean => {
  if (!selected) return false
  if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
    move(people[cycleIndex(people.indexOf(selected), people.length, event.key === 'ArrowDown')] ?? selected)
  } else if (event.key === 'Enter') choose(selected)
  else if (!isWritten(event) || event.key === ' ') return false
  else if (/^\d$/.test(event.key)) choose(selected, event.key)
  else move(findPersonByTyping(people, event.key) ?? selected)
  return true
}
