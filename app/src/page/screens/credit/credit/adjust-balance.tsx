import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { ApprovalDrawer } from '../../../dialogs/approval/approval-drawer.tsx'
import { BalanceAdjustDrawer } from '../../../dialogs/balance/balance-adjust-drawer.tsx'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { LocalMoney, SignedMoney } from '../../../kit/formats/local-money.tsx'
import { formatLocalMoney } from '../../../kit/formats/money.ts'
import type { Session } from '../../session.ts'
import { type AccountDone, accountDone, readAccount } from './account-done.ts'
import type { CreditAccount } from './credit-account-fields.ts'

interface AdjustBalanceProps {
  account: CreditAccount
  session: Session
  onAdjusted: (done: AccountDone) => void
  onRefused: () => void
  onCancel: () => void
}

/** Corrects what a customer owes: first by how much, then the approval. */
export const AdjustBalance = ({ account, session, onAdjusted, onRefused, onCancel }: AdjustBalanceProps) => {
  const { creditAccountId, name, balance } = account
  /** The id of the new adjustment. It stays the same, so that the adjustment is made once, however often it is approved. */
  const [adjustmentId] = useState(() => crypto.randomUUID())
  const [change, setChange] = useState<{ amount: number; owed: number } | null>(null)
  if (change === null) {
    return (
      <BalanceAdjustDrawer
        account={account}
        intro={t(balance < 0 ? 'adjust.introInFavour' : 'adjust.intro', {
          name,
          balance: formatLocalMoney(Math.abs(balance)),
        })}
        readBalance={async () => (await readAccount(creditAccountId))?.balance ?? balance}
        onNext={(amount, owed) => setChange({ amount, owed })}
        onRefused={onRefused}
        onCancel={onCancel}
      />
    )
  }

  const { amount, owed } = change
  const adjust = async (approvalId: string): Promise<AccountDone> => {
    const adjustment = { adjustmentId, creditAccountId, amount, approvalId }
    const adjusted = await writerClient.execute({ type: 'adjustCreditBalance', ...adjustment })
    return accountDone(
      creditAccountId,
      t('creditScreen.adjusted', { name, balance: formatLocalMoney(Math.max(0, adjusted.balance)) }),
    )
  }

  return (
    <ApprovalDrawer
      action={{ kind: 'creditAdjustment', creditAccountId, amount }}
      title={t('adjust.title', { name })}
      summary={[
        { label: t('adjust.summaryAmount'), value: <SignedMoney>{amount}</SignedMoney>, lead: true },
        {
          label: t(owed < 0 ? 'creditScreen.inFavour' : 'creditScreen.balance'),
          value: <LocalMoney>{Math.abs(owed)}</LocalMoney>,
        },
        { label: t('adjust.summaryAfter'), value: <LocalMoney>{Math.max(0, owed + amount)}</LocalMoney> },
      ]}
      confirmLabel={t('adjust.confirm')}
      requester={session}
      onApproved={adjust}
      onDone={onAdjusted}
      onCancel={onCancel}
    />
  )
}
