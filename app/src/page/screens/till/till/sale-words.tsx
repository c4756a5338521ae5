import { countedUnit } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import type { RowOf } from '../../../kit/clients/writer-client.ts'
import { TIME_ZONE } from '../../../kit/formats/country.ts'
import { formatCount, formatTime } from '../../../kit/formats/days.ts'

export type TillSale = RowOf<'tillSales'>

export const saleMeta = ({ completedAt, staffName }: TillSale): string =>
  t('tillScreen.saleMeta', { time: formatTime(completedAt, TIME_ZONE), name: staffName ?? '' })

/** "2 strips". */
export const lineQuantity = ({ quantity, packLevel }: TillSale['lines'][number]): string =>
  t('tillScreen.lineQuantity', { quantity: formatCount(quantity), packLevel: countedUnit(packLevel, quantity) })

export const SaleTag = ({ sale }: { sale: TillSale }) => {
  if (sale.voided) return <span className="tag tag-bad">{t('tillScreen.voidedTag')}</span>
  return <span>{sale.credit > 0 && <span className="tag">{t('tillScreen.creditTag')}</span>}</span>
}
