import { t } from '../../../../shared/texts/index.ts'
import { LocalMoney } from '../../../kit/formats/local-money.tsx'
import { formatLocalMoney } from '../../../kit/formats/money.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import { type DeliveryDraft, deliveryTotal, zeroCostLineCount } from './delivery-form.ts'

interface DeliveryFootProps {
  form: DeliveryDraft
  busy: boolean
  done: string | null
  problem: string | null
  onCredit: (onCredit: boolean) => void
  onRecord: () => void
}

/** Below the lines: how the delivery is paid, its total, and the button that records it. */
export const DeliveryFoot = ({ form, busy, done, problem, onCredit, onRecord }: DeliveryFootProps) => {
  const total = deliveryTotal(form)
  const free = zeroCostLineCount(form)
  return (
    <footer className="screen-foot">
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that nobody is to see */}
      <div className="switch" role="group" aria-label={t('delivery.paidHow')}>
        <button type="button" className="button" aria-pressed={!form.onCredit} onClick={() => onCredit(false)}>
          {t('delivery.paid')}
        </button>
        <button type="button" className="button" aria-pressed={form.onCredit} onClick={() => onCredit(true)}>
          <Icon name="credit" />
          {t('delivery.onCredit')}
        </button>
      </div>
      <div className="says">
        {done !== null && (
          <p className="said" role="status">
            <Icon name="check" />
            {done}
          </p>
        )}
        {form.onCredit && (
          <p>
            {form.supplier
              ? t('delivery.creditNote', { amount: formatLocalMoney(total), supplier: form.supplier.name })
              : t('delivery.creditNoteNoSupplier')}
          </p>
        )}
        {problem !== null && <ErrorLine>{problem}</ErrorLine>}
        {problem === null && free > 0 && (
          <p className="warning help">
            {free === 1 ? t('delivery.noCostOne') : t('delivery.noCostMany', { count: free })}
          </p>
        )}
      </div>
      <p className="sum">
        <span>{t('delivery.total')}</span>
        <LocalMoney>{total}</LocalMoney>
      </p>
      <button type="button" className="button button-go" disabled={busy} onClick={onRecord}>
        {t(busy ? 'delivery.recording' : 'delivery.record')}
      </button>
    </footer>
  )
}
