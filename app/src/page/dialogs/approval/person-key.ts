import { cycleIndex } from '../../kit/keys/cycle-index.ts'
import { typedAt } from '../../kit/keys/replay.ts'
import { isWritten } from '../../kit/keys/text-fields.ts'
import { NO_NAME_TYPED, nameWith } from '../../kit/keys/typed-name.ts'
import { findPersonByTyping } from '../../words/people.ts'

let typed = NO_NAME_TYPED

/**
 * Picks who types their PIN next: arrows and the first letters of a name move about; Enter chooses, and so does a digit,
 * which is then the PIN's first. Answers whether the key was one for the list.
 */
export const personKey = <Person extends { name: string }>(
  event: KeyboardEvent,
  people: readonly Person[],
  selected: Person | null,
  move: (person: Person) => void,
  choose: (person: Person, firstDigit?: string) => void,
): boolean => {
  if (!selected) return false
  // "Manager 2" is a name too.
  const name = nameWith(typed, event.key, typedAt(event))
  const numbered = /.\d$/.test(name.text) && findPersonByTyping(people, name.text)
  if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
    move(people[cycleIndex(people.indexOf(selected), people.length, event.key === 'ArrowDown')] ?? selected)
  } else if (numbered) {
    typed = name
    move(numbered)
  } else if (event.key === 'Enter' || /^\d$/.test(event.key)) {
    typed = NO_NAME_TYPED
    choose(selected, event.key === 'Enter' ? undefined : event.key)
  } else if (!isWritten(event)) return false
  else {
    typed = name
    const found = findPersonByTyping(people, typed.text)
    // A blank within a name belongs to it; any other presses the button.
    if (!found && event.key === ' ') return false
    move(found ?? selected)
  }
  return true
}
