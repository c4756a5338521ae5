import { type ReactNode, useId, useRef } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { ModalDialog } from '../../../kit/inputs/dialogs.tsx'
import { PaymentStep } from './payment/payment-step.tsx'
import { PrescriptionStep } from './prescription/prescription-step.tsx'
import type { Sale } from './sale-state.ts'
import type { StepProps } from './step-props.ts'

interface SaleStepProps {
  sale: Sale
  /** A drawer over the screen, or the foot of the basket: there the payment stands before anybody pays, too. */
  layout: 'drawer' | 'inline'
}

/** From the basket to a sale: for whom a prescription medicine is, where there is one, and then the payment. */
export const SaleStep = ({ sale, layout }: SaleStepProps) => {
  const id = useId()
  const box = useRef<HTMLInputElement>(null)
  const { stage } = sale
  const prescribing = stage.kind === 'paying' && stage.phase === 'rx'
  const Step = prescribing ? PrescriptionStep : PaymentStep
  if (layout === 'inline') return <Step sale={sale} inline box={box} />
  return (
    <StepDrawer id={id} name={prescribing ? t('rx.title') : t('pay.title')} box={box}>
      <Step sale={sale} inline={false} box={box} />
    </StepDrawer>
  )
}

interface StepDrawerProps {
  id: string
  name: string
  box: StepProps['box']
  children: ReactNode
}

/** Stays open from one step to the next. Each of them hears its own keys. */
const StepDrawer = ({ id, name, box, children }: StepDrawerProps) => (
  <ModalDialog className="dialog drawer" labelledBy={id} initialFocus={box} onKey={() => {}}>
    <span id={id} hidden>
      {name}
    </span>
    {children}
  </ModalDialog>
)
