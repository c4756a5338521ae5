import { t } from '../../shared/texts/index.ts'
import type { AnswerOf } from '../kit/clients/writer-client.ts'
import { TIME_ZONE } from '../kit/formats/country.ts'
import { formatDayAt } from '../kit/formats/days.ts'

/** Over how many days the best sellers are counted. */
export const BEST_SELLER_DAYS = 30

type Tiles = AnswerOf<'tiles'>

const hasBestSellers = ({ tiles }: Tiles): boolean => tiles.some(({ source }) => source === 'bestSeller')

/** The title over the tiles of the sale screen. Until they are read, it is that of the pharmacy's best sellers. */
export const tilesTitle = (tiles: Tiles | null): string =>
  tiles && !hasBestSellers(tiles) ? t('tiles.starterTitle') : t('tiles.title', { days: BEST_SELLER_DAYS })

/** Says when the tiles that nobody pinned will change. */
export const tilesNextText = (tiles: Tiles): string =>
  t(hasBestSellers(tiles) ? 'tiles.nextUpdate' : 'tiles.takeOver', {
    date: formatDayAt(tiles.nextRefreshAt, TIME_ZONE),
  })
