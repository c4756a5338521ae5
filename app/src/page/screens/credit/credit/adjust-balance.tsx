import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { ApprovalDrawer } from '../../../dialogs/approval/approval-drawer.tsx'
import { BalanceAdjustDrawer } from '../../../dialogs/balance/balance-adjust-drawer.tsx'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { LocalMoney, SignedMoney } from '../../../kit/formats/local-money.tsx'
import { formatLocalMoney } from '../../../kit/formats/money.ts'
import type { Session } from '../../session.ts'
import { type AccountDone, accountDone } from './account-done.ts'
import type { CreditAccount } from './credit-account-fields.ts'

interface AdjustBalanceProps {
  account: CreditAccount
  session: Session
  onAdjusted: (done: AccountDone) => void
  onCancel: () => void
}

/** What a customer owes is put right: first by how much, then who approves it. */
export const AdjustBalance = ({ account, session, onAdjusted, onCancel }: AdjustBalanceProps) => {
  const { creditAccountId, name, balance } = account
  const [amount, setAmount] = useState<number | null>(null)
  const inFavour = balance < 0
  const owed = formatLocalMoney(Math.abs(balance))
  if (amount === null) {
    return (
      <BalanceAdjustDrawer
        account={account}
        intro={t(inFavour ? 'adjust.introInFavour' : 'adjust.intro', { name, balance: owed })}
        onNext={setAmount}
        onCancel={onCancel}
      />
    )
  }

  const adjust = async (approvalId: string): Promise<AccountDone> => {
    const adjusted = await writerClient.execute({ type: 'adjustCreditBalance', creditAccountId, amount, approvalId })
    return accountDone(
      creditAccountId,
      t('creditScreen.adjusted', { name, balance: formatLocalMoney(adjusted.balance) }),
    )
  }

  return (
    <ApprovalDrawer
      action={{ kind: 'creditAdjustment', creditAccountId, amount }}
      title={t('adjust.title', { name })}
      summary={[
        { label: t('adjust.summaryAmount'), value: <SignedMoney>{amount}</SignedMoney>, lead: true },
        { label: t(inFavour ? 'creditScreen.inFavour' : 'creditScreen.balance'), value: owed },
        { label: t('adjust.summaryAfter'), value: <LocalMoney>{balance + amount}</LocalMoney> },
      ]}
      confirmLabel={t('adjust.confirm')}
      requester={session}
      onApproved={adjust}
      onDone={onAdjusted}
      onCancel={onCancel}
    />
  )
}
