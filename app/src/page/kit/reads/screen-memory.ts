import { createContext, type SetStateAction, use, useState } from 'react'

/** What the screens remember until sign-out. The signed-in shell holds it, so that the next person finds nothing of it. */
export const ScreenMemory = createContext<Map<string, unknown> | null>(null)

/** Something that a screen remembers, under a name of its own, and its value at first. */
export interface Remembered<Value> {
  name: string
  start: Value
}

export const remembers = <Value>(name: string, start: Value): Remembered<Value> => ({ name, start })

/** Something to put into a screen's memory before it opens, so that it opens on the right view. */
export interface Left {
  name: string
  value: unknown
}

export const leave = <Value>({ name }: Remembered<Value>, value: NoInfer<Value>): Left => ({ name, value })

/** `useState` for a state that the screen remembers until sign-out. */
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
