/*
 * Shows the duty periods of the pharmacists as a table over the full width, with search, filter,
 * days and order above it. One filter object serves the toolbar, the query and the table, so a
 * change in the toolbar leads to a new question for the paged list. Rows can't be picked here, so
 * each column has to say all there is to see of a period.
 */
import { DUTY_FILTERS, HISTORY_ORDERS } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import { type RowOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { FilterChips, FilterDays, FilterSort } from '../../../kit/lists/filters.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePagedList } from '../../../kit/lists/paged-list.ts'
import { Table } from '../../../kit/lists/table.tsx'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import { dispensingWhenText } from '../../../words/dispensing.ts'
import type { HeadedViewProps } from '../../screen-props.ts'

/** When each pharmacist was on duty, and how it ended. */
export const DutyPeriodsView = ({ head, views }: HeadedViewProps) => {
  // It has another name than the filter of the records, so each of the two views has its own. The
  // order shares its choices and words with the records.
  const filter = useListFilter('dispensing.duty', {
    narrows: { filter: DUTY_FILTERS },
    keeps: { order: HISTORY_ORDERS },
    days: 'any',
  })
  // The same pharmacist can have many periods, so a row is identified by `dutyId` and not by the
  // name or the registration number.
  const list = usePagedList(
    filter.asked,
    question => writerClient.query({ type: 'dutyPeriods', ...question }),
    duty => duty.dutyId,
  )

  return (
    <section className="side-ground one-side table-place">
      {head}
      <ListToolbar
        label={t('dispensing.viewDuty')}
        filter={filter}
        searchLabel={t('duty.search')}
        searchPlaceholder={t('duty.searchPlaceholder')}
        autoFocus
        before={views}
        order={<FilterSort filter={filter} of="order" words="dispensing.order" />}
      >
        <FilterChips filter={filter} of="filter" label="duty.filter" />
        <FilterDays filter={filter} />
      </ListToolbar>
      <Table
        label={t('dispensing.viewDuty')}
        list={list}
        filter={filter}
        empty={{ icon: 'pharmacist', text: t('duty.none') }}
        columns={[
          { title: t('duty.col.pharmacist'), cell: duty => duty.name, wraps: true },
          { title: t('duty.col.registration'), cell: duty => duty.registrationNumber },
          { title: t('duty.col.from'), cell: duty => dispensingWhenText(duty.startedAt) },
          {
            title: t('duty.col.to'),
            // A null end means that the period still runs, and a tag stands in place of the time.
            // The test is for null alone, so any other value is formatted as a time.
            cell: ({ endedAt }) =>
              endedAt === null ? <span className="tag">{t('duty.ongoing')}</span> : dispensingWhenText(endedAt),
          },
          { title: t('duty.col.ended'), cell: endedText, wraps: true },
        ]}
      />
    </section>
  )
}

/**
 * Gives an empty cell while there is no reason for an end. Otherwise the reason comes first, then
 * the name of the person who ended it; without a name the filter drops that part, so no separator
 * is left hanging. The text key is built from the reason, so each reason needs a text under
 * `duty.ended`.
 */
const endedText = ({ endReason, endedByName }: RowOf<'dutyPeriods'>): string =>
  endReason === null ? '' : [t(`duty.ended.${endReason}`), endedByName].filter(Boolean).join(t('list.separator'))
