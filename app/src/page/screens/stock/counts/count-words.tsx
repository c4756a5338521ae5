/** Stock counts in words. */
import { t } from '../../../../shared/texts/index.ts'
import type { PcList } from '../../../../shared/writer-requests.ts'
import type { AnswerOf, RowOf } from '../../../kit/clients/writer-client.ts'
import { TIME_ZONE } from '../../../kit/formats/country.ts'
import { formatCount, formatDayAt, formatTime } from '../../../kit/formats/days.ts'
import { hasSeveralPcs } from '../../../kit/reads/pcs-list.ts'
import { pcDisplayName, pcLookup } from '../../../words/pcs.ts'

export type StockCount = AnswerOf<'stockCount'>
export type CountLine = RowOf<'stockCountLines'>

/** A count that was just finished or discarded, and what the screen says of it. */
export interface ClosedCount {
  countId: string
  text: string
}

export const countLinesText = (count: number): string =>
  count === 1 ? t('counts.linesOne') : t('counts.lines', { count: formatCount(count) })

export const dateAndTimeOf = (instant: number): { date: string; time: string } => ({
  date: formatDayAt(instant, TIME_ZONE),
  time: formatTime(instant, TIME_ZONE),
})

export const someone = (name: string | null): string => name ?? t('exceptions.nobody')

const STATUS_LOOK = { counting: '', finished: 'tag-warn', approved: 'tag-good', discarded: 'tag-line' }

export const CountStatusTag = ({ status }: Pick<StockCount, 'status'>) => (
  <span className={`tag ${STATUS_LOOK[status]}`}>{t(`counts.status.${status}`)}</span>
)

/** How many lines the approval has adjusted. `leftOut` is the number of lines that it left out. */
export const adjustedCountText = (adjusted: number, leftOut = 0): string => {
  if (adjusted === 0) return t(leftOut > 0 ? 'counts.adjustedNoneLeftOut' : 'counts.adjustedNone')
  return adjusted === 1 ? t('counts.adjustedOne') : t('counts.adjusted', { count: formatCount(adjusted) })
}

/** Why a line has to be counted again, and from when on that can be done where it was counted. */
export const countAgainText = (
  { deviceId, after }: Pick<StockCount['countAgain'][number], 'deviceId' | 'after'>,
  pcs: PcList,
): string => {
  const pc = hasSeveralPcs(pcs) ? pcDisplayName(pcLookup(pcs)(deviceId)) : null
  if (after <= pcs.checkedAt) {
    return pc === null ? t('counts.countAgainNowOnePc') : t('counts.countAgainNow', { pc })
  }
  const time = t('counts.countAgainAt', dateAndTimeOf(after))
  return pc === null ? t('counts.countAgainOnePc', { time }) : t('counts.countAgain', { pc, time })
}
