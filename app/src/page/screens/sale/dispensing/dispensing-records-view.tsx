import { DISPENSING_FILTERS, HISTORY_ORDERS } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { ChipGroup, DateRangeChip, SortChip } from '../../../kit/lists/chips.tsx'
import { useGrowingList } from '../../../kit/lists/growing-list.ts'
import { List } from '../../../kit/lists/list.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import { type DispensingRecord, dispensingWhenText, medicinesText } from '../../../words/dispensing.ts'
import { DispensingRecordDetail } from './dispensing-record-detail.tsx'
import type { DispensingViewProps } from './dispensing-screen.tsx'
import './dispensing-records.css'

/** The register: each sale of prescription medicines, as it was recorded. */
export const DispensingRecordsView = ({ head, views }: DispensingViewProps) => {
  const filter = useListFilter('dispensing.records', { filter: DISPENSING_FILTERS, sort: HISTORY_ORDERS })
  const list = useGrowingList(
    filter.asked,
    ({ sort: order, ...question }) => writerClient.query({ type: 'dispensingRecords', order, ...question }),
    record => record.dispensingId,
  )
  const [pickedId, pick] = useState<string | null>(null)
  const picked = list.rows.find(record => record.dispensingId === pickedId) ?? list.rows[0]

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
        >
          <ChipGroup
            label={t('dispensing.filter')}
            values={DISPENSING_FILTERS}
            value={filter.values.filter}
            labelOf={value => t(`dispensing.filter.${value}`)}
            onChange={value => filter.choose({ filter: value })}
          />
          <DateRangeChip value={filter.date} onChange={filter.setDate} />
          <SortChip
            values={HISTORY_ORDERS}
            value={filter.values.sort}
            labelOf={value => t(`dispensing.order.${value}`)}
            onChange={sort => filter.choose({ sort })}
          />
        </ListToolbar>
        <List
          label={t('dispensing.records')}
          className="dispensing-records"
          list={list}
          filter={filter}
          empty={{ icon: 'prescription', text: t('dispensing.none') }}
          picked={picked?.dispensingId ?? null}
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
        {picked ? <DispensingRecordDetail record={picked} /> : <p className="empty-place">{t('dispensing.pick')}</p>}
      </aside>
    </div>
  )
}

const RecordTags = ({ record: { controlled, noPrescription, pharmacist, voided } }: { record: DispensingRecord }) => (
  <>
    {controlled && <span className="tag tag-warn">{t('tag.controlled')}</span>}
    {noPrescription && <span className="tag">{t('dispensing.noPrescriptionTag')}</span>}
    {!pharmacist && <span className="tag">{t('dispensing.noPharmacistTag')}</span>}
    {voided && <span className="tag tag-bad">{t('dispensing.voidedTag')}</span>}
  </>
)
