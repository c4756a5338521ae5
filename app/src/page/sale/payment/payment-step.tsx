import { t } from '../../../shared/texts/index.ts'
import { formatLocalMoney } from '../../formats/money.ts'
import { ModalDialog } from '../../inputs/dialogs.tsx'
import { KeyCap } from '../../inputs/key-cap.tsx'
import type { Sale } from '../sale-state.ts'

export interface SaleStepProps {
  sale: Sale
  /** A drawer over the screen, or the foot of the basket: there the payment stands before anybody pays, too. */
  layout: 'drawer' | 'inline'
}

/** Exact cash is all that it takes yet. */
export const PaymentStep = ({ sale }: SaleStepProps) => {
  const { stage, total } = sale
  if (stage.kind !== 'paying') return null
  const pay = () => sale.complete([total === 0 ? { method: 'cash', tendered: 0 } : { method: 'cash', amount: total }])
  return (
    <ModalDialog
      className="dialog"
      labelledBy="pay-title"
      onKey={event => {
        event.preventDefault()
        if (event.key === 'Escape' && !stage.completing) sale.backToSelling()
        if (event.key === 'Enter') pay()
      }}
    >
      <h2 id="pay-title">{t('pay.title')}</h2>
      <p role="alert">{stage.error}</p>
      <button type="button" className="button button-go" disabled={stage.completing} onClick={pay}>
        {t('cash.title')} {formatLocalMoney(total)}
        <KeyCap>Enter</KeyCap>
      </button>
    </ModalDialog>
  )
}
