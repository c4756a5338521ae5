import { EXPIRING_SORTS, EXPIRY_CHECK_FILTERS } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../../../shared/texts/index.ts'
import { writerClient } from '../../../../kit/clients/writer-client.ts'
import { useToday } from '../../../../kit/formats/clock.ts'
import { TIME_ZONE } from '../../../../kit/formats/country.ts'
import { formatCount, formatDay } from '../../../../kit/formats/days.ts'
import { nameAndStrength } from '../../../../kit/formats/labels.ts'
import { ChipSelect } from '../../../../kit/lists/chips.tsx'
import { FilterChips, FilterSort } from '../../../../kit/lists/filters.tsx'
import { useListFilter } from '../../../../kit/lists/list-filter.ts'
import { usePagedList } from '../../../../kit/lists/paged-list.ts'
import { Table } from '../../../../kit/lists/table.tsx'
import { ListToolbar } from '../../../../kit/lists/toolbar.tsx'
import { DeedNotice } from '../../../../kit/reads/deed-notice.tsx'
import { leave } from '../../../../kit/reads/screen-memory.ts'
import { useDeeds } from '../../../../kit/reads/use-deeds.ts'
import { useRead } from '../../../../kit/reads/use-read.ts'
import { mayOpenScreen } from '../../../navigation.ts'
import type { ViewProps } from '../../../screen-props.ts'
import { ANALYTICS_VIEW } from '../../../views.ts'
import { batchLabel, daysLeftText, type ExpiringBatch, expiryUrgency, quantityText } from '../../batch-words.ts'
import { BatchFilters, useBatchNarrows } from '../batch-filters.tsx'
import { WriteOff } from '../write-off.tsx'
import { CorrectBatch } from './correct-batch.tsx'
import { ExpiryCheck } from './expiry-check.tsx'
import { ExpiryCheckState } from './expiry-check-state.tsx'
import { ExpiryWindows } from './expiry-windows.tsx'

const { query } = writerClient

const WINDOWS = [30, 60, 90, 180, 365]

interface Doing {
  what: 'check' | 'writeOff' | 'correct'
  batch: ExpiringBatch
}

