/*
 * Lists products that ran out, with the days out, the days in stock and an estimate of the sales
 * lost. The first two are plain day counts; the estimate has a component of its own, as it may be
 * missing altogether or come without a value in money. The filter, the question and the paged list
 * work as in the other analytics views.
 */
import { STOCK_OUT_SORTS } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import { type RowOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { formatLocalMoney } from '../../../kit/formats/money.ts'
import { FilterSort } from '../../../kit/lists/filters.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePagedList } from '../../../kit/lists/paged-list.ts'
import { AnalyticsList, type AnalyticsViewProps } from './analytics-list.tsx'
import { dayCountText, NotEnoughHistory, packsText, productColumn } from './analytics-words.tsx'

/** What ran out, and the sales that were probably lost by it. */
export const StockOutsView = (view: AnalyticsViewProps) => {
  // Only the sort is kept; there are no chips to narrow the list.
  const filter = useListFilter('analytics.stockOuts', { keeps: { sort: STOCK_OUT_SORTS } })
  // The filter's answers are spread last, after the type and the day, so they must not use those
  // two names.
  const question = { type: 'stockOuts', day: view.day, ...filter.asked } as const
  const list = usePagedList(
    question,
    asked => writerClient.query(asked),
    row => row.stockItemId,
  )
  return (
    <AnalyticsList
      {...view}
      title={t('analytics.title.stockOuts')}
      intro={t('analytics.intro.stockOuts')}
      question={question}
      filter={filter}
      order={<FilterSort filter={filter} of="sort" words="analytics.sort.stockOuts" />}
      list={list}
      caption={total => t('analytics.caption.stockOuts', total)}
      empty={{ icon: 'check', text: t('analytics.empty.stockOuts') }}
      columns={[
        productColumn,
        { title: t('analytics.col.daysOut'), cell: ({ daysOut }) => dayCountText(daysOut), end: true },
        { title: t('analytics.col.inStock'), cell: ({ inStockDays }) => dayCountText(inStockDays), end: true },
        { title: t('analytics.col.salesLost'), cell: row => <SalesLost {...row} />, end: true },
      ]}
    />
  )
}

/**
 * Takes the whole row spread into props, so its names are those of the query's row.
 */
const SalesLost = ({ salesLost, inStockDays, baseUnit }: RowOf<'stockOuts'>) => {
  // No estimate means too few days in stock to judge by, which is said in place of a number. It
  // doesn't mean that nothing was lost.
  if (!salesLost) return <NotEnoughHistory inStockDays={inStockDays} />
  // The value is left out of the row in some cases, and then the packs stand alone. The test is
  // for undefined, so a value of 0 is still shown.
  const { packs, pack, value } = salesLost
  return (
    <>
      {packsText(packs, pack, baseUnit)}
      {value !== undefined && (
        <span className="also">{t('analytics.salesLostAt', { value: formatLocalMoney(value) })}</span>
      )}
    </>
  )
}
