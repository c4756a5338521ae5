import { SUPPLIER_PAYMENT_METHODS, SUPPLIER_REFERENCE_MAX } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { ApprovalDrawer } from '../../../dialogs/approval/approval-drawer.tsx'
import { readRepayment, repaymentAmount } from '../../../dialogs/balance/owed-amounts.ts'
import { errorCodeOf, writerClient } from '../../../kit/clients/writer-client.ts'
import { LocalMoney } from '../../../kit/formats/local-money.tsx'
import { formatLocalFigures, formatLocalMoney } from '../../../kit/formats/money.ts'
import { openDrawerForCash } from '../../../kit/hardware/cash-drawer.tsx'
import { AmountEntry } from '../../../kit/inputs/amount-entry.tsx'
import { Field } from '../../../kit/inputs/field.tsx'
import { FormDrawer } from '../../../kit/inputs/form-drawer.tsx'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { refuseForm } from '../../../kit/inputs/sending.ts'
import { useForm } from '../../../kit/inputs/use-form.ts'
import { ViewSwitch } from '../../../kit/lists/view-switch.tsx'
import type { Session } from '../../session.ts'
import { readSupplier, type Supplier } from '../supplier-reads.ts'
import { type SupplierDone, supplierDone } from './supplier-done.ts'

const { query, execute } = writerClient

interface PaySupplierProps {
  supplier: Supplier
  session: Session
  onPaid: (done: SupplierDone) => void
  /** Called after a refusal, to read the supplier again: another PC may have paid them. */
  onRefused: () => void
  onCancel: () => void
}

/** Records a payment to a supplier. Cash from the till needs an approval. */
export const PaySupplier = (props: PaySupplierProps) => {
  const { supplier, session, onPaid, onCancel } = props
  /** The id of the new payment. It stays the same, so that it is paid once, however often it is sent or approved. */
  const [supplierPaymentId] = useState(() => crypto.randomUUID())
  /** The cash to take from the till, and what the supplier was owed when that was checked. */
  const [fromTill, takeFromTill] = useState<{ amount: number; balance: number } | null>(null)
  if (!fromTill) {
    return <PaymentForm {...props} supplierPaymentId={supplierPaymentId} onFromTill={takeFromTill} />
  }

  const { supplierId, name } = supplier
  const { amount, balance } = fromTill
  /** Another PC may have paid the supplier while the approver was called over. The approval then shows what is owed now. */
  const showOwed = async (error: unknown): Promise<never> => {
    const now = errorCodeOf(error) === 'supplierPaymentTooLarge' ? await readSupplier(supplierId) : null
    if (now) takeFromTill({ amount, balance: now.balance })
    throw error
  }
  const pay = async (approvalId: string): Promise<SupplierDone> => {
    const payment = { supplierPaymentId, supplierId, amount, method: 'till', approvalId } as const
    const { payoutId, balance: left } = await execute({ type: 'recordSupplierPayment', ...payment }).catch(showOwed)
    const values = { name, amount: formatLocalMoney(amount), balance: formatLocalMoney(left) }
    const drawer = payoutId === null ? null : openDrawerForCash({ kind: 'payout', payoutId })
    return supplierDone(supplierId, t('suppliers.paidTill', values), drawer)
  }

  return (
    <ApprovalDrawer
      action={{ kind: 'cashPayout', amount }}
      title={t('supplierPay.approveTitle', { name })}
      summary={[
        { label: t('supplierPay.summaryAmount'), value: <LocalMoney>{amount}</LocalMoney>, lead: true },
        { label: t('supplierPay.summaryOwed'), value: <LocalMoney>{balance}</LocalMoney> },
        ...(amount > balance
          ? []
          : [{ label: t('supplierPay.summaryAfter'), value: <LocalMoney>{balance - amount}</LocalMoney> }]),
      ]}
      confirmLabel={t('supplierPay.approveConfirm')}
      requester={session}
      reasons={['supplierPayment']}
      onApproved={pay}
      onDone={onPaid}
      onCancel={onCancel}
    />
  )
}

