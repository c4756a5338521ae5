import type { EntryLog } from '@corvessa/domain-core/signed'
import { openCatalogueExchange } from './catalogue-exchange.ts'
import type { CatalogueRelay } from './catalogue-relay.ts'
import { openContributionsExchange } from './contributions-exchange.ts'
import type { ContributionsRelay } from './contributions-relay.ts'
import { openDeciding } from './deciding.ts'
import { ignoringFailure, keepLatest, openHearing } from './hearing.ts'
import { type OfferingOptions, openOffering } from './offering.ts'
import { notFailing, Peer, type ProvenPeer, type SyncConnection } from './peer.ts'
import { type Capability, type CloseReason, MAX_OWNER_MARKS, PROTOCOL_BASE, PROTOCOL_VERSION } from './protocol.ts'
import { openReports, type Reporting } from './reporting.ts'
import type { CloudHeld, OwnerMark } from './statements.ts'
import { openTurns, type SyncClock } from './turns.ts'
import type { VerifyContext } from './verify-entries.ts'

export type SyncStore = EntryLog

/** A session, as its transport uses it. */
export interface SyncSession {
  /** Settles when this PC has tried to send its hello. */
  opened: Promise<void>
  /** Settles when the message has been worked through. Only then does the transport read the next. */
  receive(text: string): Promise<void>
  closed(): void
}

export interface TimeAnswer {
  at: number
  proof: string | null
}

export interface Failure {
  /** Null for work that concerns no peer. */
  peer: string | null
  own: boolean
  error: string
  at: number
  retryIn: number
}

export interface SyncNodeOptions extends VerifyContext, Omit<OfferingOptions, 'store'> {
  /** This PC's id. */
  id: string
  store: SyncStore
  clock: SyncClock
  reporting?: Reporting
  time?: {
    answer(): TimeAnswer | null
    monotonic(): number
    heard(from: string, answer: TimeAnswer, sentAt: number, receivedAt: number): void
  }
  cloudHeld?: {
    latest(): CloudHeld | null
    /** Answers whether the cloud's word is genuine and newer: only then is it passed on. */
    heard(held: CloudHeld, from: string): boolean | Promise<boolean>
  }
  ownerMarks?: { heard(marks: OwnerMark[]): Promise<void> }
  catalogue?: CatalogueRelay
  contributions?: ContributionsRelay
  /** Is told what peers have of this PC's own chain. */
  ownChain?: {
    heard(from: string, sequence: number): void
    delivered(from: string, entries: number): void
    left(from: string): void
  }
  /** Called when entries came from a PC that isn't on the key list: the list may be an old one. */
  onUnknownPc?: () => void
  onFailure?: (failure: Failure) => void
  newestVersion?: number
  capabilities?: readonly string[]
}

export type SyncNode = ReturnType<typeof openSyncNode>

const MAX_QUEUED_FRAMES = 64
const RETRY_FIRST_MS = 1000
const RETRY_MAX_MS = 60_000
const FAILURES_KEPT = 100

/**
 * This PC among the other nodes of its pharmacy. It has a session with each, over whatever a transport gives.
 *
 * Whatever happens, as a message, a timer or new entries here, changes what is known of a peer (`hearing.ts`). Then one
 * function decides what that peer is sent (`deciding.ts`).
 */
