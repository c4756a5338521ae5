import { countedUnit } from '@corvessa/domain-core/rules'
import { t } from '../../../../../shared/texts/index.ts'
import { formatCount } from '../../../../kit/formats/days.ts'
import { KeyCap } from '../../../../kit/inputs/key-cap.tsx'
import { ErrorLine } from '../../../../kit/inputs/notice.tsx'
import { type BasketItem, lineKey } from '../basket/basket.ts'
import type { Sale } from '../sale-state.ts'
import { basketDispensingNeeds } from './prescription-draft.ts'
import type { Prescription } from './use-prescription.ts'

interface RxLedgerProps {
  sale: Sale
  prescription: Prescription
  /** What is missing. It is said beside the button: under the boxes their lists lie over it. */
  error: string | null
}

/** Which medicines it is about, what they ask for, and the way on. */
export const RxLedger = ({ sale: { basket, needs }, prescription, error }: RxLedgerProps) => {
  const { rx, busy, next, withoutPrescription } = prescription
  const lines = basket.filter(line => basketDispensingNeeds([line], false).dispensing)
  return (
    <section className="side-paper">
      <div className="side-body rx-ledger">
        <h2>{t('rx.forLines')}</h2>
        <ul>
          {lines.map(line => (
            <RxLine key={lineKey(line)} line={line} />
          ))}
        </ul>
        <p className="intro">{needsText(needs.pharmacist, lines)}</p>
      </div>
      {rx.box !== 'pin' && (
        <footer className="side-foot">
          <ErrorLine>{error}</ErrorLine>
          {!needs.pharmacist && (
            <button type="button" className="button" disabled={busy} onClick={withoutPrescription}>
              {t('rx.noPrescription')}
              <KeyCap>{t('rx.noPrescriptionKeys')}</KeyCap>
            </button>
          )}
          <button type="button" className="button button-go" disabled={busy} onClick={next}>
            {t('rx.next')}
            <KeyCap>Enter</KeyCap>
          </button>
        </footer>
      )}
    </section>
  )
}

const needsText = (pharmacist: boolean, lines: readonly BasketItem[]): string => {
  if (!pharmacist) return t('rx.needsRecord')
  return lines.some(({ medicine }) => medicine.controlled) ? t('rx.needsPinControlled') : t('rx.needsPinRequired')
}

const RxLine = ({ line: { name, quantity, packLevel, medicine } }: { line: BasketItem }) => {
  const { medicineClass, controlled } = medicine
  return (
    <li>
      <b>{name}</b>
      <span className="help">
        {t('rx.lineQuantity', { quantity: formatCount(quantity), packLevel: countedUnit(packLevel, quantity) })}
      </span>
      <span className="buttons">
        {medicineClass && <span className="tag">{t('tag.class', { medicineClass })}</span>}
        {!medicineClass && medicine.source === 'catalogue' && <span className="tag">{t('tag.unconfirmed')}</span>}
        {controlled && <span className="tag tag-warn">{t('tag.controlled')}</span>}
      </span>
    </li>
  )
}
