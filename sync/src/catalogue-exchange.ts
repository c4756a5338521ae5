import type { CatalogueRelay } from './catalogue-relay.ts'
import type { Pace, Peer } from './peer.ts'
import type { MessageOf } from './protocol.ts'
import type { CatalogueManifest } from './statements.ts'
import type { SyncClock } from './turns.ts'
import type { Hasher } from './verify-entries.ts'

export interface ExchangeOptions {
  clock: SyncClock
  /** The open sessions. */
  peers: ReadonlySet<Peer>
  /** Runs a task in turn: for a peer, or for this PC alone with null. */
  run: (peer: Peer | null, task: () => Promise<void>) => Promise<void>
}

export const MINUTE = 60_000
const CATALOGUE_ASK_MS = MINUTE
const CATALOGUE_FETCH_MS = 30 * MINUTE
const CATALOGUE_ANSWERS_PER_MINUTE = 60

interface Fetch {
  manifest: CatalogueManifest
  from: Peer
  missing: number[]
  startedAt: number
  cancelWait: () => void
}

export type CatalogueExchange = ReturnType<typeof openCatalogueExchange>

/**
 * Spreads the newest Master Catalogue copy. Each peer tells which copy it has; this PC fetches a newer one part by part,
 * from one peer at a time. Whatever happens changes the state, and then `fetchNext` looks at all of it:
 *
 * 1. A fetch goes on while its peer is there, unless another peer offers a newer copy.
 * 2. Otherwise the newest copy on offer that this PC wants is fetched. After a failure the peer rests.
 * 3. Peers that rest are asked again after a minute.
 *
 * An offer no longer counts once its peer has sent a part that the cloud didn't sign, or has kept this PC waiting too long.
 */
export const openCatalogueExchange = (relay: CatalogueRelay, options: ExchangeOptions & { hasher: Hasher }) => {
  const { clock, peers, run, hasher } = options
  let fetch: Fetch | null = null
  const resting = new Set<Peer>()
  let isWaiting = false

  const end = (): void => {
    fetch?.cancelWait()
    fetch = null
  }

  const giveUp = async (given: Fetch): Promise<void> => {
    if (fetch !== given) return
    given.from.catalogueOffer = null
    end()
    await fetchNext()
  }

  const ask = async (): Promise<void> => {
    if (!fetch) return
    const asking = fetch
    const { manifest, from, missing, startedAt } = asking
    const index = missing[0]
    if (index === undefined) return end()
    if (clock.now() - startedAt > CATALOGUE_FETCH_MS) return giveUp(asking)
    asking.cancelWait()
    asking.cancelWait = clock.after(CATALOGUE_ASK_MS, () => void run(null, () => giveUp(asking)))
    from.send({ kind: 'catalogueAsk', serial: manifest.serial, index })
  }

  const fetchNext = async (): Promise<void> => {
    const offers = [...peers]
      .filter(peer => peer.catalogueOffer && peer.reads('catalogue') && !resting.has(peer))
      .sort((a, b) => (b.catalogueOffer?.serial ?? 0) - (a.catalogueOffer?.serial ?? 0))
    for (const from of offers) {
      const manifest = from.catalogueOffer
      if (!manifest || (fetch?.from.isOpen && fetch.manifest.serial >= manifest.serial)) break
      const missing = await relay.wanted(manifest).catch(() => null)
      if (!missing) resting.add(from)
      if (!missing?.length || !from.isOpen) continue
      end()
      fetch = { manifest, from, missing, startedAt: clock.now(), cancelWait: () => {} }
      await ask()
      return
    }
    if (fetch || resting.size === 0 || isWaiting) return
    isWaiting = true
    clock.after(MINUTE, () => {
      isWaiting = false
      resting.clear()
      void run(null, fetchNext)
    })
  }

  const rest = async (peer: Peer): Promise<void> => {
    resting.add(peer)
    end()
    await fetchNext()
  }

  const share = async (except?: Peer): Promise<void> => {
    const manifest = await relay.held()
    if (!manifest) return
    for (const peer of peers) if (peer !== except && peer.reads('catalogue')) peer.send({ kind: 'catalogue', manifest })
  }

  return {
    share,

    /** Tells a peer which copy this PC has. */
    tell: async (peer: Peer): Promise<void> => {
      if (!peer.reads('catalogue')) return
      const manifest = await relay.held()
      if (manifest) peer.send({ kind: 'catalogue', manifest })
    },

    offered: async (peer: Peer, { manifest }: MessageOf<'catalogue'>): Promise<void> => {
      if (!peer.reads('catalogue')) return
      peer.catalogueOffer = manifest
      await fetchNext()
    },

    asked: async (peer: Peer, { serial, index }: MessageOf<'catalogueAsk'>): Promise<void> => {
      if (!peer.reads('catalogue')) return
      const mayHave = paceAllows(peer.catalogueAnswers, CATALOGUE_ANSWERS_PER_MINUTE, clock.now())
      const text = mayHave ? await relay.part(serial, index).catch(() => null) : null
      peer.send({ kind: 'cataloguePart', serial, index, ...(text !== null && { text }) })
    },

    answered: async (peer: Peer, { serial, index, text }: MessageOf<'cataloguePart'>): Promise<void> => {
      const answered = fetch
      if (answered?.from !== peer || answered.manifest.serial !== serial || answered.missing[0] !== index) return
      const { manifest, missing } = answered
      if (text === undefined) return rest(peer)
      if (hasher.hash(text) !== manifest.parts[index]) return giveUp(answered)
      const became = await relay.took(manifest, index, text).catch(() => 'failed' as const)
      if (became === 'complete') await share(peer)
      if (fetch !== answered) return
      if (became === 'failed') return rest(peer)
      missing.shift()
      if (became === 'kept') return ask()
      end()
      await fetchNext()
    },

    /** To be called when the peer's session has ended. */
    left: (peer: Peer): void => {
      resting.delete(peer)
      if (fetch?.from !== peer) return
      end()
      void run(null, fetchNext)
    },
  }
}

/** Counts one more for the peer, unless it has had `most` within this minute. */
export const paceAllows = (pace: Pace, most: number, now: number): boolean => {
  if (now - pace.since >= MINUTE || now < pace.since) {
    pace.since = now
    pace.count = 0
  }
  if (pace.count >= most) return false
  pace.count++
  return true
}
