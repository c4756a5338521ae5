/**
 * A PC that joins a pharmacy only keeps what the others send, and nobody can sign in there, until it holds all that was recorded.
 * Then it works everything out at once.
 *
 * How much that is, each PC says itself, signed, whenever it has recorded something, and all who hear it pass it on. So neither
 * another new PC nor the cloud is taken for the whole pharmacy while it is still being sent the records itself.
 *
 * No counter is closed by a PC that went away: when nothing more has come for five minutes, people sign in with what there is, and
 * the rest comes while they sell. So they do where nobody knows the word of a PC that is long gone, sooner.
 */

import type { Core } from '@corvessa/domain-core'
import type { SyncNodeOptions } from '@corvessa/sync'
import { failureName } from '../../shared/failure-name.ts'
import type { JoiningView } from '../../shared/writer-requests.ts'
import { isDiskFull } from '../why-not-opened.ts'
import { openWaits } from './waits.ts'

const LOOK_EVERY_MS = 500
const WAITS_FOR_MORE_MS = 300_000
const WAITS_FOR_WORD_MS = 15_000
/** After a failure, as on a full disk. */
const TRY_AGAIN_MS = 10_000

export interface JoiningOptions {
  core: Pick<Core, 'log' | 'query' | 'holdsKeptEntries' | 'workOutKept' | 'readAhead'>
  clock: SyncNodeOptions['clock']
}

interface Chain {
  held: number
  /** How much its PC says there is; null before anybody has told it. */
  recorded: number | null
}

const waitsFor = ({ held, recorded }: Chain): number => {
  if (recorded === null) return WAITS_FOR_WORD_MS
  return held < recorded ? WAITS_FOR_MORE_MS : 0
}

export const openJoining = ({ core, clock }: JoiningOptions) => {
  const waits = openWaits(clock)
  /** How much is here of each chain that is waited for: it changes as long as somebody sends. */
  let awaited = ''
  let lastNews = clock.now()
  let progress: { done: number; of: number } | null = null
  /** How far it had come when there was no room for more. Once it comes further, there is. */
  let fullAt = -1
  let isOver = false

  const readChains = async (): Promise<Chain[]> => {
    const held = new Map((await core.log.heads()).map(({ deviceId, sequence }) => [deviceId, sequence]))
    const recorded = new Map((await core.log.reports()).map(({ deviceId, sequence }) => [deviceId, sequence]))
    return [...new Set([...held.keys(), ...recorded.keys()])].map(deviceId => ({
      held: held.get(deviceId) ?? 0,
      recorded: recorded.get(deviceId) ?? null,
    }))
  }

  const look = async (): Promise<void> => {
    // Asked first: from when there is somebody, nothing more is only kept.
    const hasStaff = (await core.query({ type: 'staff' })).length > 0
    if (!(await core.holdsKeptEntries())) {
      isOver ||= hasStaff
      if (hasStaff) progress = null
      return
    }
    const chains = await readChains()
    const held = sum(chains.map(chain => chain.held))
    const all = sum(chains.map(chain => Math.max(chain.held, chain.recorded ?? 0)))
    // To work them out takes about as long as to take them in.
    progress = { done: held, of: 2 * all }
    const nowAwaited = chains.map(chain => (waitsFor(chain) > 0 ? chain.held : 'whole')).join()
    if (nowAwaited !== awaited) lastNews = clock.now()
    awaited = nowAwaited
    if (clock.now() - lastNews < Math.max(...chains.map(waitsFor))) return
    await core.workOutKept((done, of) => {
      if (isOver) throw new Error('The program ends: the next start goes on with it.')
      progress = { done: of + done, of: 2 * of }
    })
    progress = null
    // Whoever searches sooner reads it themselves.
    core.readAhead().catch(() => {})
  }

  const noteFull = (): void => {
    progress ??= { done: 0, of: 1 }
    fullAt = progress.done
    // The others are there, and go on sending.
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
    /** What came couldn't be kept. It comes again. */
    keepingFailed: (error: unknown): void => {
      if (isDiskFull(error)) noteFull()
    },
    /** Null when nothing is only kept. */
    view,
    /** No moment to install an update. After a failure it is one: an update may mend it. */
    isBusy: (): boolean => view()?.isDiskFull === false,
    close: async (): Promise<void> => {
      isOver = true
      waits.cancelAll()
      await looking
    },
  }
}

const sum = (counts: readonly number[]): number => counts.reduce((all, count) => all + count, 0)
