import { setImmediate } from 'node:timers/promises'
import type { EntryLog, Evidence, Head, Report } from '@corvessa/domain-core/signed'
import { openCatalogueExchange, type SyncClock } from './catalogue-exchange.ts'
import type { CatalogueRelay } from './catalogue-relay.ts'
import { openContributionsExchange } from './contributions-exchange.ts'
import type { ContributionsRelay } from './contributions-relay.ts'
import { type OfferingOptions, openOffering } from './offering.ts'
import {
  type ContestedPlace,
  type Failing,
  lower,
  notFailing,
  Peer,
  type ProvenPeer,
  raise,
  type SyncConnection,
} from './peer.ts'
import {
  CAPABILITIES,
  CAPABILITIES_FROM,
  type Capability,
  type CloseReason,
  capabilitiesOf,
  decodeMessage,
  headPair,
  MAX_BATCH,
  MAX_OWNER_MARKS,
  type MessageKind,
  type MessageOf,
  negotiatedVersion,
  PROTOCOL_BASE,
  PROTOCOL_VERSION,
} from './protocol.ts'
import { evidenceOfForged, openReports, type Reporting } from './reporting.ts'
import type { CloudHeld, OwnerMark } from './statements.ts'
import { openTurns } from './turns.ts'
import { evidenceOf, type Finding, type Rejection, type VerifyContext, verifyEntries } from './verify-entries.ts'

export type SyncStore = EntryLog

/** A session as its transport works it. */
export interface SyncSession {
  /** Settles once this PC's hello was tried. */
  opened: Promise<void>
  /** Settles once the message is done with: a transport reads on only then. */
  receive(text: string): Promise<void>
  closed(): void
}

export interface TimeAnswer {
  at: number
  proof: string | null
}

export interface Failure {
  /** Null for the node's own work. */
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
    /** Answers whether the statement is genuine and newer: only then is it passed on. */
    heard(held: CloudHeld, from: string): boolean | Promise<boolean>
  }
  ownerMarks?: { heard(marks: OwnerMark[]): Promise<void> }
  catalogue?: CatalogueRelay
  contributions?: ContributionsRelay
  /** Watches what the peers hold of this PC's own chain. */
  ownChain?: {
    heard(from: string, sequence: number): void
    delivered(from: string, entries: number): void
    left(from: string): void
  }
  onFailure?: (failure: Failure) => void
  newestVersion?: number
  capabilities?: readonly string[]
}

export type SyncNode = ReturnType<typeof openSyncNode>

const MAX_QUEUED_FRAMES = 64
const RETRY_FIRST_MS = 1000
const RETRY_MAX_MS = 60_000
const RESEND_INTERVAL_MS = 1000
const TIME_ANSWER_EVERY_MS = 1000
const REFUSALS_KEPT = 1000
/** Of a frame's entries. A sale waits until they are worked in. */
const STORED_AT_ONCE = 40
const FAILURES_KEPT = 100

/**
 * This PC among the other nodes of its pharmacy: a session with each, over whatever a transport gives.
 *
 * All that happens, a message, a timer, entries written here, changes what is known of a peer, and then comes to `decide`,
 * which alone sends anything but the answer to a question. What fails stays owed, and is tried again.
 */
