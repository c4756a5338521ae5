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

/**
 * Writes in place of the selected text of the box that has the focus, or erases it, as the keyboard would: the limits of the
 * box hold, and Ctrl+Z takes it back. No newer function of the browser does that.
 */
export const typeText = (text: string): void => {
  document.execCommand(text === '' ? 'delete' : 'insertText', false, text)
}
