import { useEffect, useRef } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { LocalMoney } from '../../../kit/formats/local-money.tsx'
import { formatLocalMoney } from '../../../kit/formats/money.ts'
import { ReceiptStatusLine } from '../../../kit/hardware/receipt-status-line.tsx'
import { Icon } from '../../../kit/inputs/icon.tsx'
import type { Done } from './sale-state.ts'
import './done-panel.css'

interface DonePanelProps {
  done: Done
  servedBy: string
  onPrint: () => void
  onLeave: () => void
}

type Payment = Done['payments'][number]

const joined = (parts: readonly string[]): string => parts.join(t('list.separator'))

/** The writer works out the only amount that may be left open: that of a sale of nothing. */
const amountOf = ({ amount = 0 }: Payment): number => amount

const paidText = (payment: Payment): string => {
  const amount = formatLocalMoney(amountOf(payment))
  if (payment.method === 'momo') return t('done.paidMomo', { amount })
  if (payment.method === 'credit') return t('done.paidCredit', { amount })
  const { tendered = amountOf(payment) } = payment
  return tendered > amountOf(payment)
    ? t('done.paidCashHanded', { amount, tendered: formatLocalMoney(tendered) })
    : t('done.paidCash', { amount })
}

/** The one number that the whole counter reads. */
const heroOf = ({ change, payments, total }: Done): { label: string; amount: number } => {
  if (change > 0) return { label: t('done.change'), amount: change }
  if (payments.every(({ method }) => method === 'momo')) return { label: t('done.paidByMomo'), amount: total }
  if (payments.every(({ method }) => method === 'credit')) return { label: t('done.onCredit'), amount: total }
  return { label: t('done.noChange'), amount: 0 }
}

const buyerText = ({ buyer, creditAccount }: Done): string | null => {
  const named = buyer ?? (creditAccount?.tin ? creditAccount : null)
  if (!named) return null
  const { name, tin } = named
  return tin ? t('done.buyerDetails', { name, tin }) : t('done.buyerName', { name })
}

const momoTexts = ({ payments }: Done): string[] => {
  const momo = payments.filter(({ method }) => method === 'momo')
  const references = momo.flatMap(({ reference }) => reference ?? [])
  return [
    ...(references.length > 0 ? [t('done.reference', { references: references.join(', ') })] : []),
    ...(references.length < momo.length ? [t('done.referenceLater')] : []),
  ]
}

const dispensingText = ({ dispensing }: Done): string | null => {
  if (!dispensing) return null
  const { patientName, pharmacistName } = dispensing
  return joined([
    patientName ? t('done.dispensedFor', { name: patientName }) : t('done.dispensedNoPatient'),
    pharmacistName ? t('done.dispensedBy', { name: pharmacistName }) : t('done.dispensedNoPharmacist'),
  ])
}

/** What to give back, and what became of the sale. It stays until the next sale begins. */
export const DonePanel = ({ done, servedBy, onPrint, onLeave }: DonePanelProps) => {
  const panel = useRef<HTMLElement>(null)
  useEffect(() => panel.current?.focus(), [])
  const { receiptNumber, total, payments, creditAccount, oversold } = done
  const hero = heroOf(done)
  const record = [
    creditAccount &&
      t('done.creditTo', { name: creditAccount.name, balance: formatLocalMoney(Math.max(0, creditAccount.balance)) }),
    buyerText(done),
    ...momoTexts(done),
    dispensingText(done),
    t('done.servedBy', { name: servedBy }),
  ]

  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: any key leaves it
    <section
      ref={panel}
      className="done-panel"
      role="dialog"
      aria-label={t('done.title')}
      tabIndex={-1}
      onClick={event => {
        if (!(event.target instanceof Element && event.target.closest('button'))) onLeave()
      }}
    >
      <div className="done-hero" role="status">
        <p>{hero.label}</p>
        <LocalMoney>{hero.amount}</LocalMoney>
        <p className="done-paid">
          {joined([t('done.receipt', { receiptNumber, total: formatLocalMoney(total) }), ...payments.map(paidText)])}
        </p>
      </div>
      <ReceiptStatusLine state={done.receipt} onPrint={onPrint} />
      <div className="done-record">
        {record.map(text => text && <p key={text}>{text}</p>)}
        {oversold.length > 0 && <p className="warning">{t('done.oversold', { names: oversold.join(', ') })}</p>}
      </div>
      <p className="done-next">
        <Icon name="barcode" size={24} />
        {t('done.next')}
      </p>
    </section>
  )
}