export const openSyncNode = (options: SyncNodeOptions) => {
  const { id, pharmacyId, store, clock, time, cloudHeld, ownerMarks, ownChain } = options
  const { newestVersion = PROTOCOL_VERSION, capabilities = CAPABILITIES } = options
  if (!Number.isInteger(newestVersion) || newestVersion < PROTOCOL_BASE || newestVersion > PROTOCOL_VERSION) {
    throw new RangeError(`This node speaks versions ${PROTOCOL_BASE} to ${PROTOCOL_VERSION}, not ${newestVersion}.`)
  }

  const peers = new Set<Peer>()
  const ownFailing = notFailing()
  const refused: (Rejection & { from: string })[] = []
  const refusedByPeers: (Rejection & { from: string })[] = []
  const refusedReports: Pick<Evidence, 'deviceId' | 'sequence' | 'at' | 'from'>[] = []
  const failures: Failure[] = []
  const pendingEvidence: Evidence[] = []
  let ownReportDue = false
  let timeAsks = 0

  const failed = (peer: Peer | null, error: unknown): void => {
    const failing: Failing = peer?.failing ?? ownFailing
    const retryIn = Math.min(RETRY_FIRST_MS * 2 ** Math.min(failing.inRow, 16), RETRY_MAX_MS)
    failing.inRow++
    const said = error instanceof Error ? error.message : String(error)
    const failure = { peer: peer?.node ?? null, own: peer === null, error: said, at: clock.now(), retryIn }
    keepLatest(failures, [failure], FAILURES_KEPT)
    ignoringFailure(() => options.onFailure?.(failure))
    if (peer && !peer.isOpen) return
    failing.cancelRetry()
    failing.cancelRetry = clock.after(retryIn, () => {
      if (!peer) return void wake()
      // Whatever this PC failed to store, the peer sends again.
      peer.owesHeads ??= 'all'
      void turns.run(peer, () => decide(peer))
    })
  }

  const turns = openTurns<Peer>(failed)
  const offering = openOffering(options)
  const reports = openReports(options)
  const exchange = { clock, peers, run: turns.run }
  const catalogue =
    options.catalogue && openCatalogueExchange(options.catalogue, { ...exchange, hasher: options.hasher })
  const contributions = options.contributions && openContributionsExchange(options.contributions, exchange)

  const sayHello = (peer: Peer, heads: readonly Head[]): void => {
    peer.send({
      kind: 'hello',
      protocol: PROTOCOL_BASE,
      protocols: [PROTOCOL_BASE, newestVersion],
      pharmacyId,
      node: id,
      heads: heads.map(headPair),
      tops: heads.map(({ deviceId, hash }) => [deviceId, hash]),
      ...(newestVersion >= CAPABILITIES_FROM && { capabilities: [...new Set(capabilities)] }),
    })
    peer.helloSent = true
    peer.owesHeads = null
    peer.failing.inRow = 0
  }

  /**
   * What a peer is sent next.
   *
   * 1. This PC's hello, and nothing before it. Then nothing more until the peer's hello is here.
   * 2. What became of the entries that it sent: which were refused; what this PC holds, if something was missing, could
   *    not be stored, or was refused for want of a key; and which chains were taken.
   * 3. The end of the session, if it sent what no node sends. By now it knows why.
   * 4. This PC's entry at each place where the two may hold different ones, once a session: each then has the proof that a
   *    PC signed both.
   * 5. What is in flight, again, if it has since said anew what it holds; at most once a second.
   * 6. The entries that it lacks, while fewer than 8 frames are unanswered. Nothing of a chain from where it refused an
   *    entry, or from one that is too large for the connection.
   * 7. What is told after the hellos and when there is news: the reports, the cloud's word, the catalogue copy and the
   *    contributions held.
   */
  const decide = async (peer: Peer): Promise<void> => {
    if (!peer.isOpen) return
    const heads = await store.heads()
    if (!peer.helloSent) sayHello(peer, heads)
    if (!peer.isReady) return

    answerForEntries(peer, heads)
    if (peer.endsAs) return disconnect(peer, peer.endsAs)
    findForks(peer, heads)
    await offering.showContested(peer)
    resendIfDue(peer)
    await offering.offer(peer, heads)
    if (peer.owesReports) {
      await reports.tell(peer)
      peer.owesReports = false
    }
    if (peer.owesNews) {
      const held = cloudHeld?.latest()
      if (held && peer.reads('cloudHeld')) peer.send({ kind: 'cloudHeld', held })
      // What the store can't tell now is told in the next session.
      await catalogue?.tell(peer).catch(() => {})
      await contributions?.tell(peer)
      peer.owesNews = false
    }
  }

  const answerForEntries = (peer: Peer, heads: readonly Head[]): void => {
    while (peer.rejections.length > 0) {
      peer.send({ kind: 'rejected', rejections: peer.rejections.splice(0, MAX_BATCH) })
    }
    if (peer.owesHeads) {
      const tops = heads.map(({ deviceId, hash }): [string, string] => [deviceId, hash])
      peer.send({
        kind: 'heads',
        heads: heads.map(headPair),
        ...(peer.owesHeads !== 'gap' && { tops }),
        ...(peer.owesHeads === 'keys' && { keys: true }),
      })
      peer.owesHeads = null
    }
    if (peer.acknowledged.size > 0) {
      const acknowledged = heads.filter(({ deviceId }) => peer.acknowledged.has(deviceId))
      peer.send({ kind: 'ack', heads: acknowledged.map(headPair) })
      peer.acknowledged.clear()
    }
  }

  /** Where both chains of a PC are equally long, and end differently. */
  const findForks = (peer: Peer, heads: readonly Head[]): void => {
    for (const { deviceId, sequence, hash } of peer.tops ? heads : []) {
      const theirs = peer.tops?.get(deviceId)
      if (theirs === undefined || theirs === hash || peer.confirmed?.get(deviceId) !== sequence) continue
      peer.contested.push({ deviceId, sequence })
    }
    peer.tops = null
  }

  const resendIfDue = (peer: Peer): void => {
    if (!peer.asksAgain) return
    const since = peer.resentAt === null ? RESEND_INTERVAL_MS : clock.now() - peer.resentAt
    if (peer.inFlight() === 0 && peer.framesUnanswered() === 0) peer.asksAgain = false
    else if (since >= RESEND_INTERVAL_MS || since < 0) {
      peer.asksAgain = false
      peer.resentAt = clock.now()
      peer.forget()
    } else {
      peer.cancelResend ??= clock.after(RESEND_INTERVAL_MS - since, () => {
        peer.cancelResend = null
        void turns.run(peer, () => decide(peer))
      })
    }
  }

  /**
   * What concerns all peers, and this PC alone.
   *
   * 1. Each peer is sent what it lacks: nothing held waits for what follows.
   * 2. This PC's report is made anew when it is due, and told to all.
   * 3. Evidence is kept.
   */
  const ownWork = async (): Promise<void> => {
    await decideForAll()
    if (ownReportDue) {
      const isNewer = await reports.noteOwn()
      ownReportDue = false
      if (isNewer) {
        oweReports()
        await decideForAll()
      }
    }
    const evidence = pendingEvidence.splice(0)
    try {
      if (evidence.length > 0) await store.noteEvidence(evidence)
    } catch (error) {
      pendingEvidence.unshift(...evidence)
      throw error
    }
    ownFailing.inRow = 0
  }

  /** One peer's failure is its own: the others go on. */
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
    catalogue?.left(peer)
  }

  const disconnect = (peer: Peer, reason: CloseReason): void => {
    if (!peers.has(peer)) return
    leave(peer)
    peer.connection.close(reason)
  }

  const hearHeads = (peer: Peer, { heads, tops }: MessageOf<'hello'> | MessageOf<'heads'>): void => {
    for (const [deviceId, sequence] of heads) if (peer.confirmed) raise(peer.confirmed, deviceId, sequence)
    peer.tops = tops ? new Map(tops) : null
    const ofThisPc = heads.find(([deviceId]) => deviceId === id)?.[1] ?? 0
    ignoringFailure(() => ownChain?.heard(peer.node, ofThisPc))
  }

  /** What each message changes. Questions are answered here. */
  const hear: { readonly [Kind in MessageKind]: (peer: Peer, message: MessageOf<Kind>) => Promise<void> | void } = {
    hello: (peer, hello) => {
      const version = negotiatedVersion(hello, newestVersion)
      if (version === null) return disconnect(peer, 'protocol')
      if (hello.pharmacyId !== pharmacyId) return disconnect(peer, 'wrongPharmacy')
      if (hello.node !== peer.node) return disconnect(peer, 'notThePeer')
      peer.version = version
      peer.capabilities = capabilitiesOf(version, hello.capabilities)
      peer.confirmed = new Map()
      peer.forget()
      hearHeads(peer, hello)
      peer.owesNews = true
      peer.owesReports = true
      ownReportDue = true
      void wake()
    },

    heads: (peer, message) => {
      hearHeads(peer, message)
      peer.asksAgain = true
      if (!message.keys) return
      for (const deviceId of peer.heldBack.keys()) peer.forget(deviceId)
      peer.heldBack.clear()
    },

    ack: (peer, { heads }) => {
      for (const [deviceId, sequence] of heads) {
        if (peer.confirmed && peer.sent.has(deviceId)) raise(peer.confirmed, deviceId, sequence)
      }
    },

    rejected: (peer, { rejections }) => {
      const ofSent = rejections.filter(
        ({ deviceId, sequence }) =>
          deviceId !== null && sequence !== null && sequence <= (peer.sent.get(deviceId) ?? Number.NEGATIVE_INFINITY),
      )
      for (const { deviceId, sequence } of ofSent) lower(peer.heldBack, deviceId ?? '', (sequence ?? 0) - 1)
      keepLatest(refusedByPeers, from(peer, ofSent), REFUSALS_KEPT)
    },

    entries: async (peer, { entries }) => {
      const verification = await verifyEntries(entries, options)
      const { accepted, alreadyHeld, rejected, gap } = verification
      for (let at = 0; at < accepted.length; at += STORED_AT_ONCE) {
        await store.receive(accepted.slice(at, at + STORED_AT_ONCE))
        await setImmediate()
      }
      const ofThisPc = accepted.filter(({ deviceId }) => deviceId === id).length
      if (ofThisPc > 0) ignoringFailure(() => ownChain?.delivered(peer.node, ofThisPc))
      peer.failing.inRow = 0
      for (const entry of [...accepted, ...alreadyHeld]) {
        peer.holds(entry)
        peer.acknowledged.add(entry.deviceId)
      }
      const evidence = evidenceOf(verification, peer.node, clock.now())
      keepLatest(pendingEvidence, evidence, REFUSALS_KEPT)
      peer.contested.push(...verification.findings.flatMap(contestedBy))
      peer.rejections.push(...rejected)
      keepLatest(refused, from(peer, rejected), REFUSALS_KEPT)
      if (gap) peer.owesHeads ??= 'gap'
      if (rejected.some(({ reason }) => reason === 'malformed')) peer.endsAs = 'malformed'
      if (accepted.length > 0 || evidence.length > 0) void wake()
    },

    reports: async (peer, message) => {
      const told = message.reports.map(([deviceId, sequence, at, signature]) => ({ deviceId, sequence, at, signature }))
      const { genuine, forged } = await reports.check(told)
      if (forged.length > 0) {
        noteForged(peer, forged)
        void wake()
      }
      if (genuine.length === 0 || !(await store.noteReports(genuine))) return
      oweReports(peer)
      void wake()
    },

    timeAsk: (peer, { n }) => {
      if (!time || !peer.reads('timeAsk')) return
      const now = time.monotonic()
      if (peer.timeAnsweredAt !== null && now - peer.timeAnsweredAt < TIME_ANSWER_EVERY_MS) return
      const answer = time.answer()
      if (!answer) return
      peer.timeAnsweredAt = now
      peer.send({ kind: 'time', n, at: answer.at, ...(answer.proof !== null && { proof: answer.proof }) })
    },

    time: (peer, { n, at, proof = null }) => {
      const asked = peer.timeAsked
      if (!time || asked?.n !== n) return
      peer.timeAsked = null
      time.heard(peer.node, { at, proof }, asked.at, time.monotonic())
    },

    cloudHeld: async (peer, { held }) => {
      if (held.pharmacyId !== pharmacyId) return
      if (await cloudHeld?.heard(held, peer.node)) shareCloudHeld(held, peer.node)
    },

    ownerMarks: async (peer, { marks }) => {
      if (peer.carriesOwnerMarks) await ownerMarks?.heard(marks)
    },

    catalogue: (peer, message) => catalogue?.offered(peer, message),
    catalogueAsk: (peer, message) => catalogue?.asked(peer, message),
    cataloguePart: (peer, message) => catalogue?.answered(peer, message),
    contributionsHeld: (peer, message) => contributions?.counted(peer, message),
    contributions: (peer, message) => contributions?.brought(peer, message),
  }

  const receive = async (peer: Peer, text: string): Promise<void> => {
    const message = decodeMessage(text)
    if (!message || (message.kind !== 'hello' && !peer.confirmed)) return disconnect(peer, 'malformed')
    const change: (peer: Peer, message: never) => Promise<void> | void = hear[message.kind]
    await change(peer, message as never)
    await decide(peer)
  }

  const noteForged = (peer: Peer, forged: readonly Report[]): void => {
    const now = clock.now()
    keepLatest(
      pendingEvidence,
      forged.map(report => evidenceOfForged(report, peer.node, now)),
      REFUSALS_KEPT,
    )
    for (const { deviceId, sequence, at } of forged) {
      const isKnown = refusedReports.some(
        report => report.deviceId === deviceId && report.sequence === sequence && report.at === at,
      )
      if (!isKnown) keepLatest(refusedReports, [{ deviceId, sequence, at, from: peer.node }], REFUSALS_KEPT)
    }
  }

  const readyPeer = (node: string): Peer | null =>
    peers.values().find(peer => peer.isReady && peer.node === node) ?? null

  const shareCloudHeld = (held: CloudHeld, except?: string): void => {
    for (const peer of peers) {
      if (peer.node !== except && peer.reads('cloudHeld')) peer.send({ kind: 'cloudHeld', held })
    }
  }

  return {
    refused,
    refusedByPeers,
    refusedReports,
    failures,
    tooLarge: offering.tooLarge,

    /** The nodes whose hello is here, sorted. */
    connectedPeers: (): string[] =>
      [...peers]
        .filter(({ confirmed }) => confirmed)
        .map(({ node }) => node)
        .sort(),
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
          await turns.run(peer, () => {
            peer.messagesWaiting--
            return receive(peer, text)
          })
        },
        closed: () => leave(peer),
      }
    },

    /** The log has grown by other ways than sync: by what was recorded here, above all. */
    changed: (): Promise<void> => {
      ownReportDue = true
      return wake()
    },

    /** This PC's peers are to know how far it has written. */
    report: (): Promise<void> => {
      ownReportDue = true
      return wake()
    },

    /** Keys of more PCs are known: what was refused for want of them is wanted again. */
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
    shareCatalogue: async (): Promise<void> => catalogue?.share(),
    shareContributions: (): void => contributions?.share(),

    /** Whether something that a peer sent is being worked in, or waits to be: no moment to stop. */
    get merging(): boolean {
      return turns.hasPeersWork()
    },
    idle: turns.idle,
    disconnect,
  }
}

const from = (peer: Peer, rejections: readonly Rejection[]) =>
  rejections.map(rejection => ({ ...rejection, from: peer.node }))

/**
 * Where a PC signed two different entries, going by one that was refused here: at its place, or before it, where it follows
 * another entry than the one held here.
 */
const contestedBy = ({ deviceId, sequence, reason, signed, previousHash }: Finding): ContestedPlace[] => {
  if (!signed || deviceId === null || sequence === null) return []
  if (reason === 'conflict') return [{ deviceId, sequence }]
  return reason === 'brokenChain' ? [{ deviceId, sequence: sequence - 1, follower: previousHash }] : []
}

const keepLatest = <T>(kept: T[], more: readonly T[], most: number): void => {
  kept.push(...more)
  if (kept.length > most) kept.splice(0, kept.length - most)
}

/** For those who only want to hear of something: what they do with it must not stop the others' entries. */
const ignoringFailure = (tell: () => void): void => {
  try {
    tell()
  } catch {
    // Told, and no more.
  }
}
