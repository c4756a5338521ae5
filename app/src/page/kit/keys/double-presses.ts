/**
 * A double click is one press, and so is a key pressed twice at once: nobody can have read yet what the first one brought
 * up, so the second is no answer to it.
 */
import { typedAt } from './replay.ts'

/** Nobody has read anything sooner. */
const READ_MS = 400

/** Whether the key belongs to the press that brought up what is shown since then. */
export const isSecondPress = (event: KeyboardEvent, shownAt: number): boolean => typedAt(event) <= shownAt + READ_MS

interface Pressed {
  key: string
  at: number
}

let last: Pressed = { key: '', at: 0 }
let before = last

/** Every key comes by here, and once more when it is given back. */
export const noteKey = (event: KeyboardEvent): void => {
  before = last
  last = { key: event.key, at: typedAt(event) }
}

/** Whether the key is the second half of one that was pressed twice. Who types ahead presses one key after another. */
export const isPressedTwice = (event: KeyboardEvent): boolean => {
  const apart = typedAt(event) - before.at
  return event.key === before.key && apart > 0 && apart <= READ_MS
}

/** What a click there is for. A button may stay and yet come to mean something else. */
const meaningAt = (x: number, y: number) => {
  const pressed = document.elementFromPoint(x, y)?.closest('button, dialog')
  return [pressed, pressed?.textContent, pressed?.ariaPressed]
}

/** Whether all is as it was where the first click fell: a "+" or a digit counts as often as it is pressed. */
let unchanged = () => true

const admit = (event: MouseEvent): void => {
  const { detail, clientX, clientY } = event
  if (detail === 1) {
    const before = meaningAt(clientX, clientY)
    unchanged = () => meaningAt(clientX, clientY).every((part, place) => part === before[place])
  }
  if (detail < 2 || unchanged()) return
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** Before anything is drawn: of all who listen, the first one hears a click first. */
export const openPointer = (): void => window.addEventListener('click', admit, true)
