import { PROTECTED_ACTIONS } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { ApprovalDrawer } from '../../../dialogs/approval/approval-drawer.tsx'
import { BalanceAdjustDrawer } from '../../../dialogs/balance/balance-adjust-drawer.tsx'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { LocalMoney, SignedMoney } from '../../../kit/formats/local-money.tsx'
import { formatLocalMoney } from '../../../kit/formats/money.ts'
import type { Session } from '../../session.ts'
import { readSupplier, type Supplier } from '../supplier-reads.ts'
import { type SupplierDone, supplierDone } from './supplier-done.ts'

/** The reasons to choose from. An opening balance can't be the reason to lower what is owed. */
const supplierAdjustmentReasons = (amount: number): readonly string[] =>
  PROTECTED_ACTIONS.supplierAdjustment.reasons.filter(reason => amount > 0 || reason !== 'openingBalance')

interface AdjustSupplierProps {
  supplier: Supplier
  session: Session
  onAdjusted: (done: SupplierDone) => void
  onRefused: () => void
  onCancel: () => void
}

/** Corrects what the pharmacy owes a supplier: first by how much, then the approval. */
export const AdjustSupplier = ({ supplier, session, onAdjusted, onRefused, onCancel }: AdjustSupplierProps) => {
  const { supplierId, name, balance } = supplier
  /** The id of the new adjustment. It stays the same, so that the adjustment is made once, however often it is approved. */
  const [adjustmentId] = useState(() => crypto.randomUUID())
  /** The correction, and what is owed before it. */
  const [change, setChange] = useState<{ amount: number; owed: number } | null>(null)
  if (!change) {
    return (
      <BalanceAdjustDrawer
        account={supplier}
        owedToPharmacy={false}
        intro={
          balance > 0
            ? t('supplierAdjust.intro', { name, balance: formatLocalMoney(balance) })
            : t('supplierAdjust.introNone', { name })
        }
        initialDirection={balance > 0 ? 'down' : 'up'}
        readBalance={async () => (await readSupplier(supplierId))?.balance ?? balance}
        onNext={(amount, owed) => setChange({ amount, owed })}
        onRefused={onRefused}
        onCancel={onCancel}
      />
    )
  }

  const { amount, owed } = change
  const adjust = async (approvalId: string): Promise<SupplierDone> => {
    const adjustment = { adjustmentId, supplierId, amount, approvalId }
    const adjusted = await writerClient.execute({ type: 'adjustSupplierBalance', ...adjustment })
    return supplierDone(supplierId, t('supplierAdjust.done', { name, balance: formatLocalMoney(adjusted.balance) }))
  }

  return (
    <ApprovalDrawer
      action={{ kind: 'supplierAdjustment', supplierId, amount }}
      title={t('supplierAdjust.title', { name })}
      summary={[
        { label: t('adjust.summaryAmount'), value: <SignedMoney>{amount}</SignedMoney>, lead: true },
        { label: t('supplierPay.summaryOwed'), value: <LocalMoney>{owed}</LocalMoney> },
        { label: t('supplierPay.summaryAfter'), value: <LocalMoney>{owed + amount}</LocalMoney> },
      ]}
      confirmLabel={t('adjust.confirm')}
      requester={session}
      reasons={supplierAdjustmentReasons(amount)}
      onApproved={adjust}
      onDone={onAdjusted}
      onCancel={onCancel}
    />
  )
}
