/** Turns stock items that run low into lines of an order. */
import { countedUnit } from '@corvessa/domain-core/rules'
import { t } from '../../../../../shared/texts/index.ts'
import type { RowOf } from '../../../../kit/clients/writer-client.ts'
import { formatCount } from '../../../../kit/formats/days.ts'

export type Suggestion = RowOf<'reorderSuggestions'>

/** The packs to order a quantity in. Loose units, as single tablets, are ordered in the largest pack, rounded up. */
export const suggestedPacks = ({ order, packLevels }: Pick<Suggestion, 'order' | 'packLevels'>) => {
  const { packLevel, packs, baseUnits } = order
  const largest = packLevels.toSorted((a, b) => b.baseUnits - a.baseUnits)[0]
  if (!largest || packLevels.some(({ name }) => name === packLevel)) return { packLevel, packs }
  return { packLevel: largest.name, packs: Math.ceil((packs * baseUnits) / largest.baseUnits) }
}

/** The items in two groups: first those that the order's supplier delivered last, then the others. */
export const runningLowGroups = (suggestions: readonly Suggestion[]) => {
  const groups = [
    { kind: 'supplier', items: suggestions.filter(({ fromSupplier }) => fromSupplier) },
    { kind: 'others', items: suggestions.filter(({ fromSupplier }) => !fromSupplier) },
  ] as const
  return groups.filter(({ items }) => items.length > 0)
}

export const coverReasonText = ({ target, daysOfCover }: Pick<Suggestion, 'target' | 'daysOfCover'>): string => {
  if (target.kind === 'reorderLevel' || daysOfCover === null) return t('runningLow.belowLevel')
  return daysOfCover === 1 ? t('runningLow.coverOne') : t('runningLow.cover', { days: daysOfCover })
}

export const onHandText = ({ onHand, baseUnit }: Pick<Suggestion, 'onHand' | 'baseUnit'>): string =>
  t('runningLow.onHand', {
    quantity: t('expired.quantity', { quantity: formatCount(onHand), baseUnit: countedUnit(baseUnit, onHand) }),
  })
