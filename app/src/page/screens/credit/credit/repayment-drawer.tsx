import { MOMO_REFERENCE_MAX } from '@corvessa/domain-core/rules'
import { useId, useRef, useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { repaymentAmount } from '../../../dialogs/balance/owed-amounts.ts'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { formatLocalMoney } from '../../../kit/formats/money.ts'
import { openDrawerForCash } from '../../../kit/hardware/cash-drawer.tsx'
import { AmountEntry } from '../../../kit/inputs/amount-entry.tsx'
import { FormDrawer } from '../../../kit/inputs/dialogs.tsx'
import { Field } from '../../../kit/inputs/field.tsx'
import { useSending } from '../../../kit/inputs/sending.ts'
import { useRefusedScan } from '../../../kit/keys/use-refused-scan.ts'
import { ViewSwitch } from '../../../kit/lists/view-switch.tsx'
import { type AccountDone, accountDone } from './account-done.ts'
import type { CreditAccount } from './credit-account-fields.ts'

const METHODS = ['cash', 'momo'] as const

interface RepaymentDrawerProps {
  account: CreditAccount
  onTaken: (done: AccountDone) => void
  onCancel: () => void
}

/** A customer pays back some of what they owe, or all of it. */
export const RepaymentDrawer = ({ account, onTaken, onCancel }: RepaymentDrawerProps) => {
  const { creditAccountId, name, balance } = account
  const id = useId()
  const amountBox = useRef<HTMLInputElement>(null)
  const referenceBox = useRef<HTMLInputElement>(null)
  const [text, setText] = useState('')
  const [method, setMethod] = useState<(typeof METHODS)[number]>('cash')
  const [reference, setReference] = useState('')
  const { busy, problem, wrongBox, say, send } = useSending({
    otherProblem: 'error.tillOther',
    boxOf: code => (code === 'invalidAmount' || code === 'repaymentTooLarge' ? 'amount' : ''),
  })
  const paid = repaymentAmount(text, balance)
  const owed = formatLocalMoney(balance)

  useRefusedScan(() => {
    if (document.activeElement === referenceBox.current) say(t('momo.scannedIntoReference'), 'reference')
    else say(t('repayment.amountNeeded'), 'amount')
  })

  const take = async (amount: number): Promise<AccountDone> => {
    const said = method === 'momo' && reference.trim()
    const { repaymentId, balance: left } = await writerClient.execute({
      type: 'recordRepayment',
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

  const confirm = () => {
    if (paid.ok) send(() => take(paid.amount), onTaken)
    else if (paid.problem === 'tooMuch') say(t('repayment.tooMuch', { name, balance: owed }), 'amount')
    else say(t('repayment.amountNeeded'), 'amount')
  }

  return (
    <FormDrawer
      id={id}
      title={t('repayment.title', { name })}
      intro={t('repayment.intro', { name, balance: owed })}
      error={problem}
      busy={busy}
      confirmLabel={t('repayment.confirm', { amount: paid.ok ? formatLocalMoney(paid.amount) : '' })}
      cancelLabel={t('repayment.cancel')}
      initialFocus={amountBox}
      onConfirm={confirm}
      onCancel={onCancel}
    >
      <ViewSwitch
        label={t('repayment.method')}
        views={METHODS}
        shown={method}
        labelOf={one => t(`${one}.title`)}
        onShow={chosen => {
          setMethod(chosen)
          amountBox.current?.focus()
        }}
      />
      <AmountEntry
        box={amountBox}
        label={t('repayment.amount')}
        placeholder={t('repayment.amountPlaceholder', { amount: owed })}
        value={text}
        invalid={wrongBox === 'amount'}
        busy={busy}
        onChange={typed => {
          setText(typed)
          say(null)
        }}
      >
        {method === 'momo' && (
          <Field
            ref={referenceBox}
            label={
              <>
                {t('repayment.reference')} <span className="help">{t('momo.referenceOptional')}</span>
              </>
            }
            placeholder={t('repayment.referencePlaceholder')}
            maxLength={MOMO_REFERENCE_MAX}
            readOnly={busy}
            invalid={wrongBox === 'reference'}
            value={reference}
            onChange={typed => {
              setReference(typed)
              say(null)
            }}
          />
        )}
      </AmountEntry>
    </FormDrawer>
  )
}
