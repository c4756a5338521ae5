/** Figures about stock in words. */
import { countedUnit } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import type { RowOf } from '../../../kit/clients/writer-client.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../kit/formats/labels.ts'
import { LocalMoney } from '../../../kit/formats/local-money.tsx'
import type { Column } from '../../../kit/lists/table.tsx'
import { quantityText } from '../batch-words.ts'

type DemandRow = RowOf<'demand'>

/**
 * Only exactly 1 takes the singular text, so 0 goes to the plural one with the number 0.
 */
export const dayCountText = (days: number): string => (days === 1 ? t('analytics.day') : t('analytics.days', { days }))

/** How long the stock in date will last. */
const coverText = (demand: DemandRow['demand']): string => {
  // The state has to be checked first: the days of cover are read only for a product with enough
  // history. After that, null means that no number of days can be given, and it gets a text of its
  // own instead of a count.
  if (demand.state !== 'enough') return t('analytics.cover.noHistory')
  if (demand.daysOfCover === null) return t('analytics.cover.noSales')
  return demand.daysOfCover === 1
    ? t('analytics.cover.day')
    : t('analytics.cover.days', { days: formatCount(demand.daysOfCover) })
}

/**
 * Two counts go into one text, and each picks the form of its own unit. For 3 packs of 10, the
 * pack level is counted with 3 and the base unit with 10. The units are those in a single pack,
 * not the total of 30.
 */
export const packsText = (packs: number, pack: { packLevel: string; baseUnits: number }, baseUnit: string): string =>
  t('analytics.packs', {
    packs: formatCount(packs),
    pack: countedUnit(pack.packLevel, packs),
    units: formatCount(pack.baseUnits),
    baseUnit: countedUnit(baseUnit, pack.baseUnits),
  })

/**
 * Stands in for a figure that can't be given yet, and says on how many in-stock days it would
 * rest. The demand column and the lost sales of the stock-outs view share it.
 */
export const NotEnoughHistory = ({ inStockDays }: { inStockDays: number }) => (
  <span className="tag">{t('analytics.demand.notEnough', { days: inStockDays })}</span>
)

/**
 * Typed by the two fields it reads, so that rows of different queries can use the same column.
 */
export const productColumn: Column<Pick<DemandRow, 'name' | 'strength'>> = {
  title: t('analytics.col.product'),
  cell: nameAndStrength,
  names: true,
  wraps: true,
}

/** How much there is, and how much of that has not expired, if that is less. */
export const onHandColumn: Column<Pick<DemandRow, 'onHand' | 'unexpired' | 'baseUnit'>> = {
  title: t('analytics.col.onHand'),
  // With 50 on hand and 30 unexpired, a second line gives the 30. When both are 50 the line is
  // left out.
  cell: ({ onHand, unexpired, baseUnit }) => (
    <>
      {quantityText(onHand, baseUnit)}
      {unexpired !== onHand && (
        <span className="also">{t('analytics.unexpired', { quantity: formatCount(unexpired) })}</span>
      )}
    </>
  ),
  end: true,
}

export const demandColumn: Column<Pick<DemandRow, 'demand' | 'baseUnit'>> = {
  title: t('analytics.col.demand'),
  // The units sold are paired with the days in stock, not with calendar days, so a product that
  // was out for a while shows fewer days.
  cell: ({ demand, baseUnit }) =>
    demand.state === 'enough' ? (
      t('analytics.demand.pair', {
        units: formatCount(demand.units),
        baseUnit: countedUnit(baseUnit, demand.units),
        days: demand.inStockDays,
      })
    ) : (
      <NotEnoughHistory inStockDays={demand.inStockDays} />
    ),
}

export const coverColumn: Column<Pick<DemandRow, 'demand'>> = {
  title: t('analytics.col.cover'),
  cell: ({ demand }) => coverText(demand),
  end: true,
}

/** Only for people who may see what stock cost. */
export const valueColumn: Column<{ value?: number | null }> = {
  title: t('analytics.col.value'),
  // The test is for a number and not for truth, so a value of 0 is shown as money. Both null and a
  // missing value give the text for an unknown cost.
  cell: ({ value }) => (typeof value === 'number' ? <LocalMoney>{value}</LocalMoney> : t('analytics.costUnknown')),
  end: true,
}
