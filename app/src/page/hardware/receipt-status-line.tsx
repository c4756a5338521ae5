import { t } from '../../shared/texts/index.ts'
import type { ReceiptPrintState } from './receipt-print.ts'

interface ReceiptStatusLineProps {
  state: ReceiptPrintState
  /** Prints, or tries again. */
  onPrint: () => void
}

/** What became of the receipt and the drawer. */
export const ReceiptStatusLine = ({ state }: ReceiptStatusLineProps) => (
  <p className="receipt-status" role="status">
    {state.printed ? t('receipt.status.printed') : t('receipt.status.notPrinted')}
  </p>
)
