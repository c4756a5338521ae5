import { t } from '../../shared/texts/index.ts'
import { useKeyHold } from '../keys/use-key-hold.ts'
import type { ScreenProps } from '../signed-in/screen-props.ts'
import { DonePanel } from './done-panel.tsx'
import { PaymentStep } from './payment/payment-step.tsx'
import { PrescriptionStep } from './prescription/prescription-step.tsx'
import type { KeptSale } from './sale-state.ts'
import { useSale } from './use-sale.ts'

export interface SaleScreenProps extends ScreenProps {
  kept: KeptSale
  /** A dialog of the shell stands open: no key is for the sale. */
  paused: boolean
  paymentLayout: 'drawer' | 'inline'
  requirePharmacistForClassA: boolean
  onSold: () => void
}

/** Finding products, the basket, and the steps that make a sale of it. */
export const SaleScreen = ({ session, kept, paymentLayout, requirePharmacistForClassA, onSold }: SaleScreenProps) => {
  const keyHold = useKeyHold({ toHandlers: true, escapeGoesThrough: true })
  const sale = useSale(kept, { session, requirePharmacistForClassA, keyHold, onSold })
  const { stage } = sale
  const inPrescription = stage.kind === 'paying' && stage.phase === 'rx'
  const Step = inPrescription ? PrescriptionStep : PaymentStep
  const step = <Step sale={sale} layout={paymentLayout} />

  return (
    <div className="sides">
      <section className="side-ground" aria-label={t('search.label')} />
      <aside className="side-paper" aria-label={t('basket.label')}>
        <h1>{t('basket.label')}</h1>
        {paymentLayout === 'inline' && stage.kind !== 'done' && step}
      </aside>
      {paymentLayout === 'drawer' && stage.kind === 'paying' && step}
      {stage.kind === 'done' && <DonePanel done={stage} onPrint={() => {}} />}
    </div>
  )
}
