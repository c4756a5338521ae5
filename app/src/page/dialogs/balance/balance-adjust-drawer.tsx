import { t } from '../../../shared/texts/index.ts'
import { formatLocalMoney } from '../../kit/formats/money.ts'
import { AmountEntry } from '../../kit/inputs/amount-entry.tsx'
import { FormDrawer } from '../../kit/inputs/form-drawer.tsx'
import { refuseForm } from '../../kit/inputs/sending.ts'
import { useForm } from '../../kit/inputs/use-form.ts'
import { ViewSwitch } from '../../kit/lists/view-switch.tsx'
import { type AdjustmentDirection, adjustmentAmount } from './owed-amounts.ts'

const DIRECTIONS = ['down', 'up'] as const

interface BalanceAdjustDrawerProps {
  account: { name: string; balance: number }
  intro?: string
  initialDirection?: AdjustmentDirection
  /** Whether a customer owes the balance to the pharmacy. Otherwise the pharmacy owes it to a supplier. */
  owedToPharmacy?: boolean
  /** Reads the balance again, just before somebody is called over to approve. Left out, the account's own is used. */
  readBalance?: () => Promise<number>
  /** Gets the change, which is below zero when less is owed, and the balance that it was checked against. */
  onNext: (amount: number, balance: number) => void
  /** Called after a refusal, to read the account again: the refusal says what is owed now. */
  onRefused: () => void
  onCancel: () => void
}

/** Asks by how much a balance is wrong, and in which direction. An approval comes next. */
export const BalanceAdjustDrawer = ({
  account: { name, balance },
  intro,
  initialDirection = 'down',
  owedToPharmacy = true,
  readBalance = async () => balance,
  onNext,
  onRefused,
  onCancel,
}: BalanceAdjustDrawerProps) => {
  const form = useForm(
    { amount: '', direction: initialDirection },
    { scanned: () => t('adjust.amountNeeded'), onRefused },
  )
  const family = owedToPharmacy ? 'adjust' : 'supplierAdjust'
  const valuesOf = (owed: number) => ({ name, balance: formatLocalMoney(Math.max(0, owed)) })

  const read = async () => {
    const owed = await readBalance()
    const typed = adjustmentAmount(form.typed.amount, form.typed.direction, owed)
    if (typed.ok) return { amount: typed.amount, owed }
    const tooMuch = typed.problem === 'tooMuch'
    return refuseForm(tooMuch ? t(`${family}.tooMuch`, valuesOf(owed)) : t('adjust.amountNeeded'), 'amount')
  }

  return (
    <FormDrawer
      form={form}
      title={t('adjust.title', { name })}
      intro={intro ?? t('adjust.intro', valuesOf(balance))}
      confirmLabel={t('adjust.next')}
      cancelLabel={t('adjust.cancel')}
      onConfirm={() => form.send(read, ({ amount, owed }) => onNext(amount, owed))}
      onCancel={onCancel}
    >
      <ViewSwitch
        label={t('adjust.direction')}
        views={DIRECTIONS}
        shown={form.typed.direction}
        labelOf={one => t(`${family}.${one}`)}
        onShow={direction => {
          form.change({ direction })
          form.focus('amount')
        }}
      />
      <AmountEntry label={t('adjust.amount')} {...form.box('amount')} />
    </FormDrawer>
  )
}
