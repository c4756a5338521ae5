import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { ApprovalDrawer } from '../../../dialogs/approval/approval-drawer.tsx'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { LocalMoney } from '../../../kit/formats/local-money.tsx'
import { formatLocalMoney, typedAmount } from '../../../kit/formats/money.ts'
import { openDrawerForCash } from '../../../kit/hardware/cash-drawer.tsx'
import type { TillDone } from '../../../kit/hardware/till-notice.tsx'
import { AmountEntry } from '../../../kit/inputs/amount-entry.tsx'
import { FormDrawer } from '../../../kit/inputs/form-drawer.tsx'
import { refuseForm } from '../../../kit/inputs/sending.ts'
import { useForm } from '../../../kit/inputs/use-form.ts'
import type { Session } from '../../session.ts'

interface PayOutProps {
  session: Session
  onDone: (done: TillDone) => void
  onCancel: () => void
}

/** Takes cash out of the drawer: first how much, then the approval. */
export const PayOut = ({ session, onDone, onCancel }: PayOutProps) => {
  /** The id of the new payout. It stays the same, so that the cash is paid out once, however often that is approved. */
  const [payoutId] = useState(() => crypto.randomUUID())
  const [amount, setAmount] = useState<number | null>(null)
  if (amount === null) return <PayoutAmountDialog onAmount={setAmount} onCancel={onCancel} />

  const payOut = async (approvalId: string): Promise<TillDone> => {
    await writerClient.execute({ type: 'recordCashPayout', payoutId, amount, approvalId })
    return {
      text: t('tillScreen.payoutDone', { amount: formatLocalMoney(amount) }),
      drawer: openDrawerForCash({ kind: 'payout', payoutId }),
    }
  }

  return (
    <ApprovalDrawer
      action={{ kind: 'cashPayout', amount }}
      title={t('payout.title')}
      summary={[{ label: t('payout.summaryAmount'), value: <LocalMoney>{amount}</LocalMoney>, lead: true }]}
      confirmLabel={t('payout.confirm', { amount: formatLocalMoney(amount) })}
      requester={session}
      onApproved={payOut}
      onDone={onDone}
      onCancel={onCancel}
    />
  )
}

const PayoutAmountDialog = ({ onAmount, onCancel }: { onAmount: (amount: number) => void; onCancel: () => void }) => {
  const form = useForm({ amount: '' }, { scanned: () => t('payout.amountNeeded') })
  const read = async () => typedAmount(form.typed.amount) ?? refuseForm(t('payout.amountNeeded'), 'amount')
  return (
    <FormDrawer
      form={form}
      title={t('payout.title')}
      intro={t('payout.intro')}
      confirmLabel={t('payout.next')}
      cancelLabel={t('payout.cancel')}
      onConfirm={() => form.send(read, onAmount)}
      onCancel={onCancel}
    >
      <AmountEntry label={t('payout.amount')} {...form.box('amount')} />
    </FormDrawer>
  )
}
