import { UNKNOWN_EXPIRY_SORTS } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { type RowOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { formatCount } from '../../../kit/formats/days.ts'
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
import { AddExpiry } from './add-expiry.tsx'
import { BatchFilters, useBatchNarrows } from './batch-filters.tsx'

type Batch = RowOf<'unknownExpiry'>

/** Batches without an expiry on record. They are sold first, and aren't listed as expiring soon until somebody adds it. */
export const UnknownExpiryView = ({ session, views, onChanged }: ViewProps) => {
  const mayAdd = session.permissions.includes('receiveStock')
  const filter = useListFilter('unknownExpiry', { narrows: useBatchNarrows(), keeps: { sort: UNKNOWN_EXPIRY_SORTS } })
  const list = usePagedList(
    filter.asked,
    question => writerClient.query({ type: 'unknownExpiry', ...question }),
    batch => batch.batchId,
  )
  const deeds = useDeeds({ ...list, refresh: list.restart }, { onChanged })
  const [adding, add] = useState<Batch | null>(null)

  const open = (batch: Batch) => {
    deeds.forget()
    add(batch)
  }

  return (
    <section className="side-ground one-side table-place" ref={deeds.placeRef}>
      <header className="place-head">
        <div>
          <h1>{t('unknown.title')}</h1>
          <p className="intro">{t('unknown.intro')}</p>
        </div>
      </header>
      <ListToolbar
        label={t('unknown.title')}
        filter={filter}
        searchLabel={t('unknown.search')}
        searchPlaceholder={t('expiring.searchPlaceholder')}
        autoFocus
        before={views}
        order={<FilterSort filter={filter} of="sort" words="unknown.sort" />}
      >
        <BatchFilters filter={filter} />
      </ListToolbar>
      <DeedNotice deeds={deeds} />
      <Table
        label={t('unknown.title')}
        caption={t('unknown.caption', { count: formatCount(list.total) })}
        list={list}
        filter={filter}
        empty={{ icon: 'check', text: t('unknown.none') }}
        onOpen={
          mayAdd
            ? id => {
                const batch = list.rows.find(({ batchId }) => batchId === id)
                if (batch) open(batch)
              }
            : undefined
        }
        columns={[
          { title: t('expiring.col.product'), cell: nameAndStrength, names: true, wraps: true },
          { title: t('expiring.col.batch'), cell: batchLabel, number: true },
          {
            title: t('expiring.col.onRecord'),
            cell: ({ quantity, baseUnit }) => quantityText(quantity, baseUnit),
            end: true,
          },
          mayAdd && {
            title: t('expiring.col.actions'),
            end: true,
            cell: batch => (
              <button
                type="button"
                className="button"
                title={t('unknown.addFor', { batch: batchLabel(batch), name: nameAndStrength(batch) })}
                onClick={() => open(batch)}
              >
                {t('unknown.add')}
              </button>
            ),
          },
        ]}
      />
      {adding && (
        <AddExpiry
          batch={adding}
          onDone={text => {
            add(null)
            deeds.done(text)
          }}
          onCancel={() => {
            add(null)
            // Another PC may have done the same meanwhile.
            list.refresh()
          }}
        />
      )}
    </section>
  )
}
