import type { Evidence, Report } from '@corvessa/domain-core/signed'
import type { CatalogueExchange } from './catalogue-exchange.ts'
import type { ContributionsExchange } from './contributions-exchange.ts'
import { type ContestedPlace, lower, type Peer, raise } from './peer.ts'
import {
  type CloseReason,
  capabilitiesOf,
  decodeMessage,
  MAX_DEVICES,
  type MessageKind,
  type MessageOf,
  negotiatedVersion,
  PROTOCOL_VERSION,
} from './protocol.ts'
import { evidenceOfForged, type Reports } from './reporting.ts'
import type { CloudHeld } from './statements.ts'
import type { SyncNodeOptions } from './sync-node.ts'
import { evidenceOf, type Finding, type Rejection, verifyEntries } from './verify-entries.ts'

const TIME_ANSWER_EVERY_MS = 1000
const REFUSALS_KEPT = 1000

export interface HearingOptions extends SyncNodeOptions {
  reports: Reports
  catalogueExchange: CatalogueExchange | undefined
  contributionsExchange: ContributionsExchange | undefined
  disconnect(peer: Peer, reason: CloseReason): void
  /** To be called when there is something for other peers, or evidence to keep. */
  wake(): void
  /** To be called when this PC's own report is due. */
  report(): void
  oweReports(except: Peer): void
  shareCloudHeld(held: CloudHeld, except: string): void
}

