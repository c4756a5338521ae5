const STOPS = 'input, select, textarea, button, a[href], summary, [tabindex]'

/** Does what Tab does, for one that was typed before its screen was there. */
export const focusNext = (): void => {
  const around = [...document.querySelectorAll('dialog:modal')].at(-1) ?? document.body
  const stops = [...around.querySelectorAll<HTMLElement>(STOPS)].filter(
    stop => stop.tabIndex >= 0 && !stop.matches(':disabled, [inert] *') && stop.checkVisibility(),
  )
  // What has the focus may be no stop itself: a row that is picked only now.
  const from = document.activeElement ?? around
  const next = stops.find(stop => from.compareDocumentPosition(stop) & Node.DOCUMENT_POSITION_FOLLOWING)
  next?.focus()
  if (next instanceof HTMLInputElement) next.select()
}
