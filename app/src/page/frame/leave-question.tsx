import { t } from '../../shared/texts/index.ts'
import { formatCount } from '../kit/formats/days.ts'
import { formatLocalMoney } from '../kit/formats/money.ts'
import { ConfirmDrawer } from '../kit/inputs/dialogs.tsx'
import { type Basket, basketTotal } from '../screens/sale/sale/basket/basket.ts'

interface LeaveQuestionProps {
  /** What the person is about to do that would clear the basket. */
  reason: 'switch' | 'count'
  basket: Basket
  onLeave: () => void
  onKeep: () => void
}

/** Asks before a basket is given up. */
export const LeaveQuestion = ({ reason, basket, onLeave, onKeep }: LeaveQuestionProps) => {
  const lines = basket.length === 1 ? t('basket.oneLine') : t('basket.lines', { count: formatCount(basket.length) })
  const total = formatLocalMoney(basketTotal(basket))
  return (
    <ConfirmDrawer
      title={t('leave.title')}
      body={t(reason === 'switch' ? 'leave.switchBody' : 'leave.countBody', { lines, total })}
      confirmLabel={t(`leave.${reason}`)}
      cancelLabel={t('leave.keep')}
      onConfirm={onLeave}
      onCancel={onKeep}
    />
  )
}
