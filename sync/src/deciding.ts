import type { Head } from '@corvessa/domain-core/signed'
import type { CatalogueExchange } from './catalogue-exchange.ts'
import type { ContributionsExchange } from './contributions-exchange.ts'
import type { Offering } from './offering.ts'
import type { Peer } from './peer.ts'
import {
  CAPABILITIES,
  CAPABILITIES_FROM,
  type CloseReason,
  headPair,
  MAX_BATCH,
  PROTOCOL_BASE,
  PROTOCOL_VERSION,
  topPair,
} from './protocol.ts'
import type { Reports } from './reporting.ts'
import type { SyncNodeOptions } from './sync-node.ts'

const RESEND_INTERVAL_MS = 1000

export interface DecidingOptions extends SyncNodeOptions {
  offering: Offering
  reports: Reports
  catalogueExchange: CatalogueExchange | undefined
  contributionsExchange: ContributionsExchange | undefined
  /** Decides for the peer again after a time. */
  decideAfter(ms: number, peer: Peer): () => void
  disconnect(peer: Peer, reason: CloseReason): void
}

/**
 * Decides what a peer is sent next. Whatever happens in a session changes what is known of the peer (peer.ts), and then
 * comes here. Only answers, and newer word of the cloud and its copies, are sent from elsewhere. What fails is tried again.
 *
 * In this order the peer is sent:
 *
 * 1. This PC's hello, and then nothing until the peer's hello has come.
 * 2. What became of its entries: those that were refused, how far each chain has come here (if entries were missing, could
 *    not be stored, or were refused because their PC's key was unknown), and the chains that were taken.
 * 3. This PC's entry at each place where the peer may have a different one. Once a session for each place: then both have
 *    the proof that a PC signed two.
 * 4. The end of the session, if the peer has sent what no node sends. By now it knows why.
 * 5. Entries that are on their way, again, if it has since said anew how many it has; at most once a second.
 * 6. The signed reports, when one is newer. They come before the entries, so that it knows how many to expect.
 * 7. Entries that it lacks, while fewer than 8 frames are unanswered. A chain stops where the peer refused an entry, and
 *    where one is too large for the connection.
 * 8. Once, after the hellos: the cloud's word of which entries it has, and how much this PC has of the Master Catalogue and
 *    the contributions.
 */
export const openDeciding = (options: DecidingOptions) => {
  const { store, clock, cloudHeld, offering, reports, catalogueExchange, contributionsExchange } = options

  const sayHello = (peer: Peer, heads: readonly Head[]): void => {
    const { id, pharmacyId, newestVersion = PROTOCOL_VERSION, capabilities = CAPABILITIES } = options
    peer.send({
      kind: 'hello',
      protocol: PROTOCOL_BASE,
      protocols: [PROTOCOL_BASE, newestVersion],
      pharmacyId,
      node: id,
      heads: heads.map(headPair),
      tops: heads.map(topPair),
      ...(newestVersion >= CAPABILITIES_FROM && { capabilities: [...new Set(capabilities)] }),
    })
    peer.helloSent = true
    peer.owesHeads = null
    peer.failing.inRow = 0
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
      peer.cancelResend?.()
      peer.cancelResend = options.decideAfter(RESEND_INTERVAL_MS - since, peer)
    }
  }

  const tellNews = async (peer: Peer): Promise<void> => {
    const held = cloudHeld?.latest()
    if (held && peer.reads('cloudHeld')) peer.send({ kind: 'cloudHeld', held })
    // What the store can't tell now, it tells in the next session.
    await catalogueExchange?.tell(peer).catch(() => {})
    await contributionsExchange?.tell(peer)
  }

  return async (peer: Peer): Promise<void> => {
    if (!peer.isOpen) return
    const heads = await store.heads()
    if (!peer.helloSent) sayHello(peer, heads)
    if (!peer.isReady) return
    answerForEntries(peer, heads)
    findForks(peer, heads)
    await offering.showContested(peer)
    if (peer.endsAs) return options.disconnect(peer, peer.endsAs)
    resendIfDue(peer)
    if (peer.owesReports) await reports.tell(peer)
    peer.owesReports = false
    await offering.offer(peer, heads)
    if (peer.owesNews) await tellNews(peer)
    peer.owesNews = false
  }
}

const answerForEntries = (peer: Peer, heads: readonly Head[]): void => {
  while (peer.rejections.length > 0) {
    peer.send({ kind: 'rejected', rejections: peer.rejections.splice(0, MAX_BATCH) })
  }
  if (peer.owesHeads) {
    peer.send({
      kind: 'heads',
      heads: heads.map(headPair),
      ...(peer.owesHeads !== 'gap' && { tops: heads.map(topPair) }),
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

/** Finds chains that are equally long here and at the peer, but end with different entries. */
const findForks = (peer: Peer, heads: readonly Head[]): void => {
  const { tops } = peer
  if (!tops) return
  for (const { deviceId, sequence, hash } of heads) {
    const theirs = tops.get(deviceId)
    if (theirs === undefined || theirs === hash || peer.confirmed?.get(deviceId) !== sequence) continue
    peer.contested.push({ deviceId, sequence })
  }
  peer.tops = null
}
