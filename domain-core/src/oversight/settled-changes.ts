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
  /** None of these was made with knowledge of another: there is at most one of each PC. */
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
export const madeApart = ({ seen, deviceId }: Made, other: Made): boolean =>
  seen !== null && other.deviceId !== deviceId && !hadSeen(seen, other.deviceId, other.sequence)

/** Of each PC one of its changes, by its sequence. */
type OfEachPc = Map<string, number>

const raise = (reached: OfEachPc, pc: string, sequence: number): void => {
  reached.set(pc, Math.max(sequence, reached.get(pc) ?? sequence))
}

/**
 * What a list held from the position of each change on: what the change gave, without what others had taken away and its
 * maker did not know of.
 */
export const standingLists = (changes: readonly SettingChange[]): Standing[] => {
  const made = madeOrder(changes)
  const reached: OfEachPc = new Map()
  /** How far the maker of each change knew the others', also by way of changes that they had seen. */
  const knowledge = new Map<string, { sequence: number; knew: OfEachPc }[]>()
  const knewOf = ({ deviceId, sequence, seen }: SettingChange): OfEachPc => {
    const knew: OfEachPc = new Map([[deviceId, sequence]])
    for (const [pc, upTo] of seen ?? reached) raise(knew, pc, upTo)
    for (const [pc, upTo] of [...knew]) {
      const latest = knowledge.get(pc)?.findLast(other => other.sequence <= upTo)
      for (const [other, reach] of latest?.knew ?? []) raise(knew, other, reach)
    }
    return knew
  }
  /** For each item who took it away, and when last, until someone who knew of that gave it back. */
  const taken = new Map<string, OfEachPc>()

  const lists = made.map(change => {
    const { deviceId, sequence } = change
    const knew = knewOf(change)
    raise(reached, deviceId, sequence)
    if (!knowledge.get(deviceId)?.push({ sequence, knew })) knowledge.set(deviceId, [{ sequence, knew }])
    const given = listOf(change.value)
    for (const item of given) {
      for (const [pc, at] of taken.get(item) ?? []) if ((knew.get(pc) ?? 0) >= at) taken.get(item)?.delete(pc)
    }
    const standing = given.filter(item => !taken.get(item)?.size)
    for (const item of listOf(change.previous)) {
      if (given.includes(item)) continue
      taken.set(item, (taken.get(item) ?? new Map()).set(deviceId, sequence))
    }
    return JSON.stringify(standing)
  })

  const rank = new Map(made.map((change, place) => [change, place]))
  let latest = -1
  return changes.map(change => {
    latest = Math.max(latest, rank.get(change)!)
    return { position: change.position, value: lists[latest]! }
  })
}

const listOf = (json: string | null): string[] => (json === null ? [] : JSON.parse(json))