/** Batches that expire soon. Each is counted while it can still be sold. */
export const ExpiringSoonView = ({ session, views, onChanged, onGoTo }: ViewProps) => {
  const { permissions, owner } = session
  const receives = permissions.includes('receiveStock')
  const approves = permissions.includes('approveStockChanges')
  const settings = useRead(() => query({ type: 'pharmacySettings' }))
  const ahead = settings.latest?.expiringSoonDays
  const windows = [...new Set(ahead === undefined ? WINDOWS : [...WINDOWS, ahead])].toSorted(
    (one, other) => one - other,
  )
  const filter = useListFilter('expiring', {
    narrows: {
      check: EXPIRY_CHECK_FILTERS,
      within: { anyOf: windows.map(days => ({ value: String(days), label: t('expiring.withinDays', { days }) })) },
      ...useBatchNarrows(),
    },
    keeps: { sort: EXPIRING_SORTS },
  })
  const today = useToday(TIME_ZONE)
  const list = usePagedList(
    // With the day in the question, the list is read anew each day.
    { ...filter.asked, today },
    ({ today: _, within, ...question }) =>
      query({ type: 'expiringSoon', ...question, withinDays: within === undefined ? null : Number(within) }),
    batch => batch.batchId,
  )
  const readAgain = () => {
    void settings.refresh()
    list.restart()
  }
  const deeds = useDeeds({ ...list, refresh: readAgain }, { otherProblem: 'stock.failed', onChanged })
  const [doing, start] = useState<Doing | null>(null)
  const days = filter.values.within || ahead

  const open = (what: Doing['what'], batch: ExpiringBatch) => {
    deeds.forget()
    start({ what, batch })
  }
  const check = (batch: ExpiringBatch) => {
    if (!batch.check.checked) open('check', batch)
    else deeds.refuse(t('expiring.alreadyChecked', { batch: batchLabel(batch), name: nameAndStrength(batch) }))
  }
  const finish = (text: string) => {
    start(null)
    deeds.done(text)
  }
  const cancel = () => {
    start(null)
    // Another PC may have done the same meanwhile.
    list.refresh()
  }

  const actions = (batch: ExpiringBatch) => {
    const named = { batch: batchLabel(batch), name: nameAndStrength(batch) }
    return (
      <span className="expiry-actions">
        {receives && !batch.check.checked && (
          <button
            type="button"
            className="button"
            aria-label={t('expiring.checkFor', named)}
            onClick={() => open('check', batch)}
          >
            {t('expiring.checkAction')}
          </button>
        )}
        {receives && (
          <button
            type="button"
            className="button button-quiet"
            aria-label={t('expired.writeOffFor', { batchNumber: named.batch, name: named.name })}
            onClick={() => open('writeOff', batch)}
          >
            {t('expired.writeOff')}
          </button>
        )}
        {receives && approves && (
          <button
            type="button"
            className="button button-quiet"
            aria-label={t('expiring.correctFor', named)}
            onClick={() => open('correct', batch)}
          >
            {t('expiring.correct')}
          </button>
        )}
      </span>
    )
  }

  return (
    <section className="side-ground one-side table-place" ref={deeds.placeRef}>
      <header className="place-head">
        <div>
          <h1>{t('expiring.title')}</h1>
          <p className="intro">{t('expiring.intro')}</p>
        </div>
        {mayOpenScreen('analytics', session) && (
          <button
            type="button"
            className="button"
            onClick={() => onGoTo('analytics', leave(ANALYTICS_VIEW, 'expiryRisk'))}
          >
            {t('analytics.expiringLink')}
          </button>
        )}
      </header>
      {settings.latest && (
        <ExpiryWindows
          settings={settings.latest}
          mayChange={approves || owner}
          onChanged={() => {
            readAgain()
            onChanged()
          }}
        />
      )}
      <ListToolbar
        label={t('expiring.title')}
        filter={filter}
        searchLabel={t('expiring.search')}
        searchPlaceholder={t('expiring.searchPlaceholder')}
        autoFocus
        before={views}
        order={<FilterSort filter={filter} of="sort" words="expiring.sort" />}
      >
        <FilterChips filter={filter} of="check" label="expiring.checkFilter" words="expiring.check" />
        {ahead !== undefined && (
          <ChipSelect
            label={t('expiring.window')}
            icon="calendar"
            showValue
            value={filter.values.within}
            anyValue=""
            options={[
              { value: '', label: t('expiring.windowDefault', { days: ahead }) },
              ...windows
                .filter(window => window !== ahead)
                .map(window => ({ value: String(window), label: t('expiring.withinDays', { days: window }) })),
            ]}
            onChange={within => filter.choose({ within })}
          />
        )}
        <BatchFilters filter={filter} />
      </ListToolbar>
      <DeedNotice deeds={deeds} />
      <Table
        label={t('expiring.title')}
        caption={days ? t('expiring.caption', { count: formatCount(list.total), days }) : undefined}
        list={list}
        filter={filter}
        empty={{ icon: 'check', text: days ? t('expiring.none', { days }) : '' }}
        // Enter in the search opens the check of the first batch: people type its number with the pack in their hand.
        onOpen={
          receives
            ? id => {
                const batch = list.rows.find(({ batchId }) => batchId === id)
                if (batch) check(batch)
              }
            : undefined
        }
        rowLook={batch => (batch.check.due ? 'expiry-due' : undefined)}
        columns={[
          { title: t('expiring.col.product'), cell: nameAndStrength, names: true, wraps: true },
          { title: t('expiring.col.batch'), cell: batchLabel, number: true },
          {
            title: t('expiring.col.expires'),
            cell: ({ expiry, daysLeft }) => (
              <>
                {formatDay(expiry ?? '')}
                <span className={`also expiry-${expiryUrgency(daysLeft)}`}>{daysLeftText(daysLeft)}</span>
              </>
            ),
          },
          {
            title: t('expiring.col.onRecord'),
            cell: ({ quantity, baseUnit }) => quantityText(quantity, baseUnit),
            end: true,
          },
          { title: t('expiring.col.check'), cell: batch => <ExpiryCheckState check={batch.check} /> },
          receives && { title: t('expiring.col.actions'), cell: actions, end: true },
        ]}
      />
      {doing?.what === 'check' && <ExpiryCheck batch={doing.batch} onDone={finish} onCancel={cancel} />}
      {doing?.what === 'writeOff' && (
        <WriteOff item={doing.batch} batch={doing.batch} session={session} onDone={finish} onCancel={cancel} />
      )}
      {doing?.what === 'correct' && (
        <CorrectBatch batch={doing.batch} session={session} onDone={finish} onCancel={cancel} />
      )}
    </section>
  )
}
