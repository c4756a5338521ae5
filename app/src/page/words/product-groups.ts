import { t } from '../../shared/texts/index.ts'
import { formatCount } from '../kit/formats/days.ts'

export const groupCountText = (products: number): string =>
  products === 1 ? t('groups.countOne') : t('groups.count', { count: formatCount(products) })
