import { createContext, type SetStateAction, use, useState } from 'react'

/** What the screens of one sign-in remember. The signed-in shell holds it, so that nothing passes to the next person. */
export const ScreenMemory = createContext<Map<string, unknown> | null>(null)

/**
 * A screen's state that is there again when the screen is opened anew. Each name belongs to one screen, which alone
 * knows the type of what it keeps under it.
 */
export const useScreenMemory = <Value>(name: string, initial: Value) => {
  const memory = use(ScreenMemory)
  const [value, setValue] = useState(() => (memory?.has(name) ? (memory.get(name) as Value) : initial))

  const keep = (next: SetStateAction<Value>): void =>
    setValue(before => {
      const now = next instanceof Function ? next(before) : next
      memory?.set(name, now)
      return now
    })
  return [value, keep] as const
}
