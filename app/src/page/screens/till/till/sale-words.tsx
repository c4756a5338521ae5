import { t } from '../../../../shared/texts/index.ts'
import type { RowOf } from '../../../kit/clients/writer-client.ts'
import { TIME_ZONE } from '../../../kit/formats/country.ts'
import { formatTime } from '../../../kit/formats/days.ts'

export type TillSale = RowOf<'tillSales'>

export const saleMeta = ({ completedAt, staffName }: TillSale): string =>
  t('tillScreen.saleMeta', { time: formatTime(completedAt, TIME_ZONE), name: staffName ?? '' })

export const SaleTag = ({ sale }: { sale: TillSale }) => {
  if (sale.voided) return <span className="tag tag-bad">{t('tillScreen.voidedTag')}</span>
  return <span>{sale.credit > 0 && <span className="tag">{t('tillScreen.creditTag')}</span>}</span>
}
