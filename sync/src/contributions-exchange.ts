import { type ExchangeOptions, MINUTE, paceAllows } from './catalogue-exchange.ts'
import { type ContributionsRelay, numberingOf, pageAfterFor } from './contributions-relay.ts'
import type { Peer } from './peer.ts'
import type { HeldContributions, MessageOf } from './protocol.ts'

const CONTRIBUTION_PAGES_PER_MINUTE = 60

export type ContributionsExchange = ReturnType<typeof openContributionsExchange>

/**
 * Spreads the business's catalogue contributions. Each peer tells how many it has, and is sent the next page, until it has
 * as many as this PC. A page that doesn't fit is answered with the number that this PC has, which asks for the right page.
 */
export const openContributionsExchange = (relay: ContributionsRelay, { clock, peers, run }: ExchangeOptions) => {
  const held = (): Promise<HeldContributions | null> => relay.held().catch(() => null)

  const tell = async (peer: Peer): Promise<void> => {
    if (!peer.reads('contributions')) return
    const count = await held()
    if (!count) return
    const { epoch, since, last } = count
    peer.send({ kind: 'contributionsHeld', held: count.held, epoch, since, last })
  }

  const tellLater = (peer: Peer): void => {
    peer.cancelContributionsAsk ??= clock.after(MINUTE, () => {
      peer.cancelContributionsAsk = null
      void run(peer, () => tell(peer))
    })
  }

  const nextPageFor = async (theirs: HeldContributions) => {
    const mine = await held()
    const after = mine && pageAfterFor(mine, theirs)
    return after === null ? null : relay.page(after).catch(() => null)
  }

  /** Sends the next page that the peer lacks, if any; at most so many a minute. */
  const sendPage = async (peer: Peer): Promise<void> => {
    const theirs = peer.contributionsHeld
    if (!theirs || peer.cancelContributionsLater || !peer.reads('contributions')) return
    const page = await nextPageFor(theirs)
    if (!page || !peer.isOpen) return
    const now = clock.now()
    if (!paceAllows(peer.contributionPages, CONTRIBUTION_PAGES_PER_MINUTE, now)) {
      peer.cancelContributionsLater = clock.after(peer.contributionPages.since + MINUTE - now, () => {
        peer.cancelContributionsLater = null
        void run(peer, () => sendPage(peer))
      })
      return
    }
    const { after, items, epoch, since } = page
    peer.contributionsHeld = { held: after + items.length, epoch, since, last: null }
    peer.send({ kind: 'contributions', page })
  }

  return {
    tell,

    /** To be called when there are more than before: each peer that lacks some is sent a page. */
    share: (except?: Peer): void => {
      for (const peer of peers) if (peer !== except) void run(peer, () => sendPage(peer))
    },

    counted: async (peer: Peer, { held, epoch, since, last }: MessageOf<'contributionsHeld'>): Promise<void> => {
      if (!peer.reads('contributions')) return
      peer.contributionsHeld = { held, epoch, since, last }
      await sendPage(peer)
    },

    brought: async (peer: Peer, { page }: MessageOf<'contributions'>): Promise<void> => {
      if (!peer.reads('contributions')) return
      const took = await relay.took(page).catch(() => null)
      const count = took && (await held())
      if (!count) return tellLater(peer)
      const numbering = numberingOf(page, count)
      const end = page.after + page.items.length
      const isWanted = numbering === 'same' ? page.after <= count.held && end > count.held : fitsAsNew(page, numbering)
      if (took.taken || (!isWanted && (numbering !== 'same' || page.after > count.held))) await tell(peer)
      else if (isWanted) tellLater(peer)
      if (took.taken) for (const other of peers) if (other !== peer) void run(other, () => sendPage(other))
    },
  }
}

const fitsAsNew = ({ after }: { after: number }, numbering: string): boolean => numbering === 'newer' && after === 0
