/** The focus stays in the field that takes typing, whatever is pressed around it. */
import type { MouseEvent, SyntheticEvent } from 'react'

const FIELDS = 'input, select, textarea'

const FOCUSABLE = [
  'input:not(:disabled)',
  'textarea:not(:disabled)',
  'select:not(:disabled)',
  'button:not(:disabled)',
  'a[href]',
  'summary',
  'label',
  '[contenteditable]:not([contenteditable="false"])',
  '[tabindex]',
].join()

/** For dialogs and their backdrops: a press beside every control leaves the focus where it is. */
export const keepFocusOnMouseDown = (event: MouseEvent<HTMLElement>): void => {
  const pressed = event.target instanceof Element ? event.target.closest(FOCUSABLE) : null
  const inside = pressed !== event.currentTarget && event.currentTarget.contains(pressed)
  if (!pressed || !inside) event.preventDefault()
}

/** For a part that is worked from its boxes: whatever else is pressed, the focus stays in the box that takes typing. */
export const keepFocusInBox = (event: MouseEvent): void => {
  if (!(event.target instanceof HTMLInputElement)) event.preventDefault()
}

/**
 * For what stands around the screen: after a press there the keyboard still works the screen, or the next Enter would press
 * the same button again. What was being typed is taken first, as it is whenever a box is left.
 */
export const keepFocusInScreen = (event: MouseEvent): void => {
  event.preventDefault()
  const box = document.activeElement
  if (!(box instanceof HTMLInputElement)) return
  box.blur()
  box.focus()
}

export const preventDefaultHandler = (event: SyntheticEvent): void => event.preventDefault()

/**
 * What is typed takes the place of what was refused. But a name, or a batch number, in a box for figures was typed ahead for
 * what somebody thinks comes next, and so is the figure after it.
 */
export const selectRefused = (box: HTMLInputElement): void => {
  const isName = box.dataset.takesFigures !== undefined && /\p{L}/u.test(box.value)
  if (!isName) box.select()
}

/**
 * After a refused form, once the screen shows what is wrong: draw that at once, or the next key still goes where the
 * focus was.
 */
export const focusFirstInvalid = (container: HTMLElement): void => {
  const invalid = container.querySelector<HTMLElement>('[aria-invalid="true"]')
  const control = invalid?.matches(`${FIELDS}, button`)
    ? invalid
    : invalid?.querySelector<HTMLElement>(`${FIELDS}, button`)
  control?.focus()
  if (control instanceof HTMLInputElement) selectRefused(control)
}

/** Who presses Enter between two boxes goes on in the next. */
export const focusFirstEmpty = (container: HTMLElement | null): void =>
  [...(container?.querySelectorAll('input') ?? [])].find(({ value }) => value.trim() === '')?.focus()

/** From where a list is worked: its search, or its rows where it has none. */
export const focusSearch = (container: HTMLElement): void => {
  const search = container.querySelector<HTMLInputElement>('input[type="search"]')
  search?.focus()
  search?.select()
  if (!search) container.querySelector<HTMLElement>('.rows > .row[tabindex="0"]')?.focus()
}

/** For a button that goes with the filter that it clears: whoever types on means the search. */
export const focusSearchOf = (button: Element): void => {
  const around = button.closest('search, .list')?.parentElement
  if (around) focusSearch(around)
}
