/*
 * Lists batches that will expire before they are sold or, after a switch, those that have expired
 * already. That choice runs through the whole view: it sets the title, the intro, the text for an
 * empty list and which chips are offered. For a forecast that comes back empty, a second read
 * finds out whether there was enough sales history to say so.
 */
import { EXPIRY_RISK_FILTERS, EXPIRY_RISK_SORTS, EXPIRY_RISK_STOCK } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { formatCount, formatDay } from '../../../kit/formats/days.ts'
import { FilterChips, FilterSort } from '../../../kit/lists/filters.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePagedList } from '../../../kit/lists/paged-list.ts'
import { batchLabel, daysLeftText, quantityText } from '../batch-words.ts'
import { AnalyticsList, type AnalyticsViewProps } from './analytics-list.tsx'
import { productColumn, valueColumn } from './analytics-words.tsx'
import { useNothingExpected } from './nothing-expected.ts'

/** Stock that will expire before it is sold, or has expired. */
export const ExpiryRiskView = (view: AnalyticsViewProps) => {
  const { day, session } = view
  // The choice between expiring and expired stock is kept apart from the filter that narrows,
  // since it changes what the list is about.
  const filter = useListFilter('analytics.expiryRisk', {
    narrows: { filter: EXPIRY_RISK_FILTERS },
    keeps: { stock: EXPIRY_RISK_STOCK, sort: EXPIRY_RISK_SORTS },
  })
  const expired = filter.values.stock === 'expired'
  const question = { type: 'expiryRisk', day, ...filter.asked } as const
  // Keyed by batch and not by product, as one product can have several batches in the list.
  const list = usePagedList(
    question,
    asked => writerClient.query(asked),
    row => row.batchId,
  )
  const none = t(expired ? 'analytics.empty.expiryRisk.expired' : 'analytics.empty.expiryRisk')
  // Called on every render, even when its result goes unused below, because a hook can't be called
  // conditionally.
  const nothingAtRisk = useNothingExpected(list, day, none)
  // Compared with the empty text the filter gives when nothing is typed. For expired stock it also
  // replaces the filter's own answer to whether the list is narrowed.
  const hasWords = filter.asked.text !== ''
  // Expired stock and the list of all batches don't rest on a forecast. When they are empty there
  // is simply no such batch, so the plain text will do and the sales history doesn't matter.
  const everyBatch = expired || filter.values.filter === 'all'
  return (
    <AnalyticsList
      {...view}
      title={t(expired ? 'analytics.title.expiryRisk.expired' : 'analytics.title.expiryRisk')}
      intro={t(expired ? 'analytics.intro.expiryRisk.expired' : 'analytics.intro.expiryRisk')}
      question={question}
      // Expired stock is all at risk, so only the search can narrow that list.
      filter={expired ? { ...filter, filtered: hasWords } : filter}
      // Only a search hides rows. "Every Batch" shows more of them.
      hidesRows={hasWords}
      order={<FilterSort filter={filter} of="sort" words="analytics.sort.expiryRisk" />}
      list={list}
      caption={total => t('analytics.caption.expiryRisk', total)}
      empty={everyBatch ? { icon: 'check', text: none } : nothingAtRisk}
      columns={[
        productColumn,
        { title: t('analytics.col.batch'), cell: batchLabel, number: true },
        {
          title: t('analytics.col.expires'),
          // The sign is turned round for expired batches: -3 reads as 3 days ago. A batch with 0
          // days left still counts as not expired here and goes to daysLeftText.
          cell: ({ expiry, daysLeft }) => (
            <>
              {formatDay(expiry)}
              <span className="also">
                {daysLeft < 0 ? t('analytics.expiredAgo', { days: formatCount(-daysLeft) }) : daysLeftText(daysLeft)}
              </span>
            </>
          ),
        },
        {
          title: t('analytics.col.inBatch'),
          cell: ({ quantity, baseUnit }) => quantityText(quantity, baseUnit),
          end: true,
        },
        {
          title: t('analytics.col.atRisk'),
          // The part of the batch expected to be left over, in the same base unit as the quantity
          // beside it.
          cell: ({ atRisk, baseUnit }) => quantityText(atRisk, baseUnit),
          end: true,
          comesTo: true,
        },
        session.permissions.includes('viewCostsAndMargins') && valueColumn,
      ]}
    >
      <FilterChips filter={filter} of="stock" label="analytics.expiryRisk.stock" />
      {!expired && <FilterChips filter={filter} of="filter" label="analytics.expiryRisk.filter" />}
    </AnalyticsList>
  )
}
