/**
 * What stands of the changes that were made to one setting, on PCs that did not always know of each other:
 *
 * 1. The change made last stands.
 * 2. A change that another one overruled without having seen it is lost, and the owner is told; not when both say the same.
 * 3. Of a list, what somebody took away stays away, until somebody who knows of that gives it back.
 *
 * The outcome follows from the changes alone, in whatever order they were heard of.
 */
import type { Standing } from '../projections/setting-kind.ts'
import { hadSeen, type Made, madeOrder } from './made-order.ts'

export interface SettingChange extends Made {
  readonly entryId: string
  readonly at: number
  /** As JSON. */
  readonly value: string
  /** Of a list, what it held before, as JSON. */
  readonly previous: string | null
  readonly by: string | null
}

export interface SettledChanges {
  /** The change that stands. */
  readonly last: SettingChange
  /** Whether the order in which they were made is another than by position. */
  readonly reordered: boolean
  /** None of these was made with knowledge of another. */
  readonly inForce: readonly SettingChange[]
  /** Each change that was lost, with the one that overruled it first. */
  readonly lost: ReadonlyMap<SettingChange, SettingChange>
}

/** Settles the changes, given by position. There is at least one. */
export const settleChanges = (changes: readonly SettingChange[]): SettledChanges => {
  const made = madeOrder(changes)
  const lost = new Map<SettingChange, SettingChange>()
  let inForce: SettingChange[] = []
  for (const change of made) {
    const unseen = inForce.filter(other => madeApart(change, other))
    for (const other of unseen) if (other.value !== change.value && !lost.has(other)) lost.set(other, change)
    inForce = [...unseen, change]
  }
  return { last: made.at(-1)!, reordered: made.some((change, place) => change !== changes[place]), inForce, lost }
}

/** A change by an old program, which did not tell what it had seen, counts as made with everything in sight. */
const madeApart = ({ seen, deviceId }: Made, other: Made): boolean =>
  seen !== null && other.deviceId !== deviceId && !hadSeen(seen, other.deviceId, other.sequence)

/**
 * What a list held from the position of each change on: what the change gave, without what others had taken away and its
 * maker did not know of.
 */
export const standingLists = (changes: readonly SettingChange[]): Standing[] => {
  const made = madeOrder(changes)
  const rank = new Map(made.map((change, place) => [change, place]))
  /** For each change, the earlier ones that its maker had not heard of, not even by way of another change. */
  const unheard = new Map<SettingChange, SettingChange[]>()

  const knows = (one: SettingChange, other: SettingChange) =>
    rank.get(one)! > rank.get(other)! && !unheard.get(one)!.includes(other)

  const lists = made.map((change, place) => {
    const earlier = made.slice(0, place)
    const unseen = earlier.filter(other => madeApart(change, other))
    const seen = unseen.length === 0 ? [] : earlier.filter(other => !unseen.includes(other))
    const apart = unseen.filter(other => !seen.some(between => knows(between, other)))
    unheard.set(change, apart)
    const taken = apart.flatMap(other => {
      const left = listOf(other.value)
      const givenBack = (item: string) =>
        earlier.some(later => knows(later, other) && listOf(later.value).includes(item))
      return listOf(other.previous).filter(item => !left.includes(item) && !givenBack(item))
    })
    return JSON.stringify(listOf(change.value).filter(item => !taken.includes(item)))
  })

  let latest = -1
  return changes.map(change => {
    latest = Math.max(latest, rank.get(change)!)
    return { position: change.position, value: lists[latest]! }
  })
}

const listOf = (json: string | null): string[] => (json === null ? [] : JSON.parse(json))
