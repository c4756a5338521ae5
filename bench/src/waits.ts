import { setTimeout } from 'node:timers/promises'
import type { PharmacyPc } from '@corvessa/testing'

/** One turn in so many is used for a sale. */
const LOOK_FIRST = 50

/**
 * Asks for a transaction every few milliseconds, as a sale does, and now and then makes a sale with `buy`. Answers a function
 * that ends this, and tells the longest wait in milliseconds: `const longest = watchWaits(pc)`, then `await longest()`.
 */
export const watchWaits = ({ db }: Pick<PharmacyPc, 'db'>, buy = async () => {}): (() => Promise<number>) => {
  let longest = 0
  let isOver = false
  const watch = async () => {
    for (let turn = 1; !isOver; turn++) {
      const asked = performance.now() + 2
      await setTimeout(2)
      await db.transaction().execute(async () => {})
      longest = Math.max(longest, performance.now() - asked)
      if (turn % LOOK_FIRST === 0) await buy()
    }
  }
  const watching = watch()
  return async () => {
    isOver = true
    await watching
    return longest
  }
}
