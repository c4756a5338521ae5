/**
 * A PC that joins a pharmacy only keeps what the others send, and nobody can sign in there, until it holds all that each of them
 * held when they met. Then it works everything out at once.
 *
 * No counter is closed by a PC that went away: when nothing more has come for five minutes, people sign in with what there is, and
 * the rest comes while they sell.
 */
import type { Core } from '@corvessa/domain-core'
import type { SyncNode, SyncNodeOptions } from '@corvessa/sync'
import type { JoiningView } from '../../shared/writer-requests.ts'
import { openWaits } from './waits.ts'

const LOOK_EVERY_MS = 500
const WAITS_FOR_MORE_MS = 300_000
/** After a failure, as on a full disk. */
const TRY_AGAIN_MS = 10_000

export interface JoiningOptions {
  core: Pick<Core, 'log' | 'query' | 'holdsKeptEntries' | 'workOutKept'>
  node: Pick<SyncNode, 'connectedPeers' | 'confirmedBy'>
  clock: SyncNodeOptions['clock']
}

export const openJoining = ({ core, node, clock }: JoiningOptions) => {
  const waits = openWaits(clock)
  const met = new Set<string>()
  /** How far the others held each PC's chain when they met this one. */
  const named = new Map<string, number>()
  let leastMissing = Number.POSITIVE_INFINITY
  let lastNearer = clock.now()
  let view: JoiningView | null = null
  let isOver = false

  const noteMet = (): void => {
    for (const peer of node.connectedPeers()) {
      if (met.has(peer)) continue
      met.add(peer)
      leastMissing = Number.POSITIVE_INFINITY
      for (const [deviceId, sequence] of node.confirmedBy(peer) ?? []) {
        named.set(deviceId, Math.max(sequence, named.get(deviceId) ?? 0))
      }
    }
  }

  const count = async (): Promise<{ held: number; missing: number }> => {
    const held = new Map((await core.log.heads()).map(({ deviceId, sequence }) => [deviceId, sequence]))
    // Only now: whoever sent any of these has told how much there is.
    noteMet()
    const missing = [...named].map(([deviceId, sequence]) => Math.max(0, sequence - (held.get(deviceId) ?? 0)))
    return { held: sum([...held.values()]), missing: sum(missing) }
  }

  const look = async (): Promise<void> => {
    // Asked first: from when there is somebody, nothing more is only kept.
    const hasStaff = (await core.query({ type: 'staff' })).length > 0
    if (!(await core.holdsKeptEntries())) {
      isOver ||= hasStaff
      return
    }
    const { held, missing } = await count()
    // To work them out takes about as long as to take them in.
    view = { done: held, of: 2 * (held + missing) }
    if (missing < leastMissing) {
      leastMissing = missing
      lastNearer = clock.now()
    }
    const hasAll = met.size > 0 && missing === 0
    if (!hasAll && clock.now() - lastNearer < WAITS_FOR_MORE_MS) return
    const working = { done: held, of: 2 * held }
    view = working
    await core.workOutKept(entries => {
      working.done += entries
    })
    view = null
  }

  const lookAgain = async (): Promise<void> => {
    const next = await look().then(
      () => LOOK_EVERY_MS,
      error => {
        console.error("writer: couldn't work out what came in", error instanceof Error ? error.name : typeof error)
        // An update may mend it, and waits as long as this is shown.
        view = null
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

  return {
    /** Null when nothing is only kept. */
    view: () => view,
    close: async (): Promise<void> => {
      isOver = true
      waits.cancelAll()
      await looking
    },
  }
}

const sum = (counts: readonly number[]): number => counts.reduce((all, count) => all + count, 0)
