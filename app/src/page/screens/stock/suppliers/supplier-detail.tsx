import type { ReactNode } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { TIME_ZONE } from '../../../kit/formats/country.ts'
import { formatDayAt } from '../../../kit/formats/days.ts'
import { LocalMoney } from '../../../kit/formats/local-money.tsx'
import type { Supplier } from '../supplier-reads.ts'

interface SupplierDetailProps {
  supplier: Supplier
  onPay: () => void
  onOrder: () => void
  onEdit: () => void
  onAdjust: () => void
  /** The supplier's history. */
  children: ReactNode
}

/** What a supplier is owed, their phone, and buttons to pay or order. */
export const SupplierDetail = ({ supplier, onPay, onOrder, onEdit, onAdjust, children }: SupplierDetailProps) => {
  const { name, balance, lastDeliveryAt, phone, notes } = supplier
  return (
    <>
      <header className="side-head supplier-head">
        <h1 className="whole-line">{name}</h1>
        <div className="supplier-owed">
          {balance > 0 ? (
            <>
              <p>{t('suppliers.owed')}</p>
              <LocalMoney>{balance}</LocalMoney>
            </>
          ) : (
            <p>{t('suppliers.nothingOwed')}</p>
          )}
        </div>
        <button type="button" className="button button-go" disabled={balance <= 0} onClick={onPay}>
          {t('suppliers.pay')}
        </button>
      </header>
      <div className="side-body">
        <section className="part">
          <dl className="facts in-twos">
            <div>
              <dt>{t('suppliers.lastDelivery')}</dt>
              <dd>{lastDeliveryAt === null ? t('suppliers.noDelivery') : dayOf(lastDeliveryAt)}</dd>
            </div>
            <div>
              <dt>{t('suppliers.phone')}</dt>
              <dd>{phone ?? t('suppliers.none')}</dd>
            </div>
            {notes && (
              <div className="wide">
                <dt>{t('suppliers.notes')}</dt>
                <dd>{notes}</dd>
              </div>
            )}
          </dl>
          <div className="buttons">
            <button type="button" className="button" onClick={onOrder}>
              {t('suppliers.order')}
            </button>
            <button type="button" className="button" onClick={onEdit}>
              {t('suppliers.edit')}
            </button>
            <button type="button" className="button" onClick={onAdjust}>
              {t('suppliers.adjust')}
            </button>
          </div>
        </section>
        {children}
      </div>
    </>
  )
}

export const dayOf = (instant: number): string => formatDayAt(instant, TIME_ZONE)
