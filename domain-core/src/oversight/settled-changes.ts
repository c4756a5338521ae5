/**
 * Decides what a setting is after changes by PCs that did not always know of each other's:
 *
 * 1. The change made last stands.
 * 2. A change that another one overruled without having seen it is lost, and the owner is told; not when both say the same.
 * 3. An item that somebody took off a list stays off, until somebody who knows of that puts it back.
 *
 * The result follows from the changes alone, in whatever order a PC hears of them. The `Moment` after a change holds all that
 * later changes need to know of the earlier ones, however many these are.
 */
import type { SeenVector } from '../log/entry.ts'
import type { Standing } from '../projections/setting-kind.ts'
import { isPlainId } from '../vocabulary/checks.ts'
import { byPosition, hadSeen, type Made, madeOrder } from './made-order.ts'

export interface SettingChange extends Made {
  readonly entryId: string
  readonly at: number
  /** As JSON. */
  readonly value: string
  /** For a list, its value before the change, as JSON. */
  readonly previous: string | null
  readonly by: string | null
}

/** How things stood after a change. */
export interface Moment {
  /** How many changes had been made. */
  readonly count: number
  /** For each PC the sequence of its last change. */
  readonly last: SeenVector
  /** The PCs whose last change could still be lost. */
  readonly open: readonly string[]
  readonly taken: readonly Taken[]
}

/** An item that a PC took off the list, and that nobody who knew of it has put back. */
interface Taken {
  readonly item: string
  readonly deviceId: string
  /** For each PC that knows of it, the first of its changes that was made knowing it. */
  readonly known: SeenVector
}

export const BEFORE_ALL: Moment = { count: 0, last: [], open: [], taken: [] }

export interface SettledChange {
  readonly change: SettingChange
  /**
   * The setting's value after the change, as JSON. A list is without the items that others had taken off and its maker did not
   * know of.
   */
  readonly value: string
  readonly after: Moment
}

export interface SettledChanges {
  /** All changes, in the order in which they were made. */
  readonly made: readonly SettledChange[]
  /** Each change that was lost, with the one that overruled it first. */
  readonly lost: ReadonlyMap<SettingChange, SettingChange>
}

/** Settles the changes made after a moment, given by position. `open` holds those before it that could still be lost. */
export const settleChanges = (
  moment: Moment,
  open: readonly SettingChange[],
  changes: readonly SettingChange[],
): SettledChanges => {
  const lost = new Map<SettingChange, SettingChange>()
  const last = new Map(moment.last)
  let { count, taken } = moment
  const made = madeOrder(changes).map((change): SettledChange => {
    const unseen = open.filter(other => madeApart(change, other))
    for (const other of unseen) if (other.value !== change.value) lost.set(other, change)
    open = [...unseen.filter(other => !lost.has(other)), change]
    last.set(change.deviceId, change.sequence)
    const list = settleList(change, taken)
    taken = list.taken
    count++
    // Sorted, since the changes from before the moment come in any order.
    const openPcs = open.map(one => one.deviceId).sort()
    return { change, value: list.value, after: { count, last: [...last], open: openPcs, taken } }
  })
  return { made, lost }
}

/**
 * Whether the change was made without having seen the other. One by an old version of the program, which did not tell what it
 * had seen, counts as having seen all.
 */
const madeApart = ({ seen, deviceId }: Made, other: Made): boolean =>
  seen !== null && other.deviceId !== deviceId && !hadSeen(seen, other.deviceId, other.sequence)

/**
 * How many items are remembered that one PC has taken off. It is more than there are permissions, or roles in any business, and
 * few enough to be looked through for every change.
 */
const MOST_TAKEN = 100

const settleList = (change: SettingChange, taken: readonly Taken[]): { value: string; taken: readonly Taken[] } => {
  const { deviceId, sequence, value, previous } = change
  if (taken.length === 0 && previous === null) return { value, taken }
  const given = listOf(value)
  const isGiven = new Set(given)
  const takes = new Set(listOf(previous).filter(item => !isGiven.has(item) && isPlainId(item)))
  const { known = [], unknown = [] } = Object.groupBy(taken, one => (knewOf(change, one) ? 'known' : 'unknown'))
  const staysAway = new Set(unknown.map(({ item }) => item))

  const still = known.filter(({ item }) => !isGiven.has(item) && !takes.has(item)).map(one => passedOn(one, change))
  const takenNow = [...takes].map((item): Taken => ({ item, deviceId, known: [[deviceId, sequence]] }))
  const all = [...unknown, ...still, ...takenNow]
  const tooMany = new Set(all.filter(one => one.deviceId === deviceId).slice(0, -MOST_TAKEN))
  return {
    value: JSON.stringify(given.filter(item => !staysAway.has(item))),
    taken: all.filter(one => !tooMany.has(one)),
  }
}

const knewOf = ({ seen, deviceId }: Made, { known }: Taken): boolean =>
  seen === null || known.some(([pc, from]) => pc === deviceId || hadSeen(seen, pc, from))

/** Notes that the change's PC knows of the item, so that whoever has seen the change knows of it too. */
const passedOn = (taken: Taken, { deviceId, sequence }: Made): Taken =>
  taken.known.some(([pc]) => pc === deviceId) ? taken : { ...taken, known: [...taken.known, [deviceId, sequence]] }

const listOf = (json: string | null): string[] => (json === null ? [] : JSON.parse(json))

/** The setting's value from the position of each change on: that of the change made last among those up to there. */
export const standingFrom = (made: readonly SettledChange[]): Standing[] => {
  const ranks = new Map(made.map(({ change }, rank) => [change, rank]))
  let latest = -1
  return [...ranks.keys()].sort(byPosition).map(change => {
    latest = Math.max(latest, ranks.get(change)!)
    return { position: change.position, value: made[latest]!.value }
  })
}
