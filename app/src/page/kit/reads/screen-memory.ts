import { createContext, type SetStateAction, use, useState } from 'react'

/** What the screens of one sign-in remember. The signed-in shell holds it, so that nothing passes to the next person. */
export const ScreenMemory = createContext<Map<string, unknown> | null>(null)

/** Something that a screen finds again when it is opened anew. */
export interface Remembered<Value> {
  /** Belongs to this alone. */
  name: string
  /** Holds until something else was chosen. */
  start: Value
}

export const remembers = <Value>(name: string, start: Value): Remembered<Value> => ({ name, start })

/** What a screen that is opened next finds, as if it had been left that way. */
export interface Left {
  name: string
  value: unknown
}

export const leave = <Value>({ name }: Remembered<Value>, value: NoInfer<Value>): Left => ({ name, value })

/** A screen's state that is there again when the screen is opened anew. */
export const useScreenMemory = <Value>({ name, start }: Remembered<Value>) => {
  const memory = use(ScreenMemory)
  const [value, setValue] = useState(() => (memory?.has(name) ? (memory.get(name) as Value) : start))

  const keep = (next: SetStateAction<Value>): void =>
    setValue(before => {
      const now = next instanceof Function ? next(before) : next
      memory?.set(name, now)
      return now
    })
  return [value, keep] as const
}
