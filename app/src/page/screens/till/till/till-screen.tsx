import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { TIME_ZONE } from '../../../kit/formats/country.ts'
import { formatCount, formatTime } from '../../../kit/formats/days.ts'
import { formatLocalMoney } from '../../../kit/formats/money.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { ViewSwitch } from '../../../kit/lists/view-switch.tsx'
import { ReadFailed } from '../../../kit/reads/read-place.tsx'
import { remembers, useScreenMemory } from '../../../kit/reads/screen-memory.ts'
import { useRead } from '../../../kit/reads/use-read.ts'
import type { HeadedViewProps, ScreenProps } from '../../screen-props.ts'
import { TillPayouts } from './till-payouts.tsx'
import { TillRepayments } from './till-repayments.tsx'
import { TillSales } from './till-sales.tsx'
import './till-screen.css'

const { query } = writerClient

const readTill = async (withRepayments: boolean) => {
  const [till, payouts, repayments] = await Promise.all([
    query({ type: 'tillSession' }),
    query({ type: 'cashPayouts', limit: 1 }),
    withRepayments ? query({ type: 'tillRepayments', limit: 1 }) : null,
  ])
  return till && { ...till, payouts: payouts.total, repayments: repayments?.total ?? 0 }
}

const VIEWS = ['sales', 'payouts', 'repayments'] as const
type View = (typeof VIEWS)[number]
const TILL_VIEW = remembers<View>('till.view', 'sales')

const VIEW_LISTS = { sales: TillSales, payouts: TillPayouts, repayments: TillRepayments }

/** The sales and payments of the till that is open on this PC. */
export const TillScreen = (props: ScreenProps) => {
  const { session, onGoTo, onChanged } = props
  const withRepayments = session.permissions.includes('sellOnCredit')
  const read = useRead(() => readTill(withRepayments))
  const till = read.value
  const [chosen, choose] = useScreenMemory(TILL_VIEW)

  if (read.state === 'reading') return null
  if (read.state === 'failed') {
    return (
      <div className="empty-place">
        <ReadFailed read={read} autoFocus />
      </div>
    )
  }
  if (!till) return <ClosedTill onToSale={() => onGoTo('sale')} />

  const offered = VIEWS.filter(view => view !== 'repayments' || withRepayments)
  const shown = offered.includes(chosen) ? chosen : 'sales'
  const counts = { sales: till.saleCount, payouts: till.payouts, repayments: till.repayments }
  const given: HeadedViewProps = {
    ...props,
    head: (
      <div>
        <h1>{t('tillScreen.title')}</h1>
        <p className="intro">
          {t('tillScreen.intro', {
            time: formatTime(till.openedAt, TIME_ZONE),
            name: till.openedByName,
            float: formatLocalMoney(till.openingFloat),
          })}
        </p>
      </div>
    ),
    views: (
      <ViewSwitch
        label={t('tillScreen.view')}
        views={offered}
        shown={shown}
        labelOf={view => t(`tillScreen.${view}`, { count: formatCount(counts[view]) })}
        onShow={choose}
      />
    ),
    onChanged: also => {
      void read.refresh()
      onChanged(also)
    },
  }
  const View = VIEW_LISTS[shown]
  return <View {...given} />
}

const ClosedTill = ({ onToSale }: { onToSale: () => void }) => (
  <div className="empty-place">
    <span className="badge-round">
      <Icon name="drawer" size={22} />
    </span>
    <h1>{t('tillScreen.closed')}</h1>
    <p>{t('tillScreen.closedIntro')}</p>
    <button type="button" className="button button-go" onClick={onToSale}>
      {t('tillScreen.toSale')}
    </button>
  </div>
)
