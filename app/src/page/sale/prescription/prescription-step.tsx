import { t } from '../../../shared/texts/index.ts'
import { ModalDialog } from '../../inputs/dialogs.tsx'
import { ComingPlace } from '../../signed-in/coming-place.tsx'
import type { SaleStepProps } from '../payment/payment-step.tsx'

export const PrescriptionStep = ({ sale }: SaleStepProps) => (
  <ModalDialog
    className="dialog"
    labelledBy="rx-title"
    onKey={event => {
      event.preventDefault()
      if (event.key === 'Escape') sale.backToSelling()
    }}
  >
    <div id="rx-title">
      <ComingPlace name={t('rx.title')} />
    </div>
  </ModalDialog>
)
