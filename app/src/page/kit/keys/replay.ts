/** Gives a key back to the page as if it were typed now. */
import { flushSync } from 'react-dom'
import type { HeldKey, KeyHoldBuffer } from './key-hold-buffer.ts'
import { refuseScan } from './scans.ts'
import { focusNext } from './tab-order.ts'
import { applyKeyEdit, isTextField, takesTyping } from './text-fields.ts'

/** Of each event that gives a key back: which buffer it comes from, and when the key was typed. */
const replays = new WeakMap<Event, { buffer: KeyHoldBuffer | null; at: number }>()

export const typedAt = (event: KeyboardEvent): number => replays.get(event)?.at ?? event.timeStamp

/** What types, corrects, picks, confirms or steps back. Other keys move about, and pass; Tab only where nothing holds it. */
const HELD = /^(.|Backspace|Enter|Escape|ArrowUp|ArrowDown|F\d)$/u

/** A key that another buffer gives back is a new one. */
export const isHeldKey = (event: KeyboardEvent, buffer: KeyHoldBuffer, holdsTab: boolean): boolean =>
  replays.get(event)?.buffer !== buffer &&
  !event.ctrlKey &&
  !event.altKey &&
  !event.metaKey &&
  (HELD.test(event.key) || (holdsTab && event.key === 'Tab' && !event.shiftKey))

/** Browsers do what Enter does for a key that a person types, not for one given back: it presses a button, or sends a form. */
const enter = (target: Element | null): void => {
  if (target instanceof HTMLButtonElement) target.click()
  else if (target instanceof HTMLInputElement) target.form?.querySelector<HTMLElement>('[type="submit"]')?.click()
}

/**
 * With `toHandlers` the screen's key handlers see the key first, and it is written only when none of them took it: a
 * handler that takes a key prevents its default. Without, only a text field gets it.
 */
const replayHeldKey = (
  target: Element | null,
  { key, at }: HeldKey,
  toHandlers: boolean,
  buffer: KeyHoldBuffer | null,
): void => {
  const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })
  replays.set(event, { buffer, at })
  if (toHandlers) {
    const goesOn = (target ?? document.body).dispatchEvent(event)
    if (!goesOn) return
    const field = document.activeElement
    if (key === 'Tab') focusNext()
    else if (key === 'Enter' && target === field) enter(target)
    else if (takesTyping(field)) applyKeyEdit(field, key)
  } else if (isTextField(target)) {
    if (key === 'Enter' || key === 'Escape') {
      if (target.dispatchEvent(event) && key === 'Enter') enter(target)
    } else if (takesTyping(target) && !refuseScan(event, at)) applyKeyEdit(target, key)
  }
}

/** Each key is handled and drawn before the next one is given back, so that it finds the screen that it was typed for. */
export const replayDrawn = (held: HeldKey, toHandlers: boolean, buffer: KeyHoldBuffer | null): void =>
  flushSync(() => replayHeldKey(document.activeElement, held, toHandlers, buffer))

/** Gives keys that a closed dialog held to whatever has the focus now. */
export const handOverHeldKeys = (keys: readonly HeldKey[]): void => {
  if (keys.length === 0) return
  queueMicrotask(() => {
    for (const held of keys) {
      try {
        replayDrawn(held, true, null)
      } catch (error) {
        // Held keys are PIN digits as often as not: no log names them.
        console.error('A held key could not be handed over.', error)
      }
    }
  })
}
