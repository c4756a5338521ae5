/** Batches and their expiry in words. */
import { countedUnit } from '@corvessa/domain-core/rules'
import { t } from '../../../shared/texts/index.ts'
import type { RowOf } from '../../kit/clients/writer-client.ts'
import { formatCount } from '../../kit/formats/days.ts'

export type ExpiringBatch = RowOf<'expiringSoon'>

export const batchLabel = ({ batchNumber }: { batchNumber: string | null }): string =>
  batchNumber ?? t('batch.noNumber')

/** So many base units, as lists of batches say it. */
export const quantityText = (quantity: number, baseUnit: string): string =>
  t('expired.quantity', { quantity: formatCount(quantity), baseUnit: countedUnit(baseUnit, quantity) })

export const expiryUrgency = (daysLeft: number): 'today' | 'week' | 'month' | 'later' => {
  if (daysLeft <= 0) return 'today'
  if (daysLeft <= 7) return 'week'
  return daysLeft <= 30 ? 'month' : 'later'
}

export const daysLeftText = (daysLeft: number): string => {
  if (daysLeft <= 0) return t('expiring.today')
  return daysLeft === 1 ? t('expiring.dayLeft') : t('expiring.daysLeft', { days: daysLeft })
}
