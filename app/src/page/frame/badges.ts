/** What waits to be looked at, counted for the badges on the tabs. */
import { useEffect, useEffectEvent, useState } from 'react'
import { writerClient } from '../kit/clients/writer-client.ts'
import { useNewestRead } from '../kit/reads/newest-read.ts'
import { type BadgeCounts, mayOpenScreen, NOTHING_TO_LOOK_AT, type ScreenId } from '../screens/navigation.ts'
import type { Session } from '../screens/session.ts'

interface BadgeRead {
  badge: keyof BadgeCounts
  /** It is read only for who may open this screen. */
  screen: ScreenId
  ownerOnly?: boolean
  read: () => Promise<number>
}

const { query } = writerClient

const BADGE_READS: readonly BadgeRead[] = [
  {
    badge: 'expired',
    screen: 'expired',
    read: async () => (await query({ type: 'expiredBatches', limit: 1 })).total,
  },
  {
    badge: 'expiryChecks',
    screen: 'expired',
    read: async () => (await query({ type: 'expiringSoon', check: 'due', limit: 1 })).total,
  },
  {
    badge: 'unseen',
    screen: 'exceptions',
    read: async () => (await query({ type: 'exceptionSummary' })).unseen,
  },
  {
    badge: 'registrations',
    screen: 'staff',
    ownerOnly: true,
    read: async () =>
      (await query({ type: 'pharmacists' })).filter(({ registration }) => registration.state !== 'valid').length,
  },
  {
    badge: 'pricesToReview',
    screen: 'prices',
    read: async () => (await query({ type: 'pricesToReview', limit: 1 })).total,
  },
  {
    badge: 'packLevelChanges',
    screen: 'packLevels',
    read: async () => (await query({ type: 'packLevelChanges', limit: 1 })).total,
  },
  {
    badge: 'productMerges',
    screen: 'merges',
    read: async () => (await query({ type: 'productMerges', limit: 1 })).total,
  },
]

/** A count that could not be read is left out. */
const readBadges = async (session: Session): Promise<Partial<BadgeCounts>> => {
  const reads = BADGE_READS.filter(
    ({ screen, ownerOnly }) => mayOpenScreen(screen, session) && (session.owner || !ownerOnly),
  )
  const counts = await Promise.allSettled(reads.map(async ({ badge, read }) => [badge, await read()] as const))
  return Object.fromEntries(counts.flatMap(count => (count.status === 'fulfilled' ? [count.value] : [])))
}

/** The counts, and how to read them again: after every change of screen, and whenever a screen has changed something. */
export const useBadgeCounts = (session: Session): { counts: BadgeCounts; refresh: () => void } => {
  const [counts, setCounts] = useState(NOTHING_TO_LOOK_AT)
  const newest = useNewestRead()

  const refresh = () => newest.take(readBadges(session), read => setCounts(before => ({ ...before, ...read })))
  const firstRefresh = useEffectEvent(refresh)
  useEffect(() => void firstRefresh(), [])

  return { counts, refresh: () => void refresh() }
}
