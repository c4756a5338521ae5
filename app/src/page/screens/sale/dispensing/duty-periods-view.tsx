import { DUTY_FILTERS, HISTORY_ORDERS } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import { type RowOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { ChipGroup, DateRangeChip, SortChip } from '../../../kit/lists/chips.tsx'
import { List } from '../../../kit/lists/list.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePagedList } from '../../../kit/lists/paged-list.ts'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import { dispensingWhenText } from '../../../words/dispensing.ts'
import type { DispensingViewProps } from './dispensing-screen.tsx'
import './duty-periods.css'

const COLUMNS = [
  'duty.col.pharmacist',
  'duty.col.registration',
  'duty.col.from',
  'duty.col.to',
  'duty.col.ended',
] as const

/** When each pharmacist was on duty, and how it ended. */
export const DutyPeriodsView = ({ head, views }: DispensingViewProps) => {
  const filter = useListFilter('dispensing.duty', { filter: DUTY_FILTERS, sort: HISTORY_ORDERS })
  const list = usePagedList(
    filter.asked,
    ({ sort: order, ...question }) => writerClient.query({ type: 'dutyPeriods', order, ...question }),
    duty => duty.dutyId,
  )

  return (
    <section className="side-ground one-side">
      {head}
      <ListToolbar
        label={t('dispensing.viewDuty')}
        filter={filter}
        searchLabel={t('duty.search')}
        searchPlaceholder={t('duty.searchPlaceholder')}
        autoFocus
        before={views}
      >
        <ChipGroup
          label={t('duty.filter')}
          values={DUTY_FILTERS}
          value={filter.values.filter}
          labelOf={value => t(`duty.filter.${value}`)}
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
        label={t('dispensing.viewDuty')}
        className="duty-periods"
        list={list}
        filter={filter}
        empty={{ icon: 'pharmacist', text: t('duty.none') }}
        columns={COLUMNS.map(column => t(column))}
      >
        {duty => (
          <>
            <b>{duty.name}</b>
            <span>{duty.registrationNumber}</span>
            <span>{dispensingWhenText(duty.startedAt)}</span>
            <span>
              {duty.endedAt === null ? (
                <span className="tag">{t('duty.ongoing')}</span>
              ) : (
                dispensingWhenText(duty.endedAt)
              )}
            </span>
            <span>{endedText(duty)}</span>
          </>
        )}
      </List>
    </section>
  )
}

const endedText = ({ endReason, endedByName }: RowOf<'dutyPeriods'>): string =>
  endReason === null ? '' : [t(`duty.ended.${endReason}`), endedByName].filter(Boolean).join(t('list.separator'))
