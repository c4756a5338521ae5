import { t } from '../../../../shared/texts/index.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import { ViewSwitch } from '../../../kit/lists/view-switch.tsx'
import { useScreenMemory } from '../../../kit/reads/screen-memory.ts'
import type { ScreenProps } from '../../screen-props.ts'
import { EXPIRY_VIEW, EXPIRY_VIEWS } from '../../views.ts'
import { ExpiredStockView } from './expired-stock-view.tsx'
import { ExpiringSoonView } from './expiring/expiring-soon-view.tsx'
import { UnknownExpiryView } from './unknown-expiry-view.tsx'
import { WriteOffView } from './write-off-view.tsx'
import './expiry.css'

const VIEW_LISTS = {
  expiring: ExpiringSoonView,
  unknown: UnknownExpiryView,
  expired: ExpiredStockView,
  writeOff: WriteOffView,
}

/** Stock that expires: counted before its expiry, and written off after it. */
export const ExpiryScreen = (props: ScreenProps) => {
  const { session, counts } = props
  const [remembered, show] = useScreenMemory(EXPIRY_VIEW)
  // People who can only approve may read the lists, but not the stock to write off from.
  const offered = EXPIRY_VIEWS.filter(view => view !== 'writeOff' || session.permissions.includes('receiveStock'))
  const view = offered.includes(remembered) ? remembered : 'expiring'
  const View = VIEW_LISTS[view]
  return (
    <View
      {...props}
      views={
        <ViewSwitch
          label={t('expiry.views')}
          views={offered}
          shown={view}
          labelOf={one => (one === 'writeOff' ? t('stock.view.writeOff') : t(`expiry.view.${one}`))}
          waiting={{
            expiring: {
              count: counts.expiryChecks,
              label: t('expiry.view.expiring.counted', { count: formatCount(counts.expiryChecks) }),
            },
            expired: {
              count: counts.expired,
              label: t('expiry.view.expired.counted', { count: formatCount(counts.expired) }),
            },
          }}
          onShow={show}
        />
      }
    />
  )
}
