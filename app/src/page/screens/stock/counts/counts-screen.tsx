import type { Permission } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { ViewSwitch } from '../../../kit/lists/view-switch.tsx'
import { useScreenMemory } from '../../../kit/reads/screen-memory.ts'
import type { ScreenProps, ViewProps } from '../../screen-props.ts'
import { COUNTS_VIEW, COUNTS_VIEWS } from '../../views.ts'
import type { ItemToCount } from './counting/use-counting.ts'
import { CountsView } from './counts-view.tsx'
import { MissingStockView } from './missing-stock-view.tsx'
import { OpeningCountView } from './opening/opening-count-view.tsx'

/** The permissions that the queries of each view need. */
const VIEW_NEEDS = {
  counts: 'receiveStock',
  opening: 'receiveStock',
  missing: 'approveStockChanges',
} as const satisfies Record<(typeof COUNTS_VIEWS)[number], Permission>

/** Corrects the stock on record, by counting what is on the shelves. */
export const CountsScreen = (props: ScreenProps) => {
  const { permissions } = props.session
  const [remembered, remember] = useScreenMemory(COUNTS_VIEW)
  /** The item whose boxes open as soon as a count is under way. */
  const [toCount, setToCount] = useState<ItemToCount | null>(null)
  const offered = COUNTS_VIEWS.filter(view => permissions.includes(VIEW_NEEDS[view]))
  const view = offered.includes(remembered) ? remembered : offered[0]

  const show = (next: typeof remembered, item: ItemToCount | null = null) => {
    setToCount(item)
    remember(next)
  }
  const given: ViewProps = {
    ...props,
    views: offered.length > 1 && (
      <ViewSwitch
        label={t('stock.views')}
        views={offered}
        shown={view ?? 'counts'}
        labelOf={one => t(`stock.view.${one}`)}
        onShow={one => show(one)}
      />
    ),
  }

  if (view === 'opening') return <OpeningCountView {...given} />
  if (view === 'missing') {
    return <MissingStockView {...given} onCount={offered.includes('counts') ? item => show('counts', item) : null} />
  }
  return <CountsView {...given} toCount={toCount} onCountClosed={() => setToCount(null)} />
}
