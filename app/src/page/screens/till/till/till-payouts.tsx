import { PROTECTED_ACTIONS, TILL_MONEY_SORTS } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { type RowOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { TIME_ZONE } from '../../../kit/formats/country.ts'
import { formatTime } from '../../../kit/formats/days.ts'
import { LocalMoney } from '../../../kit/formats/local-money.tsx'
import { type TillDone, TillNotice } from '../../../kit/hardware/till-notice.tsx'
import { FilterSelect, FilterSort } from '../../../kit/lists/filters.tsx'
import { useGrowingList } from '../../../kit/lists/growing-list.ts'
import { List } from '../../../kit/lists/list.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import { useDeeds } from '../../../kit/reads/use-deeds.ts'
import { reasonText, reasonWithNote } from '../../../words/approvals.ts'
import type { HeadedViewProps } from '../../screen-props.ts'
import { PayOut } from './pay-out.tsx'

const REASONS = PROTECTED_ACTIONS.cashPayout.reasons.map(reason => ({
  value: reason,
  label: reasonText('cashPayout', reason),
}))

export const TillPayouts = ({ session, head, views, onChanged }: HeadedViewProps) => {
  const filter = useListFilter('till.payouts', {
    narrows: { reason: { anyOf: REASONS } },
    keeps: { sort: TILL_MONEY_SORTS },
  })
  const list = useGrowingList(
    filter.asked,
    question => writerClient.query({ type: 'cashPayouts', ...question }),
    payout => payout.payoutId,
  )
  const deeds = useDeeds<TillDone>(list, { onChanged })
  const [paying, setPaying] = useState(false)

  return (
    <section className="side-ground one-side" ref={deeds.placeRef}>
      <header className="place-head">
        {head}
        <button type="button" className="button button-go" onClick={() => setPaying(true)}>
          {t('tillScreen.addPayout')}
        </button>
      </header>
      <ListToolbar
        label={t('tillScreen.payoutsList')}
        filter={filter}
        searchLabel={t('tillScreen.searchPayouts')}
        searchPlaceholder={t('tillScreen.searchPayoutsPlaceholder')}
        autoFocus
        before={views}
        order={<FilterSort filter={filter} of="sort" words="tillScreen.sort" />}
      >
        <FilterSelect filter={filter} of="reason" label="tillScreen.reason" any="tillScreen.anyReason" />
      </ListToolbar>
      <List
        label={t('tillScreen.payoutsList')}
        className="till-money"
        list={list}
        filter={filter}
        empty={{ icon: 'cash', text: t('tillScreen.noPayouts') }}
      >
        {payout => (
          <>
            <b>{reasonWithNote('cashPayout', payout.approval.reason, payout.approval.note)}</b>
            <span className="help">{payoutMeta(payout)}</span>
            <LocalMoney>{payout.amount}</LocalMoney>
          </>
        )}
      </List>
      <TillNotice done={deeds.doneAt()} />
      {paying && (
        <PayOut
          session={session}
          onDone={done => {
            setPaying(false)
            deeds.done(done)
          }}
          onCancel={() => setPaying(false)}
        />
      )}
    </section>
  )
}

const payoutMeta = ({ at, approval }: RowOf<'cashPayouts'>): string =>
  t('tillScreen.payoutMeta', {
    time: formatTime(at, TIME_ZONE),
    asked: approval.requestedByName ?? '',
    approved: approval.approvedByName ?? '',
  })
