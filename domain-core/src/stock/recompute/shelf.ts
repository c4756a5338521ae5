import { addHeld, type Held, type Movement } from '../stock-movements.ts'

/** Holds how much there is of each batch of a stock item while its history is gone through. */
export const openShelf = (held: Held) => {
  let total = 0
  /** How many batches are below zero, and how many have something to give. */
  let short = 0
  let giving = 0

  const count = (batchId: string | null, by: 1 | -1): void => {
    const units = held.get(batchId) ?? 0
    if (batchId === null || units === 0) return
    if (units < 0) short += by
    else giving += by
  }
  for (const [batchId, units] of held) {
    total += units
    count(batchId, 1)
  }

  const move = (batchId: string | null, baseUnits: number): void => {
    count(batchId, -1)
    addHeld(held, batchId, baseUnits)
    count(batchId, 1)
    total += baseUnits
  }

  return {
    held: held as ReadonlyMap<string | null, number>,
    get total() {
      return total
    },
    move,
    moveAll: (movements: readonly Pick<Movement, 'batchId' | 'baseUnits'>[]): void => {
      for (const { batchId, baseUnits } of movements) move(batchId, baseUnits)
    },

    /** Whether a batch is below zero, another has something to give, and the stock item as a whole isn't short. */
    canCover: (): boolean => total >= 0 && short > 0 && giving > 0,
  }
}
