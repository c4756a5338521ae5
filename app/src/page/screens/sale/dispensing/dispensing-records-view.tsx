/*
 * Shows the dispensing records as a list that can be searched and filtered, with the picked record
 * in full beside it. The filter comes first: what it asks becomes the query, the rows of that
 * query feed the list, and the pick is made from those rows. Toolbar, chips, days and list all
 * share the one filter object, so what they show and what is read stay in step.
 */
import { DISPENSING_FILTERS, HISTORY_ORDERS } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { FilterChips, FilterDays, FilterSort } from '../../../kit/lists/filters.tsx'
import { useGrowingList } from '../../../kit/lists/growing-list.ts'
import { List } from '../../../kit/lists/list.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePicked } from '../../../kit/lists/picked.ts'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import { type DispensingRecord, dispensingWhenText, medicinesText } from '../../../words/dispensing.ts'
import type { HeadedViewProps } from '../../screen-props.ts'
import { DispensingRecordDetail } from './dispensing-record-detail.tsx'
import './dispensing-records.css'

/** The dispensing register: all sales of prescription medicines. */
export const DispensingRecordsView = ({ head, views }: HeadedViewProps) => {
  // The keys `filter` and `order` are the names that the chips and the sort point to with `of`, so
  // they must be renamed together. They are also spread into the query below.
  const filter = useListFilter('dispensing.records', {
    narrows: { filter: DISPENSING_FILTERS },
    keeps: { order: HISTORY_ORDERS },
    days: 'any',
  })
  // The question is spread after `type`, so it must not have a field of that name, which would
  // replace the type of the query. Rows are told apart by `dispensingId`, not by the receipt
  // number that people see.
  const list = useGrowingList(
    filter.asked,
    question => writerClient.query({ type: 'dispensingRecords', ...question }),
    record => record.dispensingId,
  )
  // `shown` is a whole record and goes straight to the detail, which therefore needs no query of
  // its own. `picked` only tells the list which row to mark. While there is no record to show, the
  // side panel asks the person to pick one.
  const { shown, picked, pick } = usePicked(list)

  return (
    <div className="sides">
      <section className="side-ground">
        {head}
        <ListToolbar
          label={t('dispensing.records')}
          filter={filter}
          searchLabel={t('dispensing.search')}
          searchPlaceholder={t('dispensing.searchPlaceholder')}
          autoFocus
          before={views}
          order={<FilterSort filter={filter} of="order" words="dispensing.order" />}
        >
          <FilterChips filter={filter} of="filter" label="dispensing.filter" />
          <FilterDays filter={filter} />
        </ListToolbar>
        <List
          label={t('dispensing.records')}
          className="dispensing-records"
          list={list}
          filter={filter}
          empty={{ icon: 'prescription', text: t('dispensing.none') }}
          picked={picked}
          onPick={pick}
        >
          {record => (
            <>
              <b>{record.patientName ?? t('dispensing.noPatient')}</b>
              <span className="tags">
                <RecordTags record={record} />
              </span>
              <span className="help cut">
                {[record.receiptNumber, dispensingWhenText(record.at), medicinesText(record)].join(t('list.separator'))}
              </span>
            </>
          )}
        </List>
      </section>
      <aside className="side-paper">
        {shown ? <DispensingRecordDetail record={shown} /> : <p className="empty-place">{t('dispensing.pick')}</p>}
      </aside>
    </div>
  )
}

/**
 * The tags don't exclude each other, so a record can have none or all four, in this fixed order.
 * For example, a voided record of a controlled medicine, with a prescription and a pharmacist,
 * shows the controlled tag and then the voided tag. The pharmacist tag has no flag of its own: it
 * follows from the pharmacist being absent.
 */
const RecordTags = ({ record: { controlled, noPrescription, pharmacist, voided } }: { record: DispensingRecord }) => (
  <>
    {controlled && <span className="tag tag-warn">{t('tag.controlled')}</span>}
    {noPrescription && <span className="tag">{t('dispensing.noPrescriptionTag')}</span>}
    {!pharmacist && <span className="tag">{t('dispensing.noPharmacistTag')}</span>}
    {voided && <span className="tag tag-bad">{t('dispensing.voidedTag')}</span>}
  </>
)
