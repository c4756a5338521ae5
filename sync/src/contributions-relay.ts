import type { Verifier } from './ed25519.ts'
import type { HeldContributions } from './protocol.ts'
import { type ContributionPage, isContributionPage, type TimeKey, verifyContributionPage } from './statements.ts'

/** Where a PC keeps the pages of its business's contributions. */
export interface ContributionPages {
  held(): Promise<HeldContributions>
  page(after: number): Promise<string | null>
  take(page: Pick<ContributionPage, 'after' | 'items' | 'epoch' | 'since'> & { text: string }): Promise<number>
}

export interface ContributionsRelayOptions {
  business: string
  timeKeys: () => readonly TimeKey[]
  verifier: Verifier
}

export type ContributionsRelay = ReturnType<typeof contributionsRelay>

export type Fit = 'same' | 'newer' | 'older'

/** Compares a page's numbering with the one that this PC has. */
export const numberingOf = (
  { epoch, since }: Pick<ContributionPage, 'epoch' | 'since'>,
  held: Pick<HeldContributions, 'epoch' | 'since'>,
): Fit => {
  if (epoch === held.epoch) return 'same'
  return held.since === null || since > held.since ? 'newer' : 'older'
}

/** How many contributions come before the peer's next page; null when this PC has no page for it. */
export const pageAfterFor = (mine: HeldContributions, theirs: HeldContributions): number | null => {
  if (mine.epoch === null || mine.since === null) return null
  const after = mine.epoch === theirs.epoch ? theirs.held : 0
  const isBehind = mine.epoch === theirs.epoch || theirs.since === null || theirs.since < mine.since
  return isBehind && after < mine.held ? after : null
}

/** Pages that peers pass to each other. They are believed by the cloud's signature alone, and taken without a gap. */
export const contributionsRelay = (pages: ContributionPages, options: ContributionsRelayOptions) => {
  const { business, timeKeys, verifier } = options
  return {
    held: () => pages.held(),

    page: async (after: number): Promise<ContributionPage | null> => {
      const text = await pages.page(after)
      try {
        const page: unknown = JSON.parse(text ?? 'null')
        return isContributionPage(page) ? page : null
      } catch {
        return null
      }
    },

    /** Answers how many contributions there are then, and whether the page brought any. */
    took: async (page: ContributionPage): Promise<{ held: number; taken: boolean }> => {
      const held = await pages.held()
      const numbering = numberingOf(page, held)
      const from = numbering === 'same' ? held.held : 0
      const { after, items, epoch, since } = page
      const fits = numbering !== 'older' && after <= from && after + items.length > from
      if (page.business !== business || !fits || !verifyContributionPage(page, timeKeys(), verifier)) {
        return { held: held.held, taken: false }
      }
      const now = await pages.take({ after, items, text: JSON.stringify(page), epoch, since })
      return { held: now, taken: now > from }
    },
  }
}