/** What each kind of message changes. Only questions are answered here; `deciding.ts` decides what else is sent. */
export const openHearing = (options: HearingOptions) => {
  const { id, pharmacyId, store, clock, time, ownChain, reports, disconnect, wake } = options
  const { catalogueExchange, contributionsExchange } = options
  const refused: (Rejection & { from: string })[] = []
  const refusedByPeers: (Rejection & { from: string })[] = []
  const refusedReports: Pick<Evidence, 'deviceId' | 'sequence' | 'at' | 'from'>[] = []
  /** Evidence that isn't stored yet. */
  const evidence: Evidence[] = []

  const hearHeads = (peer: Peer, { heads, tops }: MessageOf<'hello'> | MessageOf<'heads'>): void => {
    const { confirmed } = peer
    for (const [deviceId, sequence] of heads) {
      // Limited, since a peer could name more PCs in each message.
      if (confirmed && (confirmed.size < MAX_DEVICES || confirmed.has(deviceId))) raise(confirmed, deviceId, sequence)
    }
    peer.tops = tops ? new Map(tops) : null
    peer.asksAgain = true
    const ofThisPc = heads.find(([deviceId]) => deviceId === id)?.[1] ?? 0
    ignoringFailure(() => ownChain?.heard(peer.node, ofThisPc))
  }

  const noteForged = (peer: Peer, forged: readonly Report[]): void => {
    const now = clock.now()
    const found = forged.map(report => evidenceOfForged(report, peer.node, now))
    keepLatest(evidence, found, REFUSALS_KEPT)
    for (const { deviceId, sequence, at } of forged) {
      const isKnown = refusedReports.some(
        report => report.deviceId === deviceId && report.sequence === sequence && report.at === at,
      )
      if (!isKnown) keepLatest(refusedReports, [{ deviceId, sequence, at, from: peer.node }], REFUSALS_KEPT)
    }
    wake()
  }

  const hear: { readonly [Kind in MessageKind]: (peer: Peer, message: MessageOf<Kind>) => Promise<void> | void } = {
    hello: (peer, hello) => {
      const version = negotiatedVersion(hello, options.newestVersion ?? PROTOCOL_VERSION)
      if (version === null) return disconnect(peer, 'protocol')
      if (hello.pharmacyId !== pharmacyId) return disconnect(peer, 'wrongPharmacy')
      if (hello.node !== peer.node) return disconnect(peer, 'notThePeer')
      peer.version = version
      peer.capabilities = capabilitiesOf(version, hello.capabilities)
      peer.confirmed = new Map()
      hearHeads(peer, hello)
      peer.owesReports = true
      peer.owesNews = true
      options.report()
    },

    heads: (peer, message) => {
      hearHeads(peer, message)
      if (message.keys) peer.heldBack.clear()
    },

    ack: (peer, { heads }) => {
      for (const [deviceId, sequence] of heads) {
        if (peer.confirmed && peer.sent.has(deviceId)) raise(peer.confirmed, deviceId, sequence)
      }
    },

    rejected: (peer, { rejections }) => {
      for (const rejection of rejections) {
        const { deviceId, sequence } = rejection
        const sent = peer.sent.get(deviceId ?? '')
        if (deviceId === null || sequence === null || sent === undefined || sequence > sent) continue
        lower(peer.heldBack, deviceId, sequence - 1)
        keepLatest(refusedByPeers, [{ ...rejection, from: peer.node }], REFUSALS_KEPT)
      }
    },

    entries: async (peer, { entries }) => {
      const verification = await verifyEntries(entries, options)
      const { accepted, alreadyHeld, rejected, findings, gap } = verification
      if (accepted.length > 0) await store.receive(accepted)
      const ofThisPc = accepted.filter(({ deviceId }) => deviceId === id).length
      if (ofThisPc > 0) ignoringFailure(() => ownChain?.delivered(peer.node, ofThisPc))
      if (accepted.length > 0 || !gap) peer.failing.inRow = 0
      for (const entry of [...accepted, ...alreadyHeld]) {
        peer.holds(entry)
        peer.acknowledged.add(entry.deviceId)
      }
      const found = evidenceOf(verification, peer.node, clock.now())
      keepLatest(evidence, found, REFUSALS_KEPT)
      peer.contested.push(...findings.flatMap(contestedBy))
      peer.rejections.push(...rejected)
      keepLatest(
        refused,
        rejected.map(rejection => ({ ...rejection, from: peer.node })),
        REFUSALS_KEPT,
      )
      // While a frame waits to be sent again, those after it have a gap before them: that is no reason to ask once more.
      if (gap && !peer.failing.cancelRetry) peer.owesHeads ??= 'gap'
      if (rejected.some(({ reason }) => reason === 'malformed')) peer.endsAs = 'malformed'
      if (rejected.some(({ reason }) => reason === 'unknownDevice')) ignoringFailure(() => options.onUnknownPc?.())
      if (accepted.length > 0 || found.length > 0) wake()
    },

    reports: async (peer, message) => {
      const told = message.reports.map(([deviceId, sequence, at, signature]) => ({ deviceId, sequence, at, signature }))
      const { genuine, forged } = await reports.check(told)
      if (forged.length > 0) noteForged(peer, forged)
      if (genuine.length === 0 || !(await store.noteReports(genuine))) return
      options.oweReports(peer)
      wake()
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
      if (await options.cloudHeld?.heard(held, peer.node)) options.shareCloudHeld(held, peer.node)
    },

    ownerMarks: async (peer, { marks }) => {
      if (peer.carriesOwnerMarks) await options.ownerMarks?.heard(marks)
    },

    catalogue: (peer, message) => catalogueExchange?.offered(peer, message),
    catalogueAsk: (peer, message) => catalogueExchange?.asked(peer, message),
    cataloguePart: (peer, message) => catalogueExchange?.answered(peer, message),
    contributionsHeld: (peer, message) => contributionsExchange?.counted(peer, message),
    contributions: (peer, message) => contributionsExchange?.brought(peer, message),
  }

  return {
    refused,
    refusedByPeers,
    refusedReports,
    evidence,

    hear: async (peer: Peer, text: string): Promise<void> => {
      const message = decodeMessage(text)
      if (!message || (message.kind !== 'hello' && !peer.confirmed)) return disconnect(peer, 'malformed')
      const change: (peer: Peer, message: never) => Promise<void> | void = hear[message.kind]
      await change(peer, message as never)
    },
  }
}

/**
 * Where a PC has signed two different entries, as a refused one shows: at its own place, or at the place before, if it
 * follows another entry than the one here.
 */
const contestedBy = ({ deviceId, sequence, reason, signed, previousHash }: Finding): ContestedPlace[] => {
  if (!signed || deviceId === null || sequence === null) return []
  if (reason === 'conflict') return [{ deviceId, sequence }]
  return reason === 'brokenChain' ? [{ deviceId, sequence: sequence - 1, follower: previousHash }] : []
}

export const keepLatest = <T>(kept: T[], more: readonly T[], most: number): void => {
  kept.push(...more)
  if (kept.length > most) kept.splice(0, kept.length - most)
}

/** Calls a listener whose failure must not stop sync. */
export const ignoringFailure = (tell: () => void): void => {
  try {
    tell()
  } catch {
    // The listener's failure is its own matter.
  }
}
