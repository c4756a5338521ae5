/*
 * Lists how fast each product sells and how long it will last. The filter and the day make the
 * question, the paged list reads its rows, and the columns shared with other views turn them into
 * words.
 */
import { DEMAND_HISTORY_FILTERS, DEMAND_SORTS } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { FilterChips, FilterSort } from '../../../kit/lists/filters.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePagedList } from '../../../kit/lists/paged-list.ts'
import { AnalyticsList, type AnalyticsViewProps } from './analytics-list.tsx'
import { coverColumn, demandColumn, onHandColumn, productColumn } from './analytics-words.tsx'

/** How fast everything sells, and how long it will last. */
export const DemandView = (view: AnalyticsViewProps) => {
  // The chips choose by sales history and the sort sets the order; both reach the query through
  // the filter's answers.
  const filter = useListFilter('analytics.demand', {
    narrows: { filter: DEMAND_HISTORY_FILTERS },
    keeps: { sort: DEMAND_SORTS },
  })
  // Holding the day makes this a new question after midnight, so yesterday's figures aren't kept.
  const question = { type: 'demand', day: view.day, ...filter.asked } as const
  // The stock item is the key, so a product must not come twice in the answer.
  const list = usePagedList(
    question,
    asked => writerClient.query(asked),
    row => row.stockItemId,
  )
  return (
    <AnalyticsList
      {...view}
      title={t('analytics.title.demand')}
      intro={t('analytics.intro.demand')}
      question={question}
      filter={filter}
      order={<FilterSort filter={filter} of="sort" words="analytics.sort.demand" />}
      list={list}
      caption={total => t('analytics.caption.demand', total)}
      empty={{ icon: 'clipboard', text: t('analytics.empty.demand') }}
      columns={[productColumn, onHandColumn, demandColumn, coverColumn]}
    >
      <FilterChips filter={filter} of="filter" label="analytics.history" />
    </AnalyticsList>
  )
}
