/**
 * A double click is one press, and so is a key pressed twice at once: nobody can have read yet what the first one brought
 * up, so the second is no answer to it.
 */
import { typedAt } from './replay.ts'

/** Nobody has read anything sooner. */
const READ_MS = 400

/** Whether the key belongs to the press that brought up what is shown since then. */
export const isSecondPress = (event: KeyboardEvent, shownAt: number): boolean => typedAt(event) <= shownAt + READ_MS

/** The keys pressed last, in their order. */
const pressed: { key: string; at: number }[] = []

/** Every key comes by here; one that is given back has done so before. */
export const noteKey = (event: KeyboardEvent): void => {
  const at = typedAt(event)
  if (at <= (pressed.at(-1)?.at ?? 0)) return
  pressed.push({ key: event.key, at })
  if (pressed.length > 50) pressed.shift()
}

/**
 * Whether the key was pressed again and again without a pause, and one of those presses brought up what is shown since then.
 * Who types ahead presses one key after another.
 */
export const isPressedTwice = (event: KeyboardEvent, shownAt: number): boolean => {
  let at = typedAt(event)
  for (const before of pressed.toReversed()) {
    if (before.at >= at) continue
    if (before.key !== event.key || at > before.at + READ_MS) return false
    if (before.at <= shownAt) return true
    at = before.at
  }
  return false
}

/** What a click there is for. A button may stay and yet come to mean something else. */
const meaningAt = (x: number, y: number) => {
  const pressed = document.elementFromPoint(x, y)?.closest('button, dialog')
  return [pressed, pressed?.textContent, pressed?.ariaPressed]
}

/** What had the focus as the first click fell. */
let focused: Element | null = null

/** Whether all is as it was where the first click fell: a "+" or a digit counts as often as it is pressed. */
let unchanged = () => true

const admit = (event: MouseEvent): void => {
  const { detail, clientX, clientY } = event
  if (detail === 1) {
    focused = document.activeElement
    const before = meaningAt(clientX, clientY)
    unchanged = () => meaningAt(clientX, clientY).every((part, place) => part === before[place])
  }
  if (detail < 2 || unchanged()) return
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** Where the first click has led the focus, the second leaves it: somebody types there already. */
const leaveFocus = (event: MouseEvent): void => {
  if (event.detail > 1 && document.activeElement !== focused) event.preventDefault()
}

/** Before anything is drawn: of all who listen, the first one hears a click first. */
export const openPointer = (): void => {
  window.addEventListener('mousedown', leaveFocus, true)
  window.addEventListener('click', admit, true)
}
