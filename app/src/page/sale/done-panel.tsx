import { t } from '../../shared/texts/index.ts'
import { ReceiptStatusLine } from '../hardware/receipt-status-line.tsx'
import type { Done } from './sale-state.ts'

export const DonePanel = ({ done, onPrint }: { done: Done; onPrint: () => void }) => (
  <section aria-label={t('done.title')}>
    <ReceiptStatusLine state={done.receipt} onPrint={onPrint} />
  </section>
)
