/**
 * A PC that joins a pharmacy first only keeps the entries that others send, and nobody can sign in there. When it has all
 * that was ever recorded, it works everything out at once.
 *
 * How much that is, it learns from signed reports: each PC says how many entries it has recorded, and all others pass that
 * on. So it doesn't take another new PC, or the cloud, for the whole pharmacy while these are still being sent the entries
 * themselves. Until a report comes, it goes by how many the others say that they hold.
 *
 * What it has learned is noted, so that neither a restart nor a pulled cable makes it forget what is missing. It never waits
 * for ever:
 *
 * 1. While entries are missing, it waits until hardly any have come for five minutes.
 * 2. While none is missing, but a PC hasn't reported, as one that is long gone, it waits 15 seconds for word of more.
 * 3. Then it works out what it has, and people sign in. What is missing comes while they sell, and until it has, a strip tells
 *    them so.
 */

import type { Core } from '@corvessa/domain-core'
import type { SyncNodeOptions } from '@corvessa/sync'
import { failureName } from '../../shared/failure-name.ts'
import type { ArrivingView, JoiningView } from '../../shared/writer-requests.ts'
import { isDiskFull } from '../why-not-opened.ts'
import { openWaits } from './waits.ts'

const LOOK_EVERY_MS = 500
const WAITS_FOR_MORE_MS = 300_000
const WAITS_FOR_WORD_MS = 15_000
/** After a failure, as of a full disk. */
const TRY_AGAIN_MS = 10_000
/**
 * So many new entries show that somebody is still sending what is missing. In five minutes a slow line brings more, and a
 * pharmacy that sells records fewer: that goes on even if what is missing never comes.
 */
const NEWS_ENTRIES = 200

export interface JoiningOptions {
  core: Pick<
    Core,
    | 'log'
    | 'query'
    | 'retirementOf'
    | 'holdsKeptEntries'
    | 'workOutKept'
    | 'readAhead'
    | 'awaitedEntries'
    | 'noteAwaitedEntries'
  >
  clock: SyncNodeOptions['clock']
  /** How many entries of each PC the others hold, as far as those say that are connected now. */
  heldByOthers(): Counts
}

type Counts = Iterable<readonly [deviceId: string, entries: number]>

const countsOf = (heads: readonly { deviceId: string; sequence: number }[]) =>
  new Map(heads.map(({ deviceId, sequence }) => [deviceId, sequence]))

/** For each PC the highest of its counts. */
const highest = (...all: Counts[]): Map<string, number> => {
  const found = new Map<string, number>()
  for (const counts of all) {
    for (const [deviceId, entries] of counts) found.set(deviceId, Math.max(entries, found.get(deviceId) ?? 0))
  }
  return found
}

const sum = (counts: ReadonlyMap<string, number>): number => counts.values().reduce((all, count) => all + count, 0)

export const openJoining = ({ core, clock, heldByOthers }: JoiningOptions) => {
  const waits = openWaits(clock)
  /** When entries last showed that somebody is still sending, and how many were here then. The first ones do. */
  let news = { held: Number.NEGATIVE_INFINITY, at: clock.now() }
  let progress: { done: number; of: number } | null = null
  /** The progress at which the disk was full. When there is more, there was room again. */
  let fullAt = -1
  let isOver = false

  const look = async (): Promise<void> => {
    // Asked first: once there is somebody who can sign in, entries are no longer only kept.
    const hasStaff = (await core.query({ type: 'staff' })).length > 0
    if (!(await core.holdsKeptEntries())) {
      isOver ||= hasStaff
      if (hasStaff) progress = null
      return
    }
    const reported = countsOf(await core.log.reports())
    const held = countsOf(await core.log.heads())
    const noted = (await core.awaitedEntries()) ?? new Map()
    const recorded = highest(noted, heldByOthers(), reported, held)
    const here = sum(held)
    const all = sum(recorded)
    if (all > sum(noted)) await core.noteAwaitedEntries(recorded)
    // Working them out takes about as long as receiving them.
    progress = { done: here, of: 2 * all }
    if (here >= news.held + NEWS_ENTRIES) news = { held: here, at: clock.now() }
    const haveAllReported = [...recorded.keys()].every(deviceId => reported.has(deviceId))
    const wait = here < all ? WAITS_FOR_MORE_MS : haveAllReported ? 0 : WAITS_FOR_WORD_MS
    if (clock.now() - news.at < wait) return
    await core.workOutKept((done, of) => {
      if (isOver) throw new Error('The program ends: the next start goes on with it.')
      progress = { done: of + done, of: 2 * of }
    })
    progress = null
    // Reads ahead for the first search, which would otherwise wait for it.
    core.readAhead().catch(() => {})
  }

  const noteFull = (): void => {
    progress ??= { done: 0, of: 1 }
    fullAt = progress.done
    // The other PCs are still there, and go on sending.
    news.at = clock.now()
  }

  const lookAgain = async (): Promise<void> => {
    const next = await look().then(
      () => LOOK_EVERY_MS,
      error => {
        console.error("writer: couldn't work out what came in", failureName(error))
        if (isDiskFull(error)) noteFull()
        else progress = null
        return TRY_AGAIN_MS
      },
    )
    if (!isOver) waits.after(next, start)
  }
  let looking = Promise.resolve()
  const start = (): void => {
    looking = lookAgain()
  }
  start()

  const view = (): JoiningView | null => progress && { ...progress, isDiskFull: progress.done <= fullAt }

  return {
    /** To be called when entries couldn't be kept. They are sent again. */
    keepingFailed: (error: unknown): void => {
      if (isDiskFull(error)) noteFull()
    },
    /** How far it has come; null when this PC isn't joining. */
    view,
    /** How much is here of what there was when this PC joined; null once that is all. */
    arriving: async (): Promise<ArrivingView | null> => {
      const awaited = await core.awaitedEntries()
      if (!awaited) return null
      const reported = countsOf(await core.log.reports())
      const held = countsOf(await core.log.heads())
      const view = { held: 0, of: 0 }
      for (const [deviceId, noted] of awaited) {
        // What others said of a PC may have been wrong: its own report corrects that. Of a retired one no more may be left than
        // the cloud had.
        const retirement = await core.retirementOf(deviceId)
        const left = retirement ? (retirement.held?.[0] ?? 0) : noted
        const count = Math.min(noted, left, reported.get(deviceId) ?? noted)
        view.of += count
        view.held += Math.min(count, held.get(deviceId) ?? 0)
      }
      if (view.held < view.of) return view
      await core.noteAwaitedEntries(null)
      return null
    },
    /** While true, no update is installed. After a failure one may be, since it could help. */
    isBusy: (): boolean => view()?.isDiskFull === false,
    close: async (): Promise<void> => {
      isOver = true
      waits.cancelAll()
      await looking
    },
  }
}
