import { countedUnit } from '@corvessa/domain-core/rules'
import { t } from '../../../shared/texts/index.ts'
import { TIME_ZONE } from '../../kit/formats/country.ts'
import { formatCount, formatDayAt, formatTime } from '../../kit/formats/days.ts'

export const returnWhen = (at: number): string =>
  t('returns.when', { date: formatDayAt(at, TIME_ZONE), time: formatTime(at, TIME_ZONE) })

export const soldWhen = ({ completedAt, staffName }: { completedAt: number; staffName: string | null }): string =>
  t('returns.saleMeta', { when: returnWhen(completedAt), name: staffName ?? '' })

/** "2 boxes" */
export const packsText = (quantity: number, packLevel: string): string =>
  t('returns.lineQuantity', { quantity: formatCount(quantity), packLevel: countedUnit(packLevel, quantity) })
