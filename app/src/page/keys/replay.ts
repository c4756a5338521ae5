/** Gives a key back to the page as if it were typed now. */
import { flushSync } from 'react-dom'
import type { KeyHoldBuffer } from './key-hold-buffer.ts'

type TextField = HTMLInputElement | HTMLTextAreaElement

export const isTextField = (target: unknown): target is TextField =>
  target instanceof HTMLTextAreaElement ||
  (target instanceof HTMLInputElement &&
    !/^(button|checkbox|color|file|image|radio|range|reset|submit)$/.test(target.type))

/** Where a key typed now would be written: a field that can't be typed in takes nothing from a replay either. */
const takesTyping = (target: unknown): target is TextField =>
  isTextField(target) && !target.readOnly && !target.disabled

interface KeyEdit {
  from: number
  to: number
  text: string
}

/** What a key does to a text whose selection is given; null when it changes nothing. */
const keyEditOf = (key: string, selectionStart: number, selectionEnd: number): KeyEdit | null => {
  if (key === 'Backspace') {
    const from = selectionStart === selectionEnd ? selectionStart - 1 : selectionStart
    return from < 0 ? null : { from, to: selectionEnd, text: '' }
  }
  return [...key].length === 1 ? { from: selectionStart, to: selectionEnd, text: key } : null
}

const writtenPastReact = Object.getOwnPropertyDescriptor(globalThis.HTMLInputElement?.prototype ?? {}, 'value')?.set

/** Edits the field as typing would, so that the screen hears of it. */
const applyKeyEdit = (field: TextField, key: string): void => {
  const end = field.value.length
  const edit = keyEditOf(key, field.selectionStart ?? end, field.selectionEnd ?? end)
  if (!edit) return
  if (field.selectionStart === null) {
    // A field without a selection, such as one for an e-mail address, refuses `setRangeText`.
    writtenPastReact?.call(field, field.value.slice(0, edit.from) + edit.text + field.value.slice(edit.to))
  } else {
    field.setRangeText(edit.text, edit.from, edit.to, 'end')
  }
  field.dispatchEvent(new InputEvent('input', { bubbles: true }))
}

/** Which buffer replayed an event. Another buffer takes the same event for a new key. */
const replayedBy = new WeakMap<Event, KeyHoldBuffer>()

/** Only what types, corrects, confirms or steps back is held; the rest moves about and always passes. */
export const isHeldKey = (event: KeyboardEvent, buffer: KeyHoldBuffer): boolean =>
  replayedBy.get(event) !== buffer &&
  !event.ctrlKey &&
  !event.altKey &&
  !event.metaKey &&
  ([...event.key].length === 1 || ['Backspace', 'Enter', 'Escape'].includes(event.key))

/**
 * With `toHandlers` the screen's key handlers see the key first, and it is written only when none of them took it: a
 * handler that takes a key prevents its default. Without, only a text field gets it.
 */
export const replayHeldKey = (
  target: Element | null,
  key: string,
  toHandlers: boolean,
  buffer: KeyHoldBuffer | null,
): void => {
  const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })
  if (buffer) replayedBy.set(event, buffer)
  if (toHandlers) {
    const goesOn = (target ?? document.body).dispatchEvent(event)
    const field = document.activeElement
    if (goesOn && takesTyping(field)) applyKeyEdit(field, key)
  } else if (isTextField(target)) {
    if (key === 'Enter' || key === 'Escape') target.dispatchEvent(event)
    else if (takesTyping(target)) applyKeyEdit(target, key)
  }
}

/** Each key is handled and drawn before the next one is given back, so that it finds the screen that it was typed for. */
export const replayDrawn = (key: string, toHandlers: boolean, buffer: KeyHoldBuffer | null): void =>
  flushSync(() => replayHeldKey(document.activeElement, key, toHandlers, buffer))

/** Gives keys that a closed dialog held to whatever has the focus now. */
export const handOverHeldKeys = (keys: readonly string[]): void => {
  if (keys.length === 0) return
  queueMicrotask(() => {
    for (const key of keys) {
      try {
        replayDrawn(key, true, null)
      } catch (error) {
        // Held keys are PIN digits as often as not: no log names them.
        console.error('A held key could not be handed over.', error)
      }
    }
  })
}
