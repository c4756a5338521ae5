import { HISTORY_ORDERS, STOCK_COUNT_FILTERS } from '@corvessa/domain-core/rules'
import { useEffect, useEffectEvent } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import { refuseForm, useSending } from '../../../kit/inputs/sending.ts'
import { FilterChips, FilterSort } from '../../../kit/lists/filters.tsx'
import { useGrowingList } from '../../../kit/lists/growing-list.ts'
import { List } from '../../../kit/lists/list.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePicked } from '../../../kit/lists/picked.ts'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import { DeedNotice } from '../../../kit/reads/deed-notice.tsx'
import { useDeeds } from '../../../kit/reads/use-deeds.ts'
import type { ViewProps } from '../../screen-props.ts'
import {
  type ClosedCount,
  CountStatusTag,
  countLinesText,
  dateAndTimeOf,
  type StockCount,
  someone,
} from './count-words.tsx'
import type { ItemToCount } from './counting/use-counting.ts'
import { StockCountDetail } from './detail/stock-count-detail.tsx'
import './counts.css'

const { query, execute } = writerClient

interface StockCountsListProps extends ViewProps {
  closed: ClosedCount | null
  /** Called with the count that is under way on this PC, and the item to count first, if there is one. */
  onCounting: (count: StockCount | null, item: ItemToCount | null) => void
}

/** Every count of the pharmacy, on whichever PC it was made. */
export const StockCountsList = ({ session, views, closed, onCounting, onChanged }: StockCountsListProps) => {
  const filter = useListFilter('stock.counts', {
    narrows: { filter: STOCK_COUNT_FILTERS },
    keeps: { order: HISTORY_ORDERS },
  })
  const list = useGrowingList(
    filter.asked,
    question => query({ type: 'stockCounts', ...question }),
    count => count.countId,
  )
  const { shown, picked, pick } = usePicked(list, { readOne: countId => query({ type: 'stockCount', countId }) })
  const deeds = useDeeds(list, { otherProblem: 'stock.failed', onChanged })
  const starting = useSending({ otherProblem: 'stock.failed' })

  const sayClosed = useEffectEvent(() => {
    if (!closed) return
    pick(closed.countId)
    deeds.done(closed.text)
  })
  useEffect(() => sayClosed(), [])

  const goOn = (item: ItemToCount | null, started: boolean) => {
    deeds.forget()
    starting.send(
      async () => {
        const counting = await query({ type: 'stockCountInProgress' })
        if (counting || started) return counting
        await execute({ type: 'startStockCount' })
        // The count may have begun although the answer was lost: then it goes on.
        return query({ type: 'stockCountInProgress' }).catch(() => refuseForm(t('read.failed')))
      },
      count => onCounting(count, item),
    )
  }
  const start = (
    <button type="button" className="button" disabled={starting.busy} onClick={() => goOn(null, false)}>
      <Icon name="plus" />
      {t('counts.start')}
    </button>
  )

  const nothingYet = list.settled && !list.failed && list.rows.length === 0 && !filter.filtered
  return (
    <div className={nothingYet ? 'one-side side-ground' : 'sides wide-panel'} ref={deeds.placeRef}>
      <section className={nothingYet ? 'counts-first' : 'side-ground'}>
        <header className="place-head">
          <div>
            <h1>{t('counts.title')}</h1>
            <p className="intro">{t('counts.intro')}</p>
          </div>
          {!nothingYet && start}
        </header>
        {nothingYet ? (
          <>
            {views}
            <div className="empty-place">
              <span className="badge-round">
                <Icon name="clipboard" size={24} />
              </span>
              <h2>{t('counts.firstTitle')}</h2>
              <p>{t('counts.firstText')}</p>
              {start}
            </div>
          </>
        ) : (
          <>
            <ListToolbar
              label={t('counts.title')}
              filter={filter}
              searchLabel={t('counts.search')}
              searchPlaceholder={t('counts.searchPlaceholder')}
              autoFocus
              before={views}
              order={<FilterSort filter={filter} of="order" words="counts.order" />}
            >
              <FilterChips filter={filter} of="filter" label="counts.filter" />
            </ListToolbar>
            <List
              label={t('counts.title')}
              className="counts-list"
              list={list}
              filter={filter}
              empty={{ icon: 'clipboard', text: t('counts.firstTitle') }}
              picked={picked}
              onPick={countId => {
                deeds.forget()
                pick(countId)
              }}
            >
              {count => (
                <>
                  <b>{t('counts.rowTitle', dateAndTimeOf(count.startedAt))}</b>
                  <CountStatusTag status={count.status} />
                  <span className="help cut">
                    {t('counts.rowMeta', { name: someone(count.startedByName), lines: countLinesText(count.lines) })}
                  </span>
                </>
              )}
            </List>
          </>
        )}
        <DeedNotice deeds={deeds} />
        {starting.problem && <ErrorLine>{starting.problem}</ErrorLine>}
      </section>
      {!nothingYet && (
        <aside className="side-paper" inert={list.loading}>
          {shown ? (
            <StockCountDetail
              key={`${shown.countId} ${shown.status}`}
              count={shown}
              session={session}
              deeds={deeds}
              onOutdated={list.refresh}
              onContinue={() => goOn(null, true)}
              onCountAgain={line => goOn(line, false)}
            />
          ) : (
            <p className="empty-place">{list.rows.length > 0 && t('counts.pick')}</p>
          )}
        </aside>
      )}
    </div>
  )
}
