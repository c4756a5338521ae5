import type { Entry } from '@corvessa/domain-core/signed'
import type { HeldContributions } from './protocol.ts'
import { type Capability, type CloseReason, encodeMessage, PROTOCOL_BASE, type SyncMessage } from './protocol.ts'
import type { CatalogueManifest } from './statements.ts'
import type { Rejection } from './verify-entries.ts'

/** The connection that a transport gives to a session. */
export interface SyncConnection {
  send(text: string): void
  close(reason: CloseReason): void
  /** The longest message that it can carry. */
  limit?: { chars?: number; bytes?: number }
}

/** The other side, as the transport has proved it. */
export interface ProvenPeer {
  /** A PC's id, or "cloud". */
  node: string
  /** May bring owner marks: only the cloud itself, on the connection that this PC has opened to it. */
  ownerMarks?: boolean
}

/** A place at which the peer may have another entry than this PC. */
export interface ContestedPlace {
  deviceId: string
  sequence: number
  /** The hash that the refused entry at the next place follows. If this PC's entry has it, the two don't differ here. */
  follower?: string | null
}

/** How many failures came in a row, and what cancels the next try. */
export interface Failing {
  inRow: number
  cancelRetry: (() => void) | null
}

export const notFailing = (): Failing => ({ inRow: 0, cancelRetry: null })

/** How many of something a peer got in the current minute. */
export interface Pace {
  since: number
  count: number
}

type PerDevice = Map<string, number>

/** One session with another node: what is known of the peer, what it was sent, and what it is still to be sent. */
export class Peer {
  readonly connection: SyncConnection
  readonly node: string
  readonly carriesOwnerMarks: boolean
  isOpen = true
  helloSent = false
  /** How many entries of each PC the peer says it has; null until its hello. */
  confirmed: PerDevice | null = null
  version = PROTOCOL_BASE
  capabilities: ReadonlySet<Capability> = new Set()

  /**
   * For each PC the last sequence that was sent: `offered` since the peer last said what it has, `sent` in the whole
   * session.
   */
  readonly offered: PerDevice = new Map()
  readonly sent: PerDevice = new Map()
  /** For each PC the sequence before the first entry that the peer refused. */
  readonly heldBack: PerDevice = new Map()
  /** For each PC the first entry that is too large for the connection. */
  readonly tooLargeFrom: PerDevice = new Map()
  /** Frames of entries that the peer hasn't answered, each by its last entry. */
  unanswered: { deviceId: string; top: number }[] = []
  /** The places at which it was sent this PC's entry for comparison. */
  readonly shown = new Set<string>()

  /** The hashes of its newest entries, until they are compared with this PC's. */
  tops: ReadonlyMap<string, string> | null = null
  /** It has said anew how many entries it has: those on their way may be lost. */
  asksAgain = false
  resentAt: number | null = null
  cancelResend: (() => void) | null = null

  /** What it still has to be told of the entries that it sent, and to be shown of this PC's. */
  rejections: Rejection[] = []
  acknowledged = new Set<string>()
  owesHeads: 'gap' | 'all' | 'keys' | null = null
  contested: ContestedPlace[] = []
  endsAs: CloseReason | null = null
  /** Whether the peer is still to be sent what rules 8 (news) and 6 (reports) of `deciding.ts` say. */
  owesNews = false
  owesReports = false

  timeAsked: { n: number; at: number } | null = null
  timeAnsweredAt: number | null = null

  messagesWaiting = 0
  readonly failing = notFailing()

  catalogueOffer: CatalogueManifest | null = null
  readonly catalogueAnswers: Pace = { since: Number.NEGATIVE_INFINITY, count: 0 }
  contributionsHeld: HeldContributions | null = null
  readonly contributionPages: Pace = { since: Number.NEGATIVE_INFINITY, count: 0 }
  cancelContributionsLater: (() => void) | null = null
  cancelContributionsAsk: (() => void) | null = null

  constructor(connection: SyncConnection, { node, ownerMarks = false }: ProvenPeer) {
    this.connection = connection
    this.node = node
    this.carriesOwnerMarks = ownerMarks
  }

  get isReady(): boolean {
    return this.isOpen && this.helloSent && this.confirmed !== null
  }

  reads(capability: Capability): boolean {
    return this.isReady && this.capabilities.has(capability)
  }

  send(message: SyncMessage): void {
    this.sendText(encodeMessage(message))
  }

  sendText(text: string): void {
    if (this.isOpen) this.connection.send(text)
  }

  /** From then on nothing is sent, and no timer runs. */
  close(): void {
    this.isOpen = false
    this.failing.cancelRetry?.()
    this.cancelResend?.()
    this.cancelContributionsLater?.()
    this.cancelContributionsAsk?.()
  }

  /** The peer has this entry, and every one before it in the chain. */
  holds({ deviceId, sequence }: Pick<Entry, 'deviceId' | 'sequence'>): void {
    if (this.confirmed) raise(this.confirmed, deviceId, sequence)
    raise(this.offered, deviceId, sequence)
  }

  reach(deviceId: string): number {
    return Math.max(this.confirmed?.get(deviceId) ?? 0, this.offered.get(deviceId) ?? 0)
  }

  /** Treats entries that are on their way as never sent. */
  forget(): void {
    this.offered.clear()
    this.unanswered = []
  }

  framesUnanswered(): number {
    this.unanswered = this.unanswered.filter(
      ({ deviceId, top }) =>
        top > (this.confirmed?.get(deviceId) ?? 0) && top <= (this.heldBack.get(deviceId) ?? Number.POSITIVE_INFINITY),
    )
    return this.unanswered.length
  }

  /** How many entries are on their way: sent, and neither taken nor refused. */
  inFlight(): number {
    let entries = 0
    for (const [deviceId, offered] of this.offered) {
      const upTo = Math.min(offered, this.heldBack.get(deviceId) ?? offered)
      entries += Math.max(0, upTo - (this.confirmed?.get(deviceId) ?? 0))
    }
    return entries
  }
}

export const raise = (reached: PerDevice, deviceId: string, sequence: number): void => {
  if (sequence > (reached.get(deviceId) ?? 0)) reached.set(deviceId, sequence)
}

export const lower = (limits: PerDevice, deviceId: string, sequence: number): void => {
  if (sequence < (limits.get(deviceId) ?? Number.POSITIVE_INFINITY)) limits.set(deviceId, sequence)
}
