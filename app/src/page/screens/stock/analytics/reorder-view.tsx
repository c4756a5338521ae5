/*
 * Lists what to order now, with the cover target above it. The day and the sort make the question,
 * and the rows say when to reorder, how much is short and how many packs to order. Saving another
 * cover target restarts the list, since the suggestions depend on it. An empty list is explained
 * by a further read, which tells a well-stocked pharmacy from one without enough sales history.
 */
import { REORDER_SORTS } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import { type RowOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { FilterSort } from '../../../kit/lists/filters.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePagedList } from '../../../kit/lists/paged-list.ts'
import { quantityText } from '../batch-words.ts'
import { AnalyticsList, type AnalyticsViewProps } from './analytics-list.tsx'
import { coverColumn, onHandColumn, packsText, productColumn } from './analytics-words.tsx'
import { CoverTarget } from './cover-target.tsx'
import { useNothingExpected } from './nothing-expected.ts'

/** What should be ordered now. */
export const ReorderView = (view: AnalyticsViewProps) => {
  const { day, session } = view
  // There are no chips here, so apart from the search nothing narrows the list.
  const filter = useListFilter('analytics.reorder', { keeps: { sort: REORDER_SORTS } })
  const question = { type: 'reorderSuggestions', day, ...filter.asked } as const
  const list = usePagedList(
    question,
    asked => writerClient.query(asked),
    row => row.stockItemId,
  )
  // The text passed in is used only once some product has enough history. Until then the hook
  // gives its own text, so a new pharmacy isn't told that nothing needs ordering.
  const empty = useNothingExpected(list, day, t('analytics.empty.reorderSuggestions'))
  return (
    <AnalyticsList
      {...view}
      title={t('analytics.title.reorderSuggestions')}
      intro={t('analytics.intro.reorderSuggestions')}
      question={question}
      above={
        <CoverTarget
          mayChange={session.owner || session.permissions.includes('approveStockChanges')}
          onChanged={list.restart}
        />
      }
      filter={filter}
      order={<FilterSort filter={filter} of="sort" words="analytics.sort.reorder" />}
      list={list}
      caption={total => t('analytics.caption.reorderSuggestions', total)}
      empty={empty}
      columns={[
        productColumn,
        onHandColumn,
        coverColumn,
        { title: t('analytics.col.reorderWhen'), cell: reorderWhenText, wraps: true },
        {
          title: t('analytics.col.shortBy'),
          // The shortage is in base units, while the order beside it is in whole packs, so the two
          // need not come to the same amount.
          cell: ({ shortBy, baseUnit }) => quantityText(shortBy, baseUnit),
          end: true,
        },
        {
          title: t('analytics.col.order'),
          // The order is passed twice because it holds both the number of packs and the pack
          // itself, with its level and its units. An order of 4 packs of 10 therefore gives 4 and
          // 10, not 40.
          cell: ({ order, baseUnit }) => packsText(order.packs, order, baseUnit),
          end: true,
          comesTo: true,
        },
      ]}
    />
  )
}

/**
 * A target is one of two kinds with different fields: a number of days to cover, or a fixed level
 * in base units. Testing the kind first lets TypeScript allow the right field in each branch.
 */
const reorderWhenText = ({ target, baseUnit }: RowOf<'reorderSuggestions'>): string =>
  target.kind === 'coverTarget'
    ? t('analytics.reorderWhen.cover', { days: target.days })
    : t('analytics.reorderWhen.level', { quantity: quantityText(target.baseUnits, baseUnit) })
