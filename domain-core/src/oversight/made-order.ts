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

/** The changes, given by position, in the order in which they were made. */
export const madeOrder = <T extends Made>(changes: readonly T[]): readonly T[] => {
  if (!anySawLater(changes)) return changes
  /** Those of each PC that are still to be placed. */
  const left = Map.groupBy(changes, ({ deviceId }) => deviceId)
  const lastLeftThat = (change: T): T | undefined => {
    for (const [device, upTo] of change.seen ?? []) {
      const seen = left.get(device)?.findLast(other => other.sequence <= upTo && other !== change)
      if (seen) return seen
    }
    return undefined
  }
  /** For each change those that wait for it, since their makers had seen it. */
  const waiting = new Map<T, T[]>()
  /** Those that wait for none, the first by position at the end. */
  const free: T[] = []
  const wait = (change: T): void => {
    const seen = lastLeftThat(change)
    if (!seen) free.splice(free.findLastIndex(({ position }) => position > change.position) + 1, 0, change)
    else if (!waiting.get(seen)?.push(change)) waiting.set(seen, [change])
  }
  for (const change of changes) wait(change)

  const made = new Set<T>()
  while (made.size < changes.length) {
    // Only forged entries can each have seen the other: then position decides.
    const next = free.pop() ?? changes.find(change => !made.has(change))!
    if (made.has(next)) continue
    made.add(next)
    const others = left.get(next.deviceId)!
    others.splice(others.indexOf(next), 1)
    for (const change of waiting.get(next) ?? []) wait(change)
  }
  return [...made]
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
