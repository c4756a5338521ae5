import type { Entry } from '@corvessa/domain-core/signed'
import type { HeldContributions } from './protocol.ts'
import { type Capability, type CloseReason, encodeMessage, PROTOCOL_BASE, type SyncMessage } from './protocol.ts'
import type { CatalogueManifest } from './statements.ts'
import type { Rejection } from './verify-entries.ts'

/** What a transport gives for a session. */
export interface SyncConnection {
  send(text: string): void
  close(reason: CloseReason): void
  /** The largest message that it carries. */
  limit?: { chars?: number; bytes?: number }
}

/** Whom the transport has proved the other side to be. */
export interface ProvenPeer {
  /** A PC's id, or "cloud". */
  node: string
  /** Only for the session that the cloud link opened with the cloud itself. */
  ownerMarks?: boolean
}

/** An entry of this PC's that the peer is to see, since it may hold another one at that place. */
export interface ContestedPlace {
  deviceId: string
  sequence: number
  /** The hash after which the refused entry stood: the chains part here only where it isn't this PC's. */
  follower?: string | null
}

/** Failures in a row, and what cancels the next try while it waits. */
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

/** One session with another node: what is known of the peer, what it was sent, and what it is still owed. */
export class Peer {
  readonly connection: SyncConnection
  readonly node: string
  readonly carriesOwnerMarks: boolean
  isOpen = true
  helloSent = false
  /** How far it says it holds each PC's chain; null until its hello. */
  confirmed: PerDevice | null = null
  version = PROTOCOL_BASE
  capabilities: ReadonlySet<Capability> = new Set()

  /** The last sequence sent since it last said what it holds, and the furthest ever sent on this session. */
  readonly offered: PerDevice = new Map()
  readonly sent: PerDevice = new Map()
  /** The sequence before the first that it refused. */
  readonly heldBack: PerDevice = new Map()
  /** The first entry that is too large for the connection. */
  readonly tooLargeFrom: PerDevice = new Map()
  /** Frames of entries without an answer, each by its last entry. */
  unanswered: { deviceId: string; top: number }[] = []
  /** The places at which it was shown this PC's entry. */
  readonly shown = new Set<string>()

  /** What it has just said of its newest entries' hashes, until they were compared with this PC's. */
  tops: ReadonlyMap<string, string> | null = null
  /** It has said anew what it holds: what is in flight may be lost. */
  asksAgain = false
  resentAt: number | null = null
  cancelResend: (() => void) | null = null

  /** What it is to be told of its entries, and of this PC's. */
  rejections: Rejection[] = []
  acknowledged = new Set<string>()
  owesHeads: 'gap' | 'all' | 'keys' | null = null
  contested: ContestedPlace[] = []
  endsAs: CloseReason | null = null
  /** What it is told after its hello, and when there is something newer. */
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

  /** Nothing more is sent, and nothing waits any more. */
  close(): void {
    this.isOpen = false
    this.failing.cancelRetry?.()
    this.cancelResend?.()
    this.cancelContributionsLater?.()
    this.cancelContributionsAsk?.()
  }

  /** It holds this entry, and every one before it in its chain. */
  holds({ deviceId, sequence }: Pick<Entry, 'deviceId' | 'sequence'>): void {
    if (this.confirmed) raise(this.confirmed, deviceId, sequence)
    raise(this.offered, deviceId, sequence)
  }

  reach(deviceId: string): number {
    return Math.max(this.confirmed?.get(deviceId) ?? 0, this.offered.get(deviceId) ?? 0)
  }

  /** What was offered counts as never sent. */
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

  /** How many entries were sent that it hasn't said to hold. */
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
