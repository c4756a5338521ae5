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

const sayEdited = (field: TextField) => field.dispatchEvent(new InputEvent('input', { bubbles: true }))

/** Gives the field another text. React watches the field's own `value`, and would take it for one that it wrote itself. */
export const writeText = (field: TextField, text: string): void => {
  const { prototype } = field instanceof HTMLInputElement ? HTMLInputElement : HTMLTextAreaElement
  Reflect.set(prototype, 'value', text, field)
  sayEdited(field)
}

/** Writes or erases in the field as the typed key would. */
export const applyKeyEdit = (field: TextField, key: string): void => {
  const erases = key === 'Backspace'
  if (!erases && [...key].length !== 1) return
  const text = erases ? '' : key
  const to = field.selectionEnd ?? field.value.length
  const selected = field.selectionStart ?? to
  const from = erases && selected === to ? Math.max(0, to - 1) : selected
  if (field.selectionStart === null) {
    // A field without a selection, such as one for an e-mail address, refuses `setRangeText`.
    writeText(field, field.value.slice(0, from) + text + field.value.slice(to))
  } else {
    field.setRangeText(text, from, to, 'end')
    sayEdited(field)
  }
}
