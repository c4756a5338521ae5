/**
 * Puts the changes of one thing in the order in which they were made, as far as the PCs knew of each other's.
 *
 * Each change says how far the PC that made it held every other PC's entries. A change had "seen" those.
 *
 * 1. A PC's changes were made in the order of its chain.
 * 2. What a change had seen was made before it, whatever the clocks said.
 * 3. Between changes that had not seen each other, their positions decide.
 * 4. Where changes claim to have seen each other, directly or in a circle, which only a broken PC makes up, the first by
 *    position comes first.
 *
 * The next change is always chosen among the first that is left of each PC. So a new change never moves those that were made
 * before its PC's last one, whatever any PC claims.
 */
import type { SeenVector } from '../log/entry.ts'
import { byCodeUnits } from '../log/position.ts'

/** What the order of a change depends on. `seen` is null when an old version of the program made it. */
export interface Made {
  readonly position: string
  readonly deviceId: string
  readonly sequence: number
  readonly seen: SeenVector | null
}

export const hadSeen = (seen: SeenVector, deviceId: string, sequence: number): boolean =>
  seen.some(([device, upTo]) => device === deviceId && upTo >= sequence)

export const byPosition = (a: Made, b: Made): number => byCodeUnits(a.position, b.position)

/** The changes, given by position, in the order in which they were made. */
export const madeOrder = <T extends Made>(changes: readonly T[]): readonly T[] => {
  if (!anySawLater(changes)) return changes
  /** For each PC the changes that aren't placed yet, the first one at the end. */
  const left = [...Map.groupBy(changes, ({ deviceId }) => deviceId).values()].map(chain => chain.reverse())
  return changes.map(() => {
    const firsts = left.flatMap(chain => chain.at(-1) ?? []).sort(byPosition)
    const next = firsts.find(first => [...seenBy(first, firsts)].every(other => seenBy(other, firsts).has(first)))!
    left.find(chain => chain.at(-1) === next)!.pop()
    return next
  })
}

/** The others that the change had seen, those that they had seen, and so on. In a circle the change itself is among them. */
const seenBy = <T extends Made>(change: T, others: readonly T[]): Set<T> => {
  const found = new Set<T>()
  const makers = [change]
  for (const maker of makers) {
    for (const other of others) {
      if (found.has(other) || !saw(maker, other)) continue
      found.add(other)
      makers.push(other)
    }
  }
  return found
}

const saw = ({ seen, deviceId }: Made, other: Made): boolean =>
  seen !== null && other.deviceId !== deviceId && hadSeen(seen, other.deviceId, other.sequence)

/**
 * Whether a change had seen one that comes after it by position, which is rare. Goes through the changes once, from the last to
 * the first, with the first sequence of each PC among the later ones.
 */
const anySawLater = (changes: readonly Made[]): boolean => {
  const firstOfLater = new Map<string, number>()
  for (const { seen, deviceId, sequence } of changes.toReversed()) {
    const sawLater = seen?.some(
      ([device, upTo]) => device !== deviceId && (firstOfLater.get(device) ?? Number.POSITIVE_INFINITY) <= upTo,
    )
    if (sawLater) return true
    firstOfLater.set(deviceId, sequence)
  }
  return false
}
