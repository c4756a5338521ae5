import { EXPIRED_SORTS } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { type RowOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { useToday } from '../../../kit/formats/clock.ts'
import { TIME_ZONE } from '../../../kit/formats/country.ts'
import { formatCount, formatDay } from '../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../kit/formats/labels.ts'
import { FilterSort } from '../../../kit/lists/filters.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePagedList } from '../../../kit/lists/paged-list.ts'
import { Table } from '../../../kit/lists/table.tsx'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import { DeedNotice } from '../../../kit/reads/deed-notice.tsx'
import { useDeeds } from '../../../kit/reads/use-deeds.ts'
import type { ViewProps } from '../../screen-props.ts'
import { batchLabel, quantityText } from '../batch-words.ts'
import { WriteOff } from './write-off.tsx'

type Batch = RowOf<'expiredBatches'>

/** Expired stock that is still on the shelf. */
export const ExpiredStockView = ({ session, views, onChanged }: ViewProps) => {
  const mayWriteOff = session.permissions.includes('receiveStock')
  const filter = useListFilter('expired', { keeps: { sort: EXPIRED_SORTS } })
  const today = useToday(TIME_ZONE)
  const list = usePagedList(
    // With the day in the question, the list is read anew each day.
    { ...filter.asked, today },
    ({ today: _, ...question }) => writerClient.query({ type: 'expiredBatches', ...question }),
    batch => batch.batchId,
  )
  const deeds = useDeeds({ ...list, refresh: list.restart }, { onChanged })
  const [writingOff, writeOff] = useState<Batch | null>(null)

  return (
    <section className="side-ground one-side table-place" ref={deeds.placeRef}>
      <header className="place-head">
        <div>
          <h1>{t('expired.title')}</h1>
          <p className="intro">{t('expired.intro')}</p>
        </div>
      </header>
      <ListToolbar
        label={t('expired.title')}
        filter={filter}
        searchLabel={t('expired.search')}
        searchPlaceholder={t('expired.searchPlaceholder')}
        autoFocus
        before={views}
        order={<FilterSort filter={filter} of="sort" words="expired.sort" />}
      />
      <DeedNotice deeds={deeds} />
      <Table
        label={t('expired.title')}
        caption={list.total === 1 ? t('expired.countOne') : t('expired.count', { count: formatCount(list.total) })}
        list={list}
        filter={filter}
        empty={{ icon: 'check', text: t('expired.none') }}
        columns={[
          { title: t('expired.col.product'), cell: nameAndStrength, names: true, wraps: true },
          { title: t('expired.col.batch'), cell: batchLabel, number: true },
          { title: t('expired.col.expiry'), cell: ({ expiry }) => formatDay(expiry ?? '') },
          {
            title: t('expired.col.quantity'),
            cell: ({ quantity, baseUnit }) => quantityText(quantity, baseUnit),
            end: true,
          },
          mayWriteOff && {
            title: t('expired.col.action'),
            end: true,
            cell: batch => (
              <button
                type="button"
                className="button"
                aria-label={t('expired.writeOffFor', { batchNumber: batchLabel(batch), name: nameAndStrength(batch) })}
                onClick={() => {
                  deeds.forget()
                  writeOff(batch)
                }}
              >
                {t('expired.writeOff')}
              </button>
            ),
          },
        ]}
      />
      {writingOff && (
        <WriteOff
          item={{ ...writingOff, packLevels: [] }}
          batch={writingOff}
          session={session}
          onDone={text => {
            writeOff(null)
            deeds.done(text)
          }}
          onCancel={() => {
            writeOff(null)
            // The stock may have been sold or written off meanwhile.
            list.refresh()
          }}
        />
      )}
    </section>
  )
}