export const openSyncNode = (options: SyncNodeOptions) => {
  const { store, clock, time, ownChain, newestVersion = PROTOCOL_VERSION } = options
  if (!Number.isInteger(newestVersion) || newestVersion < PROTOCOL_BASE || newestVersion > PROTOCOL_VERSION) {
    throw new RangeError(`This node speaks versions ${PROTOCOL_BASE} to ${PROTOCOL_VERSION}, not ${newestVersion}.`)
  }

  const peers = new Set<Peer>()
  const ownFailing = notFailing()
  const failures: Failure[] = []
  let ownReportDue = false
  let timeAsks = 0

  const failed = (peer: Peer | null, error: unknown): void => {
    const failing = peer?.failing ?? ownFailing
    const retryIn = Math.min(RETRY_FIRST_MS * 2 ** Math.min(failing.inRow, 16), RETRY_MAX_MS)
    failing.inRow++
    const said = error instanceof Error ? error.message : String(error)
    const failure = { peer: peer?.node ?? null, own: peer === null, error: said, at: clock.now(), retryIn }
    keepLatest(failures, [failure], FAILURES_KEPT)
    ignoringFailure(() => options.onFailure?.(failure))
    if (peer && !peer.isOpen) return
    failing.cancelRetry?.()
    failing.cancelRetry = clock.after(retryIn, () => {
      failing.cancelRetry = null
      if (!peer) return void wake()
      // Asks the peer to send again what this PC failed to store.
      peer.owesHeads ??= 'all'
      void turns.run(peer, () => decide(peer))
    })
  }

  const turns = openTurns<Peer>(failed)

  /**
   * The work that concerns all peers, or this PC alone:
   *
   * 1. Each peer is sent what it lacks.
   * 2. If it is due, this PC makes its report anew, and sends it to all.
   * 3. Evidence is stored.
   */
  const ownWork = async (): Promise<void> => {
    await decideForAll()
    if (ownReportDue) {
      ownReportDue = false
      const isNewer = await reports.noteOwn().catch(error => {
        ownReportDue = true
        throw error
      })
      if (isNewer) {
        oweReports()
        await decideForAll()
      }
    }
    const found = [...hearing.evidence]
    if (found.length > 0) await store.noteEvidence(found)
    hearing.evidence.splice(0, found.length)
    ownFailing.inRow = 0
  }

  /** If it fails for one peer, the others are still served. */
  const decideForAll = async (): Promise<void> => {
    for (const peer of [...peers]) if (peer.isReady) await decide(peer).catch(error => failed(peer, error))
  }

  const oweReports = (except?: Peer): void => {
    for (const peer of peers) if (peer !== except) peer.owesReports = true
  }

  let waking: Promise<void> | null = null
  const wake = (): Promise<void> => {
    waking ??= turns.run(null, () => {
      waking = null
      return ownWork()
    })
    return waking
  }

  const leave = (peer: Peer): void => {
    if (!peers.delete(peer)) return
    peer.close()
    turns.drop(peer)
    ignoringFailure(() => ownChain?.left(peer.node))
    catalogueExchange?.left(peer)
  }

  const disconnect = (peer: Peer, reason: CloseReason): void => {
    if (!peers.has(peer)) return
    leave(peer)
    peer.connection.close(reason)
  }

  const readyPeer = (node: string): Peer | null =>
    peers.values().find(peer => peer.isReady && peer.node === node) ?? null

  const shareCloudHeld = (held: CloudHeld, except?: string): void => {
    for (const peer of peers) {
      if (peer.node !== except && peer.reads('cloudHeld')) peer.send({ kind: 'cloudHeld', held })
    }
  }

  const report = (): Promise<void> => {
    ownReportDue = true
    return wake()
  }

  const offering = openOffering(options)
  const reports = openReports(options)
  const exchange = { clock, peers, run: turns.run, hasher: options.hasher }
  const catalogueExchange = options.catalogue && openCatalogueExchange(options.catalogue, exchange)
  const contributionsExchange = options.contributions && openContributionsExchange(options.contributions, exchange)
  const session = { ...options, reports, catalogueExchange, contributionsExchange, disconnect }
  const hearing = openHearing({ ...session, wake, report, oweReports, shareCloudHeld })
  const decide = openDeciding({
    ...session,
    offering,
    decideAfter: (ms, peer) => clock.after(ms, () => void turns.run(peer, () => decide(peer))),
  })

  return {
    refused: hearing.refused,
    refusedByPeers: hearing.refusedByPeers,
    refusedReports: hearing.refusedReports,
    failures,
    tooLarge: offering.tooLarge,

    /** The nodes that have sent their hello, sorted. */
    connectedPeers: (): string[] =>
      [...new Set([...peers].filter(({ confirmed }) => confirmed).map(({ node }) => node))].sort(),
    confirmedBy: (node: string): Map<string, number> | null => {
      const confirmed = peers.values().find(peer => peer.node === node && peer.confirmed)?.confirmed
      return confirmed ? new Map(confirmed) : null
    },
    evidence: () => store.evidence(),

    open: (connection: SyncConnection, proven: ProvenPeer): SyncSession => {
      const peer = new Peer(connection, proven)
      peers.add(peer)
      return {
        opened: turns.run(peer, () => decide(peer)),
        receive: async text => {
          if (!peer.isOpen) return
          if (peer.messagesWaiting >= MAX_QUEUED_FRAMES) return disconnect(peer, 'flood')
          peer.messagesWaiting++
          await turns.run(peer, async () => {
            peer.messagesWaiting--
            await hearing.hear(peer, text)
            await decide(peer)
          })
        },
        closed: () => leave(peer),
      }
    },

    /** To be called when the log has grown by other ways than sync, as by what was recorded here. */
    changed: report,
    /** Sends the peers this PC's new report. */
    report,

    /** To be called when there are keys of more PCs: entries that were refused without them are asked for again. */
    keysChanged: (): Promise<void> => {
      for (const peer of peers) peer.owesHeads = 'keys'
      return wake()
    },

    askTime: (node: string): boolean => {
      const peer = readyPeer(node)
      if (!time || !peer?.reads('timeAsk')) return false
      timeAsks++
      peer.timeAsked = { n: timeAsks, at: time.monotonic() }
      peer.send({ kind: 'timeAsk', n: timeAsks })
      return true
    },

    sendOwnerMarks: (node: string, marks: readonly OwnerMark[]): boolean => {
      const peer = readyPeer(node)
      if (!peer?.reads('ownerMarks')) return false
      for (let at = 0; at < marks.length; at += MAX_OWNER_MARKS) {
        peer.send({ kind: 'ownerMarks', marks: marks.slice(at, at + MAX_OWNER_MARKS) })
      }
      return true
    },

    readyPeer,
    peerReads: (node: string, capability: Capability): boolean => readyPeer(node)?.reads(capability) ?? false,
    peerVersion: (node: string): number | null => readyPeer(node)?.version ?? null,
    shareCloudHeld,
    shareCatalogue: async (): Promise<void> => catalogueExchange?.share(),
    shareContributions: (): void => contributionsExchange?.share(),

    /**
     * Whether anything that peers sent is being worked through, or waits for that: then the program shouldn't be stopped.
     */
    get merging(): boolean {
      return turns.hasPeersWork()
    },
    idle: turns.idle,
    disconnect,
  }
}
