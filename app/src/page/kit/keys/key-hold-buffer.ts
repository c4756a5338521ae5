/**
 * Keys typed while a part of the screen is not ready for them: held in order, and given back in order once it is.
 *
 * What holds: no key is given out while a hold is open; a key typed while earlier ones wait goes behind them, never
 * ahead; no key is lost and none is given out twice.
 */
import type { Press } from './presses.ts'

export type Release = () => void

export class KeyHoldBuffer {
  #holds = 0
  #queue: Press[] = []
  /** A key has been given out, and the queue has not been found empty since. */
  #replaying = false

  /** Opens a hold. The function that it answers closes that hold, once. */
  hold(): Release {
    this.#holds++
    let open = true
    return () => {
      if (open) this.#holds--
      open = false
    }
  }

  holding(): boolean {
    return this.#holds > 0
  }

  /** Whether the key was taken. A key that is not taken is the screen's to handle now. */
  offer(key: Press): boolean {
    if (!this.holding() && this.#queue.length === 0 && !this.#replaying) return false
    this.#queue.push(key)
    return true
  }

  putBack(key: Press): void {
    this.#queue.unshift(key)
  }

  waiting(): readonly Press[] {
    return this.#queue
  }

  next(): Press | undefined {
    if (this.holding()) return undefined
    const key = this.#queue.shift()
    this.#replaying = key !== undefined
    return key
  }

  /** Takes out all waiting keys, also during an open hold: the part of the screen that held them is gone. */
  takeAll(): Press[] {
    const keys = this.#queue
    this.#queue = []
    this.#replaying = false
    return keys
  }

  /** Sends the next key; answers whether there was one. A key that can't be sent does not stop those after it. */
  replayNext(send: (key: Press) => void, failed: (error: unknown) => void): boolean {
    const key = this.next()
    if (key === undefined) return false
    try {
      send(key)
    } catch (error) {
      failed(error)
    }
    return true
  }
}
