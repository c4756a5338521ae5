/** What can be picked without typing: the pharmacy's tiles, or the products of one of its groups. */
import { useEffect, useEffectEvent, useRef } from 'react'
import { writerClient } from '../../../../kit/clients/writer-client.ts'
import { useToday } from '../../../../kit/formats/clock.ts'
import { TIME_ZONE } from '../../../../kit/formats/country.ts'
import { useGrowingList } from '../../../../kit/lists/growing-list.ts'
import { remembers, useScreenMemory } from '../../../../kit/reads/screen-memory.ts'
import { useRead } from '../../../../kit/reads/use-read.ts'

const { query } = writerClient

const GROUP_TILES_PAGE = 24

/** Null shows the pharmacy's favourites. */
const CHOSEN_GROUP = remembers<string | null>('sale.group', null)

export const useTiles = (saleNumber: number) => {
  const best = useRead(() => query({ type: 'tiles' }))
  const allGroups = useRead(() => query({ type: 'productGroups' }))
  const groups = allGroups.value ?? []
  const [groupId, keepGroup] = useScreenMemory(CHOSEN_GROUP)
  // It may have been deleted on another PC.
  const group = groups.find(one => one.groupId === groupId) ?? null
  const ofGroup = useGrowingList(
    group && { groupId: group.groupId },
    question => query({ type: 'productGroupTiles', ...question }),
    ({ product }) => product.productId,
    GROUP_TILES_PAGE,
  )

  const refresh = () => {
    void best.refresh()
    void allGroups.refresh()
    ofGroup.refresh()
  }

  // A sale took from the stock that they show, and midnight takes what has expired.
  const today = useToday(TIME_ZONE)
  const asOf = `${saleNumber} ${today}`
  const shownAsOf = useRef(asOf)
  const refreshShown = useEffectEvent(refresh)
  useEffect(() => {
    if (shownAsOf.current !== asOf) refreshShown()
    shownAsOf.current = asOf
  }, [asOf])

  return { best: best.value, bestLanded: best.state !== 'reading', groups, group, ofGroup, keepGroup, refresh }
}

export type Tiles = ReturnType<typeof useTiles>
