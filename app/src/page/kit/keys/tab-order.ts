const STOPS = 'input, select, textarea, button, a[href], summary, [tabindex]'

/** Does what Tab does, for one that was typed before its screen was there. */
export const focusNext = (): void => {
  const around = [...document.querySelectorAll('dialog:modal')].at(-1) ?? document.body
  const stops = [...around.querySelectorAll<HTMLElement>(STOPS)].filter(
    stop => stop.tabIndex >= 0 && !stop.matches(':disabled, [inert] *') && stop.checkVisibility(),
  )
  const next = stops[stops.indexOf(document.activeElement as HTMLElement) + 1]
  next?.focus()
  if (next instanceof HTMLInputElement) next.select()
}
