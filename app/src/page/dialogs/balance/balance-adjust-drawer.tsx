import { useId, useRef, useState } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { formatLocalMoney } from '../../kit/formats/money.ts'
import { AmountEntry } from '../../kit/inputs/amount-entry.tsx'
import { FormDrawer } from '../../kit/inputs/dialogs.tsx'
import { useRefusedScan } from '../../kit/keys/use-refused-scan.ts'
import { ViewSwitch } from '../../kit/lists/view-switch.tsx'
import { type AdjustmentDirection, adjustmentAmount } from './owed-amounts.ts'

const DIRECTIONS = ['down', 'up'] as const

interface BalanceAdjustDrawerProps {
  account: { name: string; balance: number }
  intro?: string
  initialDirection?: AdjustmentDirection
  /** Else the pharmacy owes it, to a supplier. */
  owedToPharmacy?: boolean
  /** Below zero less is owed. */
  onNext: (amount: number) => void
  onCancel: () => void
}

/** By how much a balance is wrong, and in which direction. Somebody has yet to approve it. */
export const BalanceAdjustDrawer = ({
  account: { name, balance },
  intro,
  initialDirection = 'down',
  owedToPharmacy = true,
  onNext,
  onCancel,
}: BalanceAdjustDrawerProps) => {
  const id = useId()
  const amountBox = useRef<HTMLInputElement>(null)
  const [direction, setDirection] = useState(initialDirection)
  const [text, setText] = useState('')
  const [problem, say] = useState<string | null>(null)
  const family = owedToPharmacy ? 'adjust' : 'supplierAdjust'
  const values = { name, balance: formatLocalMoney(balance) }
  useRefusedScan(() => say(t('adjust.amountNeeded')))

  const next = () => {
    const typed = adjustmentAmount(text, direction, balance)
    if (typed.ok) onNext(typed.amount)
    else say(typed.problem === 'tooMuch' ? t(`${family}.tooMuch`, values) : t('adjust.amountNeeded'))
  }

  return (
    <FormDrawer
      id={id}
      title={t('adjust.title', { name })}
      intro={intro ?? t('adjust.intro', values)}
      error={problem}
      busy={false}
      confirmLabel={t('adjust.next')}
      cancelLabel={t('adjust.cancel')}
      initialFocus={amountBox}
      onConfirm={next}
      onCancel={onCancel}
    >
      <ViewSwitch
        label={t('adjust.direction')}
        views={DIRECTIONS}
        shown={direction}
        labelOf={one => t(`${family}.${one}`)}
        onShow={chosen => {
          setDirection(chosen)
          say(null)
          amountBox.current?.focus()
        }}
      />
      <AmountEntry
        box={amountBox}
        label={t('adjust.amount')}
        value={text}
        invalid={problem !== null}
        onChange={typed => {
          setText(typed)
          say(null)
        }}
      />
    </FormDrawer>
  )
}
