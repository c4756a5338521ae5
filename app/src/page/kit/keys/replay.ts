/** Gives a key back to the page as if it were typed now. */
import { flushSync } from 'react-dom'
import type { KeyHoldBuffer } from './key-hold-buffer.ts'
import { newPress, type Press } from './presses.ts'
import { focusNext } from './tab-order.ts'
import { applyKeyEdit, takesTyping } from './text-fields.ts'

const presses = new WeakMap<Event, Press>()

/** Of each event that gives a key back: which buffer it comes from. */
const givenBackBy = new WeakMap<Event, KeyHoldBuffer | null>()

/** An event that gives a key back stands for the press that it was. */
export const pressOf = (event: KeyboardEvent): Press => {
  const press = presses.get(event) ?? newPress(event.key, event.timeStamp)
  presses.set(event, press)
  return press
}

/** For a part that has the key wait; or has a button wait, which does what the key does. */
export const pressNow = (key: string): Press => {
  const { event } = window
  const typed = event instanceof KeyboardEvent && event.key === key
  return typed ? pressOf(event) : { key, at: event?.timeStamp ?? performance.now() }
}

export const typedAt = (event: KeyboardEvent): number => pressOf(event).at

/** What types, corrects, picks, confirms, or leads on or back. Other keys move about, and pass. */
const HELD = /^(.|Backspace|Enter|Tab|Escape|ArrowUp|ArrowDown|F\d)$/u

/** A key that another buffer gives back is a new one. */
export const isHeldKey = (event: KeyboardEvent, buffer: KeyHoldBuffer): boolean =>
  givenBackBy.get(event) !== buffer &&
  !event.ctrlKey &&
  !event.altKey &&
  !event.metaKey &&
  HELD.test(event.key) &&
  !(event.key === 'Tab' && event.shiftKey)

/** Browsers do what Enter does for a key that a person types, not for one given back: it presses a button, or sends a form. */
const enter = (target: Element | null): void => {
  if (target instanceof HTMLButtonElement) target.click()
  else if (target instanceof HTMLInputElement) target.form?.querySelector<HTMLElement>('[type="submit"]')?.click()
}

/**
 * The screen's key handlers see the key first, and it is written only when none of them took it: a handler that takes a
 * key prevents its default.
 */
const replayHeldKey = (target: Element | null, press: Press, buffer: KeyHoldBuffer | null): void => {
  const { key } = press
  const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })
  presses.set(event, press)
  givenBackBy.set(event, buffer)
  const goesOn = (target ?? document.body).dispatchEvent(event)
  if (!goesOn) return
  const field = document.activeElement
  if (key === 'Tab') focusNext()
  else if (key === 'Enter' && target === field) enter(target)
  else if (takesTyping(field)) applyKeyEdit(field, key)
}

/** Each key is handled and drawn before the next one is given back, so that it finds the screen that it was typed for. */
export const replayDrawn = (held: Press, buffer: KeyHoldBuffer | null): void =>
  flushSync(() => replayHeldKey(document.activeElement, held, buffer))

/** For a key that is still on its way, and now goes to what has got the focus. Those that wait stay behind it. */
export const pressAgain = (event: KeyboardEvent): void => replayDrawn(pressOf(event), givenBackBy.get(event) ?? null)

/** Gives keys that a closed dialog held to whatever has the focus now. */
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
