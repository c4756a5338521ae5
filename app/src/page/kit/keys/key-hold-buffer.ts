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

  /** Opens a hold. The function that it answers closes that hold, once. */
  hold(): Release {
    this.#holds++
    let open = true
    return () => {
      if (open) this.#holds--
      open = false
    }
  }

  /** Whether the key was taken. A key that is not taken is the screen's to handle now. */
  offer(key: Press): boolean {
    if (this.#holds === 0 && this.#queue.length === 0) return false
    this.#queue.push(key)
    return true
  }

  putBack(key: Press): void {
    this.#queue.unshift(key)
  }

  waiting(): readonly Press[] {
    return this.#queue
  }

  /** Takes out all waiting keys, also during an open hold: the part of the screen that held them is gone. */
  takeAll(): Press[] {
    const keys = this.#queue
    this.#queue = []
    return keys
  }

  /** Sends the next key; answers whether there was one. A key that can't be sent does not stop those after it. */
  replayNext(send: (key: Press) => void, failed: (error: unknown) => void): boolean {
    if (this.#holds > 0) return false
    const key = this.#queue.shift()
    if (!key) return false
    try {
      send(key)
    } catch (error) {
      failed(error)
    }
    return true
  }
}
