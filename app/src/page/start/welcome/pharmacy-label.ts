import { t } from '../../../shared/texts/index.ts'

/** How an owner tells their pharmacies apart. */
export const pharmacyLabel = ({ name, town, area }: { name: string; town: string; area: string | null }): string =>
  area ? t('pharmacy.labelArea', { name, town, area }) : t('pharmacy.label', { name, town })
