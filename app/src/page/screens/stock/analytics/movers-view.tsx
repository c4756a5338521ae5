/*
 * Lists products by how they rank in sales, one kind of mover at a time. The chosen kind goes into
 * the question and also picks the caption and the text for an empty list. No sort is offered, so
 * the rows stand in the order of the answer.
 */
import { MOVER_KINDS } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import { FilterChips } from '../../../kit/lists/filters.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePagedList } from '../../../kit/lists/paged-list.ts'
import { quantityText } from '../batch-words.ts'
import { AnalyticsList, type AnalyticsViewProps } from './analytics-list.tsx'
import { demandColumn, productColumn } from './analytics-words.tsx'

/** The products that sell fastest, and slowest. */
export const MoversView = (view: AnalyticsViewProps) => {
  // The kind is kept as a setting of the list, like the sort in other views, and not as a filter
  // that narrows.
  const filter = useListFilter('analytics.movers', { keeps: { kind: MOVER_KINDS } })
  // Becomes part of text keys below, so a new kind needs a caption and an empty text of its own.
  const { kind } = filter.values
  const question = { type: 'movers', day: view.day, ...filter.asked } as const
  const list = usePagedList(
    question,
    asked => writerClient.query(asked),
    row => row.stockItemId,
  )
  return (
    <AnalyticsList
      {...view}
      title={t('analytics.title.movers')}
      intro={t('analytics.intro.movers')}
      question={question}
      filter={filter}
      list={list}
      caption={total => t(`analytics.caption.movers.${kind}`, total)}
      empty={{
        icon: kind === 'notEnoughHistory' ? 'check' : 'clipboard',
        text: t(`analytics.empty.movers.${kind}`),
      }}
      columns={[
        productColumn,
        {
          title: t('analytics.col.onHand'),
          cell: ({ onHand, baseUnit }) => quantityText(onHand, baseUnit),
          end: true,
        },
        demandColumn,
        {
          title: t('analytics.col.place'),
          // A row without a rank leaves the cell empty. Otherwise place 3 of 120 gives both
          // numbers, formatted separately.
          cell: ({ rank }) =>
            rank && t('analytics.place', { place: formatCount(rank.place), of: formatCount(rank.of) }),
          end: true,
        },
      ]}
    >
      <FilterChips filter={filter} of="kind" label="analytics.movers.kind" />
    </AnalyticsList>
  )
}
