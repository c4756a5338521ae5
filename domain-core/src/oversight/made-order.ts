/**
 * In which order changes of one thing were made, as far as their makers knew.
 *
 * A change carries how far each PC's entries were held when it was made. What it had seen was made before it, whatever
 * the clocks said; between changes that had not seen each other, their positions decide.
 */
import type { SeenVector } from '../log/entry.ts'

/** A change as it is ordered; without `seen` when an old program made it. */
export interface Made {
  readonly position: string
  readonly deviceId: string
  readonly sequence: number
  readonly seen: SeenVector | null
}

export const hadSeen = (seen: SeenVector, deviceId: string, sequence: number): boolean =>
  seen.some(([device, upTo]) => device === deviceId && upTo >= sequence)

const saw = (change: Made, other: Made): boolean =>
  change !== other && change.seen !== null && hadSeen(change.seen, other.deviceId, other.sequence)

/** The changes, given by position, in the order in which they were made. */
export const madeOrder = <T extends Made>(changes: readonly T[]): readonly T[] => {
  if (!anySawLater(changes)) return changes
  const left = [...changes]
  const made: T[] = []
  while (left.length > 0) {
    const next = left.findIndex(change => !left.some(other => saw(change, other)))
    // Only forged entries can each have seen the other.
    made.push(...left.splice(Math.max(next, 0), 1))
  }
  return made
}

/** Walks backwards with the first place of each PC among the later changes: one pass for the usual answer, no. */
const anySawLater = (changes: readonly Made[]): boolean => {
  const firstOfLater = new Map<string, number>()
  for (const { seen, deviceId, sequence } of changes.toReversed()) {
    if (seen?.some(([device, upTo]) => (firstOfLater.get(device) ?? Number.POSITIVE_INFINITY) <= upTo)) return true
    firstOfLater.set(deviceId, Math.min(sequence, firstOfLater.get(deviceId) ?? sequence))
  }
  return false
}

/** The rank of each change in the order made, by its position. */
export const madeRanks = (changes: readonly Made[]): Map<string, number> =>
  new Map(madeOrder(changes).map(({ position }, rank) => [position, rank]))

/** The first position whose place in the order made is another than by position; null when the two orders agree. */
export const firstReordered = (ranks: ReadonlyMap<string, number>): string | null =>
  [...ranks.keys()].sort().find((position, place) => ranks.get(position) !== place) ?? null
