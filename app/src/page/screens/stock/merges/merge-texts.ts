import { countedUnit } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import type { RowOf } from '../../../kit/clients/writer-client.ts'
import { formatCount } from '../../../kit/formats/days.ts'

export type ProductMerge = RowOf<'productMerges'>

export const countedInText = ({ form, baseUnit }: ProductMerge['local']): string => {
  const unit = countedUnit(baseUnit, 2)
  return form ? t('merges.formUnit', { form, unit }) : t('merges.unitOnly', { unit })
}

export const stockText = ({ quantity, local: { baseUnit } }: ProductMerge): string =>
  t('merges.stock', { count: formatCount(quantity), unit: countedUnit(baseUnit, quantity) })

/** Names a pack that the product keeps after the merge, although the catalogue doesn't have it. */
export const keptLevelText = (
  { name, baseUnits, catalogueBaseUnits }: ProductMerge['keptLevels'][number],
  baseUnit: string,
): string => {
  const holding = (units: number) => ({ name, count: formatCount(units), unit: countedUnit(baseUnit, units) })
  const level = t('merges.level', holding(baseUnits))
  return catalogueBaseUnits === null
    ? t('merges.keptLevel', { level })
    : t('merges.keptLevelDiffers', { level, ...holding(catalogueBaseUnits) })
}