interface PaymentFormProps extends PaySupplierProps {
  supplierPaymentId: string
  onFromTill: (payment: { amount: number; balance: number }) => void
}

const PaymentForm = (props: PaymentFormProps) => {
  const { supplierPaymentId, supplier, session, onPaid, onRefused, onCancel, onFromTill } = props
  const { supplierId, name, balance } = supplier
  const maySell = session.permissions.includes('sell')
  const methods = SUPPLIER_PAYMENT_METHODS.filter(method => method !== 'till' || maySell)
  const form = useForm(
    { amount: '', method: (maySell ? 'till' : 'cash') as (typeof methods)[number], reference: '' },
    {
      boxOf: code => (code === 'invalidAmount' || code === 'supplierPaymentTooLarge' ? 'amount' : ''),
      scanned: box => t(box === 'reference' ? 'scan.notForThisBox' : 'supplierPay.amountNeeded'),
      onRefused,
    },
  )
  const { method, reference } = form.typed
  const hasReference = method === 'momo' || method === 'bank'
  const paid = repaymentAmount(form.typed.amount, balance)

  const readOwed = async () => (await readSupplier(supplierId))?.balance ?? balance

  const tooMuch = (owed: number) => t('supplierPay.tooMuch', { name, balance: formatLocalMoney(owed) })
  const readAmount = () =>
    readRepayment(form.typed.amount, { balance, readOwed, amountNeeded: t('supplierPay.amountNeeded'), tooMuch })

  /** Checks the till and the amount first, so that nobody is called over to approve a payment that would be refused. */
  const takeFromTill = async () => {
    const amount = await readAmount()
    const till = await query({ type: 'tillSession' })
    if (!till) return refuseForm(t('error.noOpenTillSession'))
    if (till.handoverDue) return refuseForm(t('error.tillHandoverDue'))
    const now = await readOwed()
    return amount > now ? refuseForm(tooMuch(now), 'amount') : { amount, balance: now }
  }

  const pay = async (): Promise<SupplierDone> => {
    const amount = await readAmount()
    const said = hasReference && reference.trim()
    const payment = { supplierPaymentId, supplierId, amount, method, ...(said && { reference: said }) }
    const { balance: left } = await execute({ type: 'recordSupplierPayment', ...payment })
    const values = { name, amount: formatLocalMoney(amount), balance: formatLocalMoney(left) }
    return supplierDone(supplierId, t('suppliers.paid', values))
  }

  return (
    <FormDrawer
      className="supplier-pay"
      form={form}
      title={t('supplierPay.title', { name })}
      intro={t('supplierPay.intro', { name, balance: formatLocalMoney(balance) })}
      confirmLabel={
        method === 'till'
          ? t('supplierPay.next')
          : t('supplierPay.confirm', { amount: paid.ok ? formatLocalMoney(paid.amount) : '' })
      }
      cancelLabel={t('supplierPay.cancel')}
      onConfirm={() => (method === 'till' ? form.send(takeFromTill, onFromTill) : form.send(pay, onPaid))}
      onCancel={onCancel}
    >
      <ViewSwitch
        label={t('supplierPay.method')}
        views={methods}
        shown={method}
        labelOf={one => t(`supplierPay.method.${one}`)}
        onShow={chosen => {
          form.change({ method: chosen })
          form.focus('amount')
        }}
      />
      <AmountEntry
        label={t('supplierPay.amount')}
        placeholder={t('supplierPay.amountPlaceholder', { amount: formatLocalFigures(balance) })}
        {...form.box('amount')}
        assumes
      >
        <p className="key-hint">
          {method === 'till' && <Icon name="lock" size={14} />}
          {t(method === 'till' ? 'supplierPay.tillHelp' : 'supplierPay.otherHelp')}
        </p>
        {hasReference && (
          <Field
            label={t('supplierPay.reference')}
            note={t('supplierForm.optional')}
            placeholder={t('supplierPay.referencePlaceholder')}
            maxLength={SUPPLIER_REFERENCE_MAX}
            {...form.box('reference')}
          />
        )}
      </AmountEntry>
    </FormDrawer>
  )
}
