import { MOMO_REFERENCE_MAX } from '@corvessa/domain-core/rules'
import { useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { readRepayment, repaymentAmount } from '../../../dialogs/balance/owed-amounts.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { formatLocalMoney } from '../../../kit/formats/money.ts'
import { openDrawerForCash } from '../../../kit/hardware/cash-drawer.tsx'
import { AmountEntry } from '../../../kit/inputs/amount-entry.tsx'
import { Field } from '../../../kit/inputs/field.tsx'
import { FormDrawer } from '../../../kit/inputs/form-drawer.tsx'
import { isScannedProduct } from '../../../kit/inputs/momo-reference.ts'
import { refuseForm } from '../../../kit/inputs/sending.ts'
import { useForm } from '../../../kit/inputs/use-form.ts'
import { ViewSwitch } from '../../../kit/lists/view-switch.tsx'
import { type AccountDone, accountDone, readAccount } from './account-done.ts'
import type { CreditAccount } from './credit-account-fields.ts'

const METHODS = ['cash', 'momo'] as const

interface RepaymentDrawerProps {
  account: CreditAccount
  onTaken: (done: AccountDone) => void
  /** Called after a refusal, to read the account again: the customer may have paid on another PC. */
  onRefused: () => void
  onCancel: () => void
}

/** Records that a customer pays back some of what they owe, or all of it. */
export const RepaymentDrawer = ({ account, onTaken, onRefused, onCancel }: RepaymentDrawerProps) => {
  const { creditAccountId, name, balance } = account
  /** The id of the new repayment. It stays the same, so that the repayment is taken once, however often the form is sent. */
  const [repaymentId] = useState(() => crypto.randomUUID())
  const form = useForm(
    { amount: '', method: METHODS[0] as (typeof METHODS)[number], reference: '' },
    {
      boxOf: code => (code === 'invalidAmount' || code === 'repaymentTooLarge' ? 'amount' : ''),
      scanned: box => t(box === 'reference' ? 'momo.scannedIntoReference' : 'repayment.amountNeeded'),
      onRefused,
    },
  )
  const { method, reference } = form.typed
  const paid = repaymentAmount(form.typed.amount, balance)
  const owed = formatLocalMoney(balance)

  const take = async (): Promise<AccountDone> => {
    const amount = await readRepayment(form.typed.amount, {
      balance,
      readOwed: async () => (await readAccount(creditAccountId))?.balance ?? balance,
      amountNeeded: t('repayment.amountNeeded'),
      tooMuch: owes => t('repayment.tooMuch', { name, balance: formatLocalMoney(owes) }),
    })
    const said = method === 'momo' && reference.trim()
    if (said && (await isScannedProduct(said))) refuseForm(t('momo.scannedIntoReference'), 'reference')
    const { balance: left } = await writerClient.execute({
      type: 'recordRepayment',
      repaymentId,
      creditAccountId,
      amount,
      method,
      ...(said && { reference: said }),
    })
    const values = { name, amount: formatLocalMoney(amount), balance: formatLocalMoney(left) }
    return method === 'cash'
      ? accountDone(
          creditAccountId,
          t('creditScreen.repaidCash', values),
          openDrawerForCash({ kind: 'repayment', repaymentId }),
        )
      : accountDone(creditAccountId, t('creditScreen.repaid', values))
  }

  return (
    <FormDrawer
      form={form}
      title={t('repayment.title', { name })}
      intro={t('repayment.intro', { name, balance: owed })}
      confirmLabel={t('repayment.confirm', { amount: paid.ok ? formatLocalMoney(paid.amount) : '' })}
      cancelLabel={t('repayment.cancel')}
      onConfirm={() => form.send(take, onTaken)}
      onCancel={onCancel}
    >
      <ViewSwitch
        label={t('repayment.method')}
        views={METHODS}
        shown={method}
        labelOf={one => t(`${one}.title`)}
        onShow={chosen => {
          form.change({ method: chosen })
          form.focus('amount')
        }}
      />
      <AmountEntry
        label={t('repayment.amount')}
        placeholder={t('repayment.amountPlaceholder', { amount: owed })}
        {...form.box('amount')}
        assumes
      >
        {method === 'momo' && (
          <Field
            label={t('repayment.reference')}
            note={t('momo.referenceOptional')}
            placeholder={t('repayment.referencePlaceholder')}
            maxLength={MOMO_REFERENCE_MAX}
            {...form.box('reference')}
          />
        )}
      </AmountEntry>
    </FormDrawer>
  )
}
