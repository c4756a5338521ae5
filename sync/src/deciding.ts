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
  /** Comes back to the peer after a while. */
  decideAfter(ms: number, peer: Peer): () => void
  disconnect(peer: Peer, reason: CloseReason): void
}

/**
 * What a peer is sent next. Whatever happens in a session changes what is known of the peer, and then comes here; nothing
 * else is sent from anywhere but the answers to questions. What fails stays owed, and is tried again.
 *
 * 1. This PC's hello, and nothing before it. Then nothing more until the peer's hello is here.
 * 2. What became of the entries that it sent: which were refused; what this PC holds, if something was missing, could not
 *    be stored, or was refused for want of a key; and which chains were taken.
 * 3. This PC's entry at each place where the two may hold different ones, once a session: each then has the proof that a PC
 *    signed both.
 * 4. The end of the session, if it sent what no node sends. By now it knows why.
 * 5. What is in flight, again, if it has since said anew what it holds; at most once a second.
 * 6. The reports held, when one is newer: whoever is sent entries knows how many there are.
 * 7. The entries that it lacks, while fewer than 8 frames are unanswered. Nothing of a chain from where it refused an entry,
 *    or from one that is too large for the connection.
 * 8. After the hellos, the cloud's word, the catalogue copy and the contributions held.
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
    // What the store can't tell now is told in the next session.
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

/** Where both hold a PC's chain equally far, and its end differs. */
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
