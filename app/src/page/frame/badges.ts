/** The numbers on the tabs: how much waits to be looked at on each screen. */
import { useEffect, useEffectEvent, useState } from 'react'
import { writerClient } from '../kit/clients/writer-client.ts'
import { useNewestRead } from '../kit/reads/newest-read.ts'
import { readSetupFacts, setupItemsLeft } from '../screens/manage/setup/setup-checklist.ts'
import { type BadgeCounts, mayOpenScreen, NOTHING_TO_LOOK_AT, type ScreenId } from '../screens/navigation.ts'
import type { Session } from '../screens/session.ts'

interface BadgeRead {
  badge: keyof BadgeCounts
  /** The count is read only for people who may open this screen. */
  screen: ScreenId
  ownerOnly?: boolean
  read: () => Promise<number>
}

const { queryLast } = writerClient

const BADGE_READS: readonly BadgeRead[] = [
  { badge: 'expired', screen: 'expired', read: () => queryLast({ type: 'waitingCount', of: 'expired' }) },
  { badge: 'expiryChecks', screen: 'expired', read: () => queryLast({ type: 'waitingCount', of: 'expiryChecks' }) },
  { badge: 'unseen', screen: 'exceptions', read: () => queryLast({ type: 'waitingCount', of: 'unseen' }) },
  {
    badge: 'registrations',
    screen: 'staff',
    ownerOnly: true,
    read: async () =>
      (await queryLast({ type: 'pharmacists' })).filter(({ registration }) => registration.state !== 'valid').length,
  },
  { badge: 'pricesToReview', screen: 'prices', read: () => queryLast({ type: 'waitingCount', of: 'pricesToReview' }) },
  {
    badge: 'packLevelChanges',
    screen: 'packLevels',
    read: () => queryLast({ type: 'waitingCount', of: 'packLevelChanges' }),
  },
  { badge: 'productMerges', screen: 'merges', read: () => queryLast({ type: 'waitingCount', of: 'productMerges' }) },
  { badge: 'setupLeft', screen: 'setup', read: async () => setupItemsLeft(await readSetupFacts(queryLast)) },
]

/**
 * Reads the counts one after the other, so that a question of a screen waits for one at most. Counts that can't be read are
 * left out.
 */
const readBadges = async (session: Session): Promise<Partial<BadgeCounts>> => {
  const counts: Partial<BadgeCounts> = {}
  for (const { badge, screen, ownerOnly, read } of BADGE_READS) {
    if (!mayOpenScreen(screen, session) || (ownerOnly && !session.owner)) continue
    try {
      counts[badge] = await read()
    } catch {}
  }
  return counts
}

/**
 * The counts, and a function that reads them again: to be called after each change of screen, and when a screen has changed
 * something. When the person's permissions change, they are read again without that.
 */
export const useBadgeCounts = (session: Session): { counts: BadgeCounts; refresh: () => void } => {
  const [counts, setCounts] = useState(NOTHING_TO_LOOK_AT)
  const newest = useNewestRead()

  const refresh = () => newest.take(readBadges(session), read => setCounts(before => ({ ...before, ...read })))
  const refreshNow = useEffectEvent(refresh)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each count is read for who may see it
  useEffect(() => void refreshNow(), [session])

  return { counts, refresh: () => void refresh() }
}
