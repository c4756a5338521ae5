/*
 * Renders one analytics view at a time, picked from a table of components by a key kept in the
 * screen memory. The view gets the session, today's date, the switch and the freshness note as
 * props, and passes them on to its list. Pressing the switch stores another key, and the next
 * render mounts the component that belongs to it.
 */
import { t } from '../../../../shared/texts/index.ts'
import { useToday } from '../../../kit/formats/clock.ts'
import { TIME_ZONE } from '../../../kit/formats/country.ts'
import { ViewSwitch } from '../../../kit/lists/view-switch.tsx'
import { usePcsList } from '../../../kit/reads/pcs-list.ts'
import { useScreenMemory } from '../../../kit/reads/screen-memory.ts'
import type { ScreenProps } from '../../screen-props.ts'
import { ANALYTICS_VIEW, ANALYTICS_VIEWS } from '../../views.ts'
import { FreshnessNote } from '../freshness-note.tsx'
import { AbcView } from './abc-view.tsx'
import { AskedWordsView } from './asked-words-view.tsx'
import { DeadStockView } from './dead-stock-view.tsx'
import { DemandView } from './demand-view.tsx'
import { ExpiryRiskView } from './expiry-risk-view.tsx'
import { MoversView } from './movers-view.tsx'
import { ReorderView } from './reorder-view.tsx'
import { StockOutsView } from './stock-outs-view.tsx'

/**
 * The keys must match the entries of ANALYTICS_VIEWS, since the remembered key indexes this table
 * directly.
 */
const VIEW_LISTS = {
  reorderSuggestions: ReorderView,
  demand: DemandView,
  stockOuts: StockOutsView,
  expiryRisk: ExpiryRiskView,
  abc: AbcView,
  movers: MoversView,
  deadStock: DeadStockView,
  asked: AskedWordsView,
}

/** How stock sold over 90 days, and what follows for ordering. */
export const AnalyticsScreen = ({ session }: ScreenProps) => {
  const [view, show] = useScreenMemory(ANALYTICS_VIEW)
  const day = useToday(TIME_ZONE)
  // The capital letter matters: JSX would take a lower-case tag for an HTML element. Another key
  // gives another component type, so React drops the old view together with its local state.
  const View = VIEW_LISTS[view]
  return (
    <View
      session={session}
      day={day}
      views={
        <ViewSwitch
          label={t('analytics.views')}
          views={ANALYTICS_VIEWS}
          shown={view}
          labelOf={one => (one === 'asked' ? t('asked.view') : t(`analytics.view.${one}`))}
          onShow={show}
        />
      }
      freshness={<Freshness />}
    />
  )
}

/**
 * A component of its own, so that a change in the list of PCs renders the note again and not the
 * whole screen.
 */
const Freshness = () => <FreshnessNote pcs={usePcsList()} />
