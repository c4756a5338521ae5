import { setTimeout } from 'node:timers/promises'
import type { PharmacyPc } from '@corvessa/testing'

/** Of those who ask for a turn, how many buy nothing until one does. */
const LOOK_FIRST = 50

/**
 * Asks for a turn every few milliseconds, as a sale does; now and then somebody buys. Answers what tells how long one waited
 * for their turn at most.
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
