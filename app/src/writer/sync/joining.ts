/**
 * A PC that joins a pharmacy first only keeps the entries that others send, and nobody can sign in there. When it has all
 * that was ever recorded, it works everything out at once.
 *
 * How much that is, it learns from signed reports: each PC says how many entries it has recorded, and all others pass that
 * on. So it doesn't take another new PC, or the cloud, for the whole pharmacy while these are still being sent the entries
 * themselves. It also learns from each that it meets how many that one holds, since a report may come late.
 *
 * It never waits for ever. When nothing has come for five minutes, it works out what it has, and people sign in. The rest
 * comes while they sell, and until all is there a strip tells them so. For a PC of which there is no report, as one that is
 * long gone, it waits only 15 seconds.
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
/** So many entries show that somebody is still sending. Fewer may be what a PC records that sells on. */
const NEWS_ENTRIES = 200

export interface JoiningOptions {
  core: Pick<Core, 'log' | 'query' | 'retiredDevices' | 'holdsKeptEntries' | 'workOutKept' | 'readAhead'>
  clock: SyncNodeOptions['clock']
}

interface Chain {
  held: number
  /** How many entries there are, as far as this PC has heard. */
  recorded: number
  /** Whether its own PC has said so. */
  isReported: boolean
}

const waitsFor = ({ held, recorded, isReported }: Chain): number => {
  if (held < recorded) return WAITS_FOR_MORE_MS
  return isReported ? 0 : WAITS_FOR_WORD_MS
}

export const openJoining = ({ core, clock }: JoiningOptions) => {
  const waits = openWaits(clock)
  /** How many entries of each PC the others have said that they hold. */
  const heldByOthers = new Map<string, number>()
  let lastNews = clock.now()
  let heldAtNews = Number.NEGATIVE_INFINITY
  let progress: { done: number; of: number } | null = null
  let arriving: ArrivingView | null = null
  /** The progress at which the disk was full. When there is more, there was room again. */
  let fullAt = -1
  let isOver = false

  const readChains = async (): Promise<Chain[]> => {
    const reported = new Map((await core.log.reports()).map(({ deviceId, sequence }) => [deviceId, sequence]))
    const held = new Map((await core.log.heads()).map(({ deviceId, sequence }) => [deviceId, sequence]))
    // What a retired PC has sent to nobody may never come.
    for (const { deviceId } of await core.retiredDevices()) reported.set(deviceId, 0)
    const chains = new Set([...held.keys(), ...reported.keys(), ...heldByOthers.keys()])
    return [...chains].map(deviceId => ({
      held: held.get(deviceId) ?? 0,
      recorded: Math.max(...[held, reported, heldByOthers].map(counts => counts.get(deviceId) ?? 0)),
      isReported: reported.has(deviceId),
    }))
  }

  const look = async (): Promise<void> => {
    // Asked first: once there is somebody who can sign in, entries are no longer only kept.
    const hasStaff = (await core.query({ type: 'staff' })).length > 0
    const isKeeping = await core.holdsKeptEntries()
    if (!isKeeping && !hasStaff) return
    const chains = await readChains()
    const held = sum(chains.map(chain => chain.held))
    const all = sum(chains.map(chain => chain.recorded))
    arriving = held < all ? { held, of: all } : null
    if (!isKeeping) {
      progress = null
      isOver ||= !arriving
      return
    }
    // Working them out takes about as long as receiving them.
    progress = { done: held, of: 2 * all }
    if (held >= heldAtNews + NEWS_ENTRIES) {
      heldAtNews = held
      lastNews = clock.now()
    }
    if (clock.now() - lastNews < Math.max(...chains.map(waitsFor))) return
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
    lastNews = clock.now()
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
    /** To be called when another PC, or the cloud, says how many entries of each PC it holds. */
    heard: (heads: readonly (readonly [deviceId: string, sequence: number])[]): void => {
      if (isOver) return
      for (const [deviceId, sequence] of heads) {
        heldByOthers.set(deviceId, Math.max(sequence, heldByOthers.get(deviceId) ?? 0))
      }
    },
    /** To be called when entries couldn't be kept. They are sent again. */
    keepingFailed: (error: unknown): void => {
      if (isDiskFull(error)) noteFull()
    },
    /** How far it has come; null when this PC isn't joining. */
    view,
    /** How many of all entries are here; null once none is missing. */
    arriving: (): ArrivingView | null => arriving,
    /** While true, no update is installed. After a failure one may be, since it could help. */
    isBusy: (): boolean => view()?.isDiskFull === false,
    close: async (): Promise<void> => {
      isOver = true
      waits.cancelAll()
      await looking
    },
  }
}

const sum = (counts: readonly number[]): number => counts.reduce((all, count) => all + count, 0)
