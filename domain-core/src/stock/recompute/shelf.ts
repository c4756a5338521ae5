import { addHeld, type Held, type Movement } from '../stock-movements.ts'

/** What a stock item holds while its past is gone through. */
export const openShelf = (held: Held) => {
  let total = 0
  for (const units of held.values()) total += units

  const move = (batchId: string | null, baseUnits: number): void => {
    addHeld(held, batchId, baseUnits)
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
    canCover: (): boolean => {
      if (total < 0) return false
      let isShort = false
      let canGive = false
      for (const [batchId, units] of held) {
        if (batchId === null) continue
        isShort ||= units < 0
        canGive ||= units > 0
      }
      return isShort && canGive
    },
  }
}
