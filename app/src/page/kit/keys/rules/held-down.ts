import { isWritten, takesTyping } from '../text-fields.ts'

const repeats = (event: KeyboardEvent): boolean =>
  /^(Arrow\w+|Page\w+|Tab|Backspace|Delete)$/.test(event.key) || (isWritten(event) && takesTyping(event.target))

/** A key held down is one press: it picks or confirms once. Keys that move about, correct or write into a box repeat. */
export const isPressedAlready = (event: KeyboardEvent): boolean => event.repeat && !repeats(event)
