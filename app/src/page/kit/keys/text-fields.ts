/** The boxes that keys are written into, and writing into one as typing would. */
export type TextField = HTMLInputElement | HTMLTextAreaElement

export const isTextField = (target: unknown): target is TextField =>
  target instanceof HTMLTextAreaElement ||
  (target instanceof HTMLInputElement &&
    !/^(button|checkbox|color|file|image|radio|range|reset|submit)$/.test(target.type))

/** Where a key typed now would be written: a field that can't be typed in takes nothing from a replay either. */
export const takesTyping = (target: unknown): target is TextField =>
  isTextField(target) && !target.readOnly && !target.disabled

/** Whether the key, pressed in a text field, would be written there. */
export const isWritten = ({ key, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean =>
  [...key].length === 1 && !ctrlKey && !altKey && !metaKey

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

const sayEdited = (field: TextField) => field.dispatchEvent(new InputEvent('input', { bubbles: true }))

/** Gives the field another text. React watches the field's own `value`, and would take it for one that it wrote itself. */
export const writeText = (field: TextField, text: string): void => {
  const { prototype } = field instanceof HTMLInputElement ? HTMLInputElement : HTMLTextAreaElement
  Reflect.set(prototype, 'value', text, field)
  sayEdited(field)
}

/** Edits the field as typing would, so that the screen hears of it. */
export const applyKeyEdit = (field: TextField, key: string): void => {
  const end = field.value.length
  const edit = keyEditOf(key, field.selectionStart ?? end, field.selectionEnd ?? end)
  if (!edit) return
  if (field.selectionStart === null) {
    // A field without a selection, such as one for an e-mail address, refuses `setRangeText`.
    writeText(field, field.value.slice(0, edit.from) + edit.text + field.value.slice(edit.to))
  } else {
    field.setRangeText(edit.text, edit.from, edit.to, 'end')
    sayEdited(field)
  }
}
