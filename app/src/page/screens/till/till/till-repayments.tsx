import { TILL_MONEY_SORTS, TILL_REPAYMENT_FILTERS } from '@corvessa/domain-core/rules'
import { t } from '../../../../shared/texts/index.ts'
import { type RowOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { TIME_ZONE } from '../../../kit/formats/country.ts'
import { formatTime } from '../../../kit/formats/days.ts'
import { LocalMoney } from '../../../kit/formats/local-money.tsx'
import { FilterChips, FilterSort } from '../../../kit/lists/filters.tsx'
import { useGrowingList } from '../../../kit/lists/growing-list.ts'
import { List } from '../../../kit/lists/list.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import type { HeadedViewProps } from '../../screen-props.ts'

/** Repayments in this till. They are taken on the credit screen. */
export const TillRepayments = ({ head, views }: HeadedViewProps) => {
  const filter = useListFilter('till.repayments', {
    narrows: { filter: TILL_REPAYMENT_FILTERS },
    keeps: { sort: TILL_MONEY_SORTS },
  })
  const list = useGrowingList(
    filter.asked,
    question => writerClient.query({ type: 'tillRepayments', ...question }),
    repayment => repayment.repaymentId,
  )

  return (
    <section className="side-ground one-side">
      {head}
      <ListToolbar
        label={t('tillScreen.repaymentsList')}
        filter={filter}
        searchLabel={t('tillScreen.searchRepayments')}
        searchPlaceholder={t('tillScreen.searchRepaymentsPlaceholder')}
        autoFocus
        before={views}
        order={<FilterSort filter={filter} of="sort" words="tillScreen.sort" />}
      >
        <FilterChips filter={filter} of="filter" label="tillScreen.repaymentFilter" />
      </ListToolbar>
      <List
        label={t('tillScreen.repaymentsList')}
        className="till-money"
        list={list}
        filter={filter}
        empty={{ icon: 'credit', text: t('tillScreen.noRepayments') }}
      >
        {repayment => (
          <>
            <b>{repayment.creditAccountName}</b>
            <span className="help">{repaymentMeta(repayment)}</span>
            <LocalMoney>{repayment.amount}</LocalMoney>
          </>
        )}
      </List>
    </section>
  )
}

const repaymentMeta = ({ at, method, staffName }: RowOf<'tillRepayments'>): string =>
  t('tillScreen.repaymentMeta', {
    time: formatTime(at, TIME_ZONE),
    method: method === 'cash' ? t('tillScreen.repaymentCash') : t('tillScreen.repaymentMomo'),
    name: staffName ?? '',
  })
