/** Whether Alt and Control are held down now, for the hints that show only then. */
import { useSyncExternalStore } from 'react'

const held = { alt: false, ctrl: false }
const askers = new Set<() => void>()

const note = (alt: boolean, ctrl: boolean): void => {
  if (alt === held.alt && ctrl === held.ctrl) return
  held.alt = alt
  held.ctrl = ctrl
  for (const ask of askers) ask()
}

const hear = (event: KeyboardEvent): void => {
  // A key that is given back was pressed earlier.
  if (!event.isTrusted) return
  const pressed = event.type === 'keydown'
  note(event.key === 'Alt' ? pressed : event.altKey, event.key === 'Control' ? pressed : event.ctrlKey)
}

/** The release of a key that happens in another window is never heard. */
const letGo = (): void => note(false, false)

const letGoWhenHidden = (): void => {
  if (document.hidden) letGo()
}

/** One set of listeners for the whole page, while a part of it uses `useAltHeld`. */
const trackModifierKeys = (asker: () => void): (() => void) => {
  if (askers.size === 0) {
    window.addEventListener('keydown', hear, true)
    window.addEventListener('keyup', hear, true)
    window.addEventListener('blur', letGo)
    document.addEventListener('visibilitychange', letGoWhenHidden)
  }
  askers.add(asker)
  return () => {
    askers.delete(asker)
    if (askers.size > 0) return
    window.removeEventListener('keydown', hear, true)
    window.removeEventListener('keyup', hear, true)
    window.removeEventListener('blur', letGo)
    document.removeEventListener('visibilitychange', letGoWhenHidden)
    letGo()
  }
}

export const useAltHeld = (): boolean => useSyncExternalStore(trackModifierKeys, () => held.alt)
export const useCtrlHeld = (): boolean => useSyncExternalStore(trackModifierKeys, () => held.ctrl)
