import { isMadeByKey } from '../replay.ts'

/** Answers whether it holds the press now. */
type PressHolder = (event: KeyboardEvent | PointerEvent) => boolean

const holders = new Set<PressHolder>()

export const addPressHolder = (holder: PressHolder): (() => void) => {
  holders.add(holder)
  return () => holders.delete(holder)
}

/**
 * A part of the screen that isn't ready yet holds the presses made for it (`useKeyHold`). What it gives back comes in by the
 * door again, as the press that it was, and may have to wait for another part. A click that a key has made never waits: the key
 * has, and behind the keys typed since, the click would come too late.
 */
export const waits = (event: KeyboardEvent | PointerEvent): boolean =>
  !isMadeByKey(event) && [...holders].some(holds => holds(event))
