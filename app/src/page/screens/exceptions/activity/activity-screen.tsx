import { ACTIVITY_TYPES, HISTORY_ORDERS } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { useToday } from '../../../kit/formats/clock.ts'
import { TIME_ZONE } from '../../../kit/formats/country.ts'
import { FilterDays, FilterSelect, FilterSort } from '../../../kit/lists/filters.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePagedList } from '../../../kit/lists/paged-list.ts'
import { Table } from '../../../kit/lists/table.tsx'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import { ACTIVITY_LIST } from '../../views.ts'
import { useOversight, whenText } from '../oversight.ts'
import { type ActivityLine, activityEntryText } from './activity-words.ts'

const PAGE_SIZE = 50

/** Everything that was recorded, a line each. */
export const ActivityScreen = () => {
  const { deviceLabel, showPcs, people, pcs } = useOversight()
  const filter = useListFilter(ACTIVITY_LIST, {
    narrows: { staffMemberId: { anyOf: people }, deviceId: { anyOf: pcs }, activityType: { anyOf: ACTIVITY_TYPES } },
    keeps: { order: HISTORY_ORDERS },
    days: 'any',
  })
  const today = useToday(TIME_ZONE)
  const list = usePagedList(
    // With the day in the question, the list is read anew each day.
    { ...filter.asked, today },
    ({ today: _, ...question }) => writerClient.query({ type: 'activity', ...question }),
    line => line.entryId,
    PAGE_SIZE,
  )

  return (
    <section className="side-ground one-side table-place">
      <header>
        <h1>{t('nav.screen.activity')}</h1>
        <p className="intro">{t(showPcs ? 'oversight.activityIntro' : 'oversight.activityIntroAlone')}</p>
      </header>
      <ListToolbar
        label={t('nav.screen.activity')}
        filter={filter}
        searchLabel={t('activity.search')}
        searchPlaceholder={t('activity.searchPlaceholder')}
        autoFocus
        order={<FilterSort filter={filter} of="order" words="list.order" />}
      >
        <FilterSelect filter={filter} of="staffMemberId" label="activity.staff" any="activity.anyone" />
        {(showPcs || filter.values.deviceId !== '') && (
          <FilterSelect filter={filter} of="deviceId" label="activity.device" any="activity.anyDevice" />
        )}
        <FilterSelect filter={filter} of="activityType" label="activity.type" any="activity.anyType" />
        <FilterDays filter={filter} />
      </ListToolbar>
      <Table
        label={t('nav.screen.activity')}
        list={list}
        filter={filter}
        empty={{ icon: 'history', text: t('activity.none') }}
        columns={[
          { title: t('activity.when'), cell: ({ at }) => whenText(at) },
          { title: t('activity.what'), cell: whatHappened, names: true, wraps: true },
          { title: t('activity.who'), cell: whoDidIt, wraps: true },
          showPcs && { title: t('activity.device'), cell: ({ deviceId }) => deviceLabel(deviceId), wraps: true },
        ]}
      />
    </section>
  )
}

const whatHappened = (line: ActivityLine) => {
  const { entryType, exceptionEntryId, fromOwnerApp } = line
  return (
    <>
      {activityEntryText(line)}{' '}
      {entryType === 'momoReferenceAdded' && exceptionEntryId !== null && (
        <span className="tag">{t('exceptions.momo.afterClose')}</span>
      )}
      {fromOwnerApp && <span className="tag">{t('activity.fromOwnerApp')}</span>}
    </>
  )
}

const whoDidIt = ({ staffName, approvedByName }: ActivityLine) => (
  <>
    {staffName ?? t('activity.nobody')}
    {approvedByName !== null && <span className="also">{t('activity.approvedBy', { name: approvedByName })}</span>}
  </>
)
