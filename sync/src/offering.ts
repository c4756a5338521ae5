import { setImmediate } from 'node:timers/promises'
import { type Entry, type EntryLog, type Head, utf8Length } from '@corvessa/domain-core/signed'
import { lower, type Peer, raise } from './peer.ts'
import { EMPTY_ENTRIES_FRAME, entriesFrame, MAX_BATCH } from './protocol.ts'

/** How many frames of entries may be unanswered. */
const WINDOW_FRAMES = 8
/** The limit of a frame with two entries or more; a single entry may be longer. */
const MAX_FRAME_CHARS = 2_000_000
const TOO_LARGE_KEPT = 100

/** An entry that is too large for a connection. It and all that follow it in its chain wait for another connection. */
export interface TooLarge {
  id: string
  deviceId: string
  sequence: number
  type: string
  bytes: number
}

export interface OfferingOptions {
  store: Pick<EntryLog, 'read'>
  batchSize?: number
  maxFrameChars?: number
  onTooLarge?: (entry: TooLarge) => void
}

/** The part of a PC's chain that is still to be sent. */
interface Rest {
  deviceId: string
  upTo: number
  /** The order of its next entry, or just before it. */
  order: number
}

export type Offering = ReturnType<typeof openOffering>

/** Sends entries, in frames of a size that the connection can carry. */
export const openOffering = (options: OfferingOptions) => {
  const { store, batchSize = MAX_BATCH, maxFrameChars = MAX_FRAME_CHARS, onTooLarge } = options
  const most = Math.min(batchSize, MAX_BATCH)
  const tooLarge: TooLarge[] = []

  const flagTooLarge = (peer: Peer, { id, deviceId, sequence, type }: Entry, bytes: number): void => {
    lower(peer.tooLargeFrom, deviceId, sequence)
    if (tooLarge.length >= TOO_LARGE_KEPT || tooLarge.some(entry => entry.id === id)) return
    const flagged = { id, deviceId, sequence, type, bytes }
    tooLarge.push(flagged)
    try {
      onTooLarge?.(flagged)
    } catch {
      // A listener's failure must not stop sync.
    }
  }

  /** As many of the entries as fit into one frame, as JSON. Empty when the first one alone is too large. */
  const withinFrame = async (
    peer: Peer,
    entries: Iterable<Entry> | AsyncIterable<Entry>,
  ): Promise<{ texts: string[]; last: Entry | null }> => {
    const { chars: charLimit = Number.POSITIVE_INFINITY, bytes: byteLimit = Number.POSITIVE_INFINITY } =
      peer.connection.limit ?? {}
    const texts: string[] = []
    let last: Entry | null = null
    let chars = EMPTY_ENTRIES_FRAME
    let bytes = EMPTY_ENTRIES_FRAME
    for await (const entry of entries) {
      const text = JSON.stringify(entry)
      const size = utf8Length(text)
      if (!last && (chars + text.length > charLimit || bytes + size > byteLimit)) {
        flagTooLarge(peer, entry, size)
        break
      }
      chars += text.length + 1
      bytes += size + 1
      if (last && (chars > Math.min(maxFrameChars, charLimit) || bytes > byteLimit)) break
      texts.push(text)
      last = entry
    }
    return { texts, last }
  }

  /** Reads few entries at first: two hundred of the longest would fill the memory, and a frame holds only one of them. */
  async function* chainBetween(deviceId: string, after: number, upTo: number): AsyncGenerator<Entry> {
    let reached = after
    for (let few = 1; reached < upTo; few *= 2) {
      const entries = await store.read(deviceId, reached, Math.min(few, upTo - reached)).catch(error => {
        if (reached === after) throw error
        return [] // those before the one that can't be read go first
      })
      if (entries.length === 0) return
      yield* entries
      reached += entries.length
    }
  }

  const entryAt = async (deviceId: string, sequence: number): Promise<Entry | null> => {
    const [entry] = await store.read(deviceId, sequence - 1, 1)
    return entry?.sequence === sequence ? entry : null
  }

  const restOf = async (peer: Peer, { deviceId, sequence }: Head): Promise<Rest | null> => {
    const refusedFrom = peer.heldBack.get(deviceId) ?? sequence
    const fitting = (peer.tooLargeFrom.get(deviceId) ?? Number.POSITIVE_INFINITY) - 1
    const upTo = Math.min(sequence, refusedFrom, fitting)
    const reached = peer.reach(deviceId)
    if (reached >= upTo) return null
    // The peer's own chain comes first: if it has lost its data, it can't record anything until it has that.
    const order = deviceId === peer.node ? Number.NEGATIVE_INFINITY : (await entryAt(deviceId, reached + 1))?.order
    return order === undefined ? null : { deviceId, upTo, order }
  }

  const sendFrame = async (peer: Peer, rest: Rest): Promise<void> => {
    const { deviceId, upTo } = rest
    const reached = peer.reach(deviceId)
    const entries = chainBetween(deviceId, reached, Math.min(upTo, reached + most))
    const { texts, last } = await withinFrame(peer, entries)
    if (!last) {
      rest.upTo = reached
      return
    }
    peer.sendText(entriesFrame(texts))
    peer.unanswered.push({ deviceId, top: last.sequence })
    raise(peer.offered, deviceId, last.sequence)
    raise(peer.sent, deviceId, last.sequence)
    if (rest.order !== Number.NEGATIVE_INFINITY) rest.order = last.order
  }

  return {
    tooLarge,

    /**
     * Sends the entries that the peer lacks, as many as may be unanswered. Of all chains the earliest entries go first. If
     * one chain were sent after the other, the peer would have to work out the first again with each frame of the next.
     *
     * If an entry can't be read, its chain ends before it, and the others are sent. Then this fails.
     */
    offer: async (peer: Peer, heads: readonly Head[]): Promise<void> => {
      if (peer.framesUnanswered() >= WINDOW_FRAMES) return
      const left: Rest[] = []
      const unread: unknown[] = []
      for (const head of heads) {
        const rest = await restOf(peer, head).catch(error => void unread.push(error))
        if (rest) left.push(rest)
      }
      while (peer.isOpen && left.length > 0 && peer.framesUnanswered() < WINDOW_FRAMES) {
        const next = left.reduce((first, rest) => (rest.order < first.order ? rest : first))
        await sendFrame(peer, next).catch(error => {
          unread.push(error)
          next.upTo = 0
        })
        if (peer.reach(next.deviceId) >= next.upTo) left.splice(left.indexOf(next), 1)
        await setImmediate() // a sale may be waiting
      }
      if (unread.length > 0) throw unread[0]
    },

    /** Sends this PC's entry at each place where the peer may have a different one. Once for each place in a session. */
    showContested: async (peer: Peer): Promise<void> => {
      for (let place = peer.contested[0]; place; place = peer.contested[0]) {
        const { deviceId, sequence, follower } = place
        const named = `${deviceId} ${sequence}`
        const entry = peer.shown.has(named) ? null : await entryAt(deviceId, sequence)
        if (entry && entry.hash !== follower) {
          peer.shown.add(named)
          const { texts } = await withinFrame(peer, [entry])
          if (texts.length > 0) peer.sendText(entriesFrame(texts))
        }
        peer.contested.shift()
      }
    },
  }
}
