/** Answers whether it holds the press now. */
type PressHolder = (event: KeyboardEvent | PointerEvent) => boolean

const holders = new Set<PressHolder>()

export const addPressHolder = (holder: PressHolder): (() => void) => {
  holders.add(holder)
  return () => holders.delete(holder)
}

/**
 * A part of the screen that isn't ready yet holds the presses made for it (`useKeyHold`). What it gives back comes in by the
 * door again, as the press that it was, and may have to wait for another part.
 */
export const waits = (event: KeyboardEvent | PointerEvent): boolean => [...holders].some(holds => holds(event))
