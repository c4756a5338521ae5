import { createContext, type RefObject, use, useEffectEvent, useLayoutEffect } from 'react'

/** The modal dialog that a part of the screen stands in; null for the screen itself. */
export const DialogAround = createContext<RefObject<HTMLDialogElement | null> | null>(null)

export const topmostDialog = () => [...document.querySelectorAll('dialog:modal')].at(-1) ?? null

interface WindowKeysOptions {
  active?: boolean
  /** Before every other handler of the page. */
  first?: boolean
  /** Also while a dialog stands above the part. */
  underDialogs?: boolean
}

/**
 * Hears each key pressed anywhere in the window, from the moment the part is drawn, so that none is missed, not even one
 * pressed while a slow PC was still drawing. The key that opened the part is still on its way through the page then, and
 * is not for it: an Enter would answer the very question that it asked.
 */
export const useWindowKeys = (
  onKey: (event: KeyboardEvent) => void,
  { active = true, first = false, underDialogs = false }: WindowKeysOptions = {},
): void => {
  const hear = useEffectEvent(onKey)
  const around = use(DialogAround)
  useLayoutEffect(() => {
    if (!active) return
    const opening = window.event
    const listener = (event: KeyboardEvent) => {
      if (event !== opening && (underDialogs || topmostDialog() === (around?.current ?? null))) hear(event)
    }
    window.addEventListener('keydown', listener, first)
    return () => window.removeEventListener('keydown', listener, first)
  }, [active, first, around, underDialogs])
}
