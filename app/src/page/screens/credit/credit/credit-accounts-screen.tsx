import { CREDIT_ACCOUNT_FILTERS, CREDIT_ACCOUNT_SORTS, CREDIT_LIMIT_PERMISSION } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { LocalMoney } from '../../../kit/formats/local-money.tsx'
import { formatLocalMoney } from '../../../kit/formats/money.ts'
import { type TillDone, TillNotice } from '../../../kit/hardware/till-notice.tsx'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { FilterChips, FilterSort } from '../../../kit/lists/filters.tsx'
import { useGrowingList } from '../../../kit/lists/growing-list.ts'
import { List } from '../../../kit/lists/list.tsx'
import { useListFilter } from '../../../kit/lists/list-filter.ts'
import { usePicked } from '../../../kit/lists/picked.ts'
import { ListToolbar } from '../../../kit/lists/toolbar.tsx'
import { useDeeds } from '../../../kit/reads/use-deeds.ts'
import type { ScreenProps } from '../../screen-props.ts'
import { type AccountDone, readAccount } from './account-done.ts'
import { AdjustBalance } from './adjust-balance.tsx'
import { AccountTag, CreditAccountDetail } from './credit-account-detail.tsx'
import { CreditAccountForm } from './credit-account-form.tsx'
import { useCreditHistory } from './credit-account-history.tsx'
import { RepaymentDrawer } from './repayment-drawer.tsx'
import './credit.css'

/** Customers who buy on credit, what they owe, and their repayments. */
export const CreditAccountsScreen = ({ session, onChanged }: ScreenProps) => {
  const filter = useListFilter('credit.accounts', {
    narrows: { filter: CREDIT_ACCOUNT_FILTERS },
    keeps: { sort: CREDIT_ACCOUNT_SORTS },
  })
  const list = useGrowingList(
    filter.asked,
    question => writerClient.query({ type: 'creditAccounts', ...question }),
    account => account.creditAccountId,
  )
  const { shown: account, picked, pick, show } = usePicked(list, { readOne: readAccount, searchPicks: true })
  const history = useCreditHistory(account?.creditAccountId ?? null)
  const readAgain = () => {
    list.refresh()
    history.list.refresh()
  }
  const both = { ...list, settled: list.settled && history.list.settled, refresh: readAgain }
  const deeds = useDeeds<TillDone>(both, { onChanged })
  const [doing, start] = useState<'add' | 'edit' | 'repay' | 'adjust' | null>(null)

  const open = (next: typeof doing) => {
    deeds.forget()
    // Keeps this account shown, even if another is first in the list by then.
    if (account && next !== 'add') show(account)
    start(next)
    // The customer may have paid on another PC, and the form says what they owe now.
    readAgain()
  }

  /** Closes the form, and reads the list again: after a refusal, another PC may have done the same. */
  const cancel = () => {
    start(null)
    readAgain()
  }

  const finish = ({ account: changed, ...done }: AccountDone) => {
    if (changed) show(changed)
    start(null)
    deeds.done(done)
  }

  return (
    <div className="sides wide-panel" ref={deeds.placeRef}>
      <section className="side-ground">
        <header className="place-head">
          <div>
            <h1>{t('creditScreen.title')}</h1>
            <p className="intro">{t('creditScreen.intro')}</p>
          </div>
          <button type="button" className="button" onClick={() => open('add')}>
            <Icon name="plus" />
            {t('creditScreen.add')}
          </button>
        </header>
        <ListToolbar
          label={t('creditScreen.title')}
          filter={filter}
          searchLabel={t('creditScreen.search')}
          searchPlaceholder={t('creditScreen.searchPlaceholder')}
          autoFocus
          order={<FilterSort filter={filter} of="sort" words="creditScreen.sort" />}
        >
          <FilterChips filter={filter} of="filter" label="creditScreen.filter" />
        </ListToolbar>
        <List
          label={t('creditScreen.title')}
          className="credit-accounts"
          list={list}
          filter={filter}
          empty={{ icon: 'credit', text: t('creditScreen.empty') }}
          picked={picked}
          onPick={pick}
        >
          {row => (
            <>
              <b>{row.name}</b>
              <span className="help">
                {row.creditLimit === null
                  ? t('credit.noLimit')
                  : t('credit.limit', { amount: formatLocalMoney(row.creditLimit) })}
              </span>
              <AccountTag account={row} />
              <LocalMoney>{row.balance}</LocalMoney>
            </>
          )}
        </List>
        <TillNotice done={deeds.doneAt()} />
      </section>
      <aside className="side-paper" inert={list.loading}>
        {account ? (
          <CreditAccountDetail
            key={account.creditAccountId}
            account={account}
            history={history}
            onRepay={() => open('repay')}
            onEdit={() => open('edit')}
            onAdjust={() => open('adjust')}
          />
        ) : (
          <p className="empty-place">{t('creditScreen.pick')}</p>
        )}
      </aside>
      {(doing === 'add' || doing === 'edit') && (
        <CreditAccountForm
          account={doing === 'edit' ? account : null}
          canSetLimits={session.permissions.includes(CREDIT_LIMIT_PERMISSION)}
          onSaved={finish}
          onCancel={cancel}
        />
      )}
      {doing === 'repay' && account && (
        <RepaymentDrawer account={account} onTaken={finish} onRefused={readAgain} onCancel={cancel} />
      )}
      {doing === 'adjust' && account && (
        <AdjustBalance
          account={account}
          session={session}
          onAdjusted={finish}
          onRefused={readAgain}
          onCancel={cancel}
        />
      )}
    </div>
  )
}
