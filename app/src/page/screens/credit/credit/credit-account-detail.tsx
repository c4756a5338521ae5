import type { ReactNode } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { LocalMoney } from '../../../kit/formats/local-money.tsx'
import type { CreditAccount } from './credit-account-fields.ts'
import { CreditAccountHistory, type CreditHistory } from './credit-account-history.tsx'

interface CreditAccountDetailProps {
  account: CreditAccount
  history: CreditHistory
  onRepay: () => void
  onEdit: () => void
  onAdjust: () => void
}

/** What a customer owes, the history of that, and buttons for a repayment or a correction. */
export const CreditAccountDetail = ({ account, history, onRepay, onEdit, onAdjust }: CreditAccountDetailProps) => {
  const { name, balance, creditLimit, overLimit, blocked, phone, tin } = account
  return (
    <>
      <header className="side-head credit-head">
        <h1 className="whole-line">{name}</h1>
        <div className={overLimit ? 'credit-owes over-limit' : 'credit-owes'}>
          <p className="buttons">
            {t(balance < 0 ? 'creditScreen.inFavour' : 'creditScreen.balance')} <AccountTag account={account} />
          </p>
          <LocalMoney>{Math.abs(balance)}</LocalMoney>
        </div>
        <button type="button" className="button button-go" disabled={balance <= 0} onClick={onRepay}>
          {t('creditScreen.repay')}
        </button>
      </header>
      <div className="side-body">
        {blocked && <p className="credit-blocked">{t('creditScreen.blockedNote')}</p>}
        <dl className="facts credit-facts">
          <Fact label={t('creditScreen.limit')}>
            {creditLimit === null ? t('credit.noLimit') : <LocalMoney>{creditLimit}</LocalMoney>}
          </Fact>
          {creditLimit !== null && (
            <Fact label={t('creditScreen.available')}>
              <LocalMoney>{Math.max(0, creditLimit - balance)}</LocalMoney>
            </Fact>
          )}
          <Fact label={t('creditScreen.phone')}>{phone ?? t('creditScreen.none')}</Fact>
          <Fact label={t('creditScreen.tin')}>{tin ?? t('creditScreen.none')}</Fact>
        </dl>
        <div className="buttons credit-actions">
          <button type="button" className="button" onClick={onEdit}>
            {t('creditScreen.edit')}
          </button>
          <button type="button" className="button" onClick={onAdjust}>
            {t('creditScreen.adjust')}
          </button>
        </div>
        <CreditAccountHistory history={history} />
      </div>
    </>
  )
}

const Fact = ({ label, children }: { label: string; children: ReactNode }) => (
  <div>
    <dt>{label}</dt>
    <dd>{children}</dd>
  </div>
)

/** The tag of an account. "Blocked" counts more than "over the limit". */
export const AccountTag = ({ account: { blocked, overLimit } }: { account: CreditAccount }) => {
  if (blocked) return <span className="tag tag-bad">{t('creditScreen.blockedTag')}</span>
  return overLimit ? <span className="tag tag-warn">{t('creditScreen.overTag')}</span> : <span />
}
