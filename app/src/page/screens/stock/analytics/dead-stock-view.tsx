/*
 * Lists stock that doesn't sell, read page by page for the given day. The filter's answers and the
 * day form one question, which goes to the paged list and to AnalyticsList alike. The permission
 * to see costs decides both the value column and the sort by value.
 */
import { DEAD_STOCK_SORTS } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { FilterSort } from '../../../kit/lists/filters.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePagedList } from '../../../kit/lists/paged-list.ts'
import { quantityText } from '../batch-words.ts'
import { AnalyticsList, type AnalyticsViewProps } from './analytics-list.tsx'
import { productColumn, valueColumn } from './analytics-words.tsx'

/** Stock that doesn't sell. */
export const DeadStockView = (view: AnalyticsViewProps) => {
  // Used twice below, and the two must agree: without the column, a sort by value would still give
  // away which stock is worth more.
  const costs = view.session.permissions.includes('viewCostsAndMargins')
  const filter = useListFilter('analytics.deadStock', {
    keeps: { sort: DEAD_STOCK_SORTS.filter(sort => costs || sort !== 'value') },
  })
  // The const assertion keeps the type as the literal 'deadStock' instead of a plain string, so
  // the query call can tell which rows come back.
  const question = { type: 'deadStock', day: view.day, ...filter.asked } as const
  const list = usePagedList(
    question,
    asked => writerClient.query(asked),
    row => row.stockItemId,
  )
  return (
    <AnalyticsList
      {...view}
      title={t('analytics.title.deadStock')}
      intro={t('analytics.intro.deadStock')}
      question={question}
      filter={filter}
      order={<FilterSort filter={filter} of="sort" words="analytics.sort.deadStock" />}
      list={list}
      caption={total => t('analytics.caption.deadStock', total)}
      empty={{ icon: 'check', text: t('analytics.empty.deadStock') }}
      columns={[
        productColumn,
        {
          title: t('analytics.col.onHand'),
          cell: ({ onHand, baseUnit }) => quantityText(onHand, baseUnit),
          end: true,
        },
        costs && valueColumn,
        {
          title: t('analytics.col.note'),
          // Gives false for older products, which React draws as an empty cell.
          cell: ({ newerThan90Days }) =>
            newerThan90Days && <span className="tag">{t('analytics.deadStock.newer')}</span>,
        },
      ]}
    />
  )
}
