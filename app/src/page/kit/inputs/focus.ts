/** Where the focus stays or goes, so that typing always lands in the right box. */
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

/** For a dialog and its backdrop: a press that hits no control leaves the focus where it is. */
export const keepFocusOnMouseDown = (event: MouseEvent<HTMLElement>): void => {
  const pressed = event.target instanceof Element ? event.target.closest(FOCUSABLE) : null
  const inside = pressed !== event.currentTarget && event.currentTarget.contains(pressed)
  if (!pressed || !inside) event.preventDefault()
}

/** For a part of the screen with boxes: pressing its buttons leaves the focus in the box. */
export const keepFocusInBox = (event: MouseEvent): void => {
  if (!(event.target instanceof HTMLInputElement)) event.preventDefault()
}

/**
 * For a number with buttons beside it. A button that was clicked gives the focus to the number: Enter answers the form instead
 * of pressing the button once more, and typing replaces the number.
 */
export const focusNumberAfterClick = ({ currentTarget, target, detail }: MouseEvent): void => {
  const number = currentTarget.querySelector('input')
  const byKey = detail === 0
  if (byKey || target === number) return
  // Once the new number is drawn.
  queueMicrotask(() => {
    number?.focus()
    number?.select()
  })
}

/**
 * For the buttons around the screen, as the tabs: the focus stays in the screen, since the next Enter would press the same
 * button again. The box with the focus is left and entered again, so that it takes what was typed.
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
 * A click into a box for figures selects what it holds, as Tab does: the new number takes the old one's place, also where the
 * old one was just typed. The next click places the caret.
 */
export const selectClickedFigures = (): void => {
  let clicked: { box: HTMLInputElement; held: string } | null = null
  const selects = (box: EventTarget | null): box is HTMLInputElement =>
    box instanceof HTMLInputElement &&
    /^(numeric|decimal|tel)$/.test(box.inputMode || box.type) &&
    (box !== clicked?.box || box.value !== clicked.held)
  window.addEventListener('focusout', () => {
    clicked = null
  })
  window.addEventListener('mouseup', event => {
    // After the click, the browser would place the caret in what was selected before.
    if (selects(event.target)) event.preventDefault()
  })
  window.addEventListener('click', ({ target: box }) => {
    if (!selects(box)) return
    clicked = { box, held: box.value }
    // What was selected by dragging stays so.
    if (box.selectionStart === box.selectionEnd) box.select()
  })
}

/**
 * Selects a refused text, so that typing replaces it. A name or a batch number in a box for figures stays unselected: it was
 * typed ahead for a later box, and so is the figure after it.
 */
export const selectRefused = (box: HTMLInputElement): void => {
  const isName = box.dataset.takesFigures !== undefined && /\p{L}/u.test(box.value)
  if (!isName) box.select()
}

/**
 * Puts the focus into the first wrong box of a refused form. The form must be drawn by then (`flushSync`), or the next key
 * goes where the focus was.
 */
export const focusFirstInvalid = (container: HTMLElement): void => {
  const invalid = container.querySelector<HTMLElement>('[aria-invalid="true"]')
  const control = invalid?.matches(`${FIELDS}, button`)
    ? invalid
    : invalid?.querySelector<HTMLElement>(`${FIELDS}, button`)
  control?.focus()
  if (control instanceof HTMLInputElement) selectRefused(control)
}

/** For an Enter that hit no box: typing goes on in the first empty one. */
export const focusFirstEmpty = (container: HTMLElement | null): void =>
  [...(container?.querySelectorAll('input') ?? [])].find(({ value }) => value.trim() === '')?.focus()

/**
 * The `ref` of the button for the current view, such as a tab. It gets the focus when the element that had it has gone with the
 * view before. A box with `autoFocus` then takes the focus from there.
 */
export const focusIfNothingHasIt = (button: HTMLElement | null): void => {
  if (document.activeElement === document.body) button?.focus()
}

/** Puts the focus where a list is worked from: into its search, or on its rows where it has none. */
export const focusSearch = (container: HTMLElement, options?: FocusOptions): void => {
  const search = container.querySelector<HTMLInputElement>('input[type="search"]')
  search?.focus(options)
  search?.select()
  if (!search) container.querySelector<HTMLElement>('.rows > .row[tabindex="0"], .rows[tabindex="0"]')?.focus(options)
}

/** For a button that clears a filter and disappears with it: typing goes on in the search. */
export const focusSearchOf = (button: Element, options?: FocusOptions): void => {
  const around = button.closest('search, .list')?.parentElement
  if (around) focusSearch(around, options)
}

/** The `ref` of a button that goes once nothing is left for it to do. What the person reads stays where it is. */
export const focusSearchAfterwards = (button: HTMLElement | null) => () => {
  if (button && document.activeElement === button) focusSearchOf(button, { preventScroll: true })
}
