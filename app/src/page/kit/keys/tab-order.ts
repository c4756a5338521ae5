const STOPS = 'input, select, textarea, button, a[href], summary, [tabindex]'

/** Moves the focus as Tab does, for a Tab that was held. */
export const focusNext = (): void => {
  const around = [...document.querySelectorAll('dialog:modal')].at(-1) ?? document.body
  const stops = [...around.querySelectorAll<HTMLElement>(STOPS)].filter(
    stop => stop.tabIndex >= 0 && !stop.matches(':disabled, [inert] *') && stop.checkVisibility(),
  )
  // The element with the focus may be no stop itself, such as a row that has just been picked.
  const from = document.activeElement ?? around
  const next = stops.find(stop => from.compareDocumentPosition(stop) & Node.DOCUMENT_POSITION_FOLLOWING)
  next?.focus()
  if (next instanceof HTMLInputElement) next.select()
}
