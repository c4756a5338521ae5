/** Gives a key back to the page as if it were typed now. */
import { flushSync } from 'react-dom'
import type { KeyHoldBuffer } from './key-hold-buffer.ts'
import { type Press, pressOf, standsFor } from './presses.ts'
import { goesToSearch } from './rules/text-nowhere.ts'
import { focusNext } from './tab-order.ts'
import { isTextField, takesTyping, typeText } from './text-fields.ts'
import { topmostDialog } from './use-window-keys.ts'

/** By event that gives a key or a click back: the buffer that held it. */
const givenBackBy = new WeakMap<Event, KeyHoldBuffer | null>()

/** Keys that type, correct, pick, confirm, or lead on or back. Other keys only move about, and are never held. */
const HELD = /^(.|Backspace|Enter|Tab|Escape|ArrowUp|ArrowDown|F\d)$/u

/** Ctrl and a digit open another tab. */
const opensTab = ({ code }: KeyboardEvent): boolean => /^(Digit|Numpad)\d$/.test(code)

/** Whether the buffer may hold the key: not one that it is giving back itself. */
export const isHeldKey = (event: KeyboardEvent, buffer: KeyHoldBuffer): boolean =>
  !isGivenBackBy(buffer, event) &&
  (!event.ctrlKey || opensTab(event)) &&
  !event.altKey &&
  !event.metaKey &&
  HELD.test(event.key) &&
  !(event.key === 'Tab' && event.shiftKey)

/** Presses a button, or sends a form. The browser does so only for keys that a person types. */
const enter = (target: Element | null): void => {
  if (target instanceof HTMLElement && target.matches('button, summary')) target.click()
  else if (target instanceof HTMLInputElement) target.form?.querySelector<HTMLElement>('[type="submit"]')?.click()
}

const PRESSED_BY_SPACE = 'button, summary, [type="checkbox"], [type="radio"]'

/**
 * The screen's key handlers see the key first, and it is written only when none of them took it: a handler that takes a
 * key prevents its default.
 */
const replayHeldKey = (target: Element | null, press: Press, buffer: KeyHoldBuffer | null): void => {
  const { key, withCtrl: code } = press
  const ctrlKey = code !== undefined
  const event = new KeyboardEvent('keydown', { key, code: code ?? '', ctrlKey, bubbles: true, cancelable: true })
  standsFor(event, press)
  givenBackBy.set(event, buffer)
  const goesOn = (target ?? document.body).dispatchEvent(event)
  if (!goesOn || ctrlKey) return
  const field = document.activeElement
  if (key === 'Tab') focusNext()
  else if (target === field && key === 'Enter') enter(target)
  else if (target === field && key === ' ' && target?.matches(PRESSED_BY_SPACE)) (target as HTMLElement).click()
  else if (takesTyping(field) && (key === 'Backspace' || [...key].length === 1))
    typeText(key === 'Backspace' ? '' : key)
  else goesToSearch(event) // the door asks that at `keypress`, which the browser sends only for a person's key
}

/** Only where a person could still click it. What is typed after a click into a box goes there. */
const replayClick = (clicked: HTMLElement, buffer: KeyHoldBuffer | null): void => {
  const inReach = clicked.isConnected && !clicked.closest('[inert]') && (topmostDialog()?.contains(clicked) ?? true)
  if (!inReach) return
  if (isTextField(clicked)) clicked.focus()
  const event = new PointerEvent('click', { bubbles: true, cancelable: true })
  givenBackBy.set(event, buffer)
  clicked.dispatchEvent(event)
}

export const isGivenBackBy = (buffer: KeyHoldBuffer, event: Event): boolean => givenBackBy.get(event) === buffer

/** Whether a key has pressed the button, a moment ago or when it was given back. */
export const isMadeByKey = (event: Event): boolean =>
  event instanceof PointerEvent && event.detail === 0 && !givenBackBy.has(event)

/** Each key is handled and drawn before the next one is given back, so that it finds the screen that it was typed for. */
export const replayDrawn = (held: Press, buffer: KeyHoldBuffer | null): void =>
  flushSync(() =>
    held.clicked ? replayClick(held.clicked, buffer) : replayHeldKey(document.activeElement, held, buffer),
  )

/** Sends the key that is being handled to the element that has the focus now, ahead of the keys that wait. */
export const pressAgain = (event: KeyboardEvent): void => replayDrawn(pressOf(event), givenBackBy.get(event) ?? null)

/** Gives the keys that a closed dialog held to the element that has the focus now. */
export const handOverHeldKeys = (keys: readonly Press[]): void => {
  if (keys.length === 0) return
  queueMicrotask(() => {
    for (const held of keys) {
      try {
        replayDrawn(held, null)
      } catch (error) {
        // Held keys are PIN digits as often as not: no log names them.
        console.error('A held key could not be handed over.', error)
      }
    }
  })
}
