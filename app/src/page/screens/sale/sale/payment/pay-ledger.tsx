import type { ReactNode } from 'react'
import { t } from '../../../../../shared/texts/index.ts'
import { LocalMoney } from '../../../../kit/formats/local-money.tsx'
import { formatLocalMoney } from '../../../../kit/formats/money.ts'
import { Icon } from '../../../../kit/inputs/icon.tsx'
import { KeyCap } from '../../../../kit/inputs/key-cap.tsx'
import type { Sale } from '../sale-state.ts'
import type { PaymentPreview } from './payment-decision.ts'
import type { PaymentDraft, SplitPart } from './payment-draft.ts'
import type { Payment } from './use-payment.ts'

interface PayLedgerProps {
  sale: Sale
  /** In the foot of the basket. */
  inline: boolean
  payment: Payment
  onBuyer: () => void
}

/** What there is to pay, what has come of it, and the step that ends it. */
export const PayLedger = ({ sale, inline, payment, onBuyer }: PayLedgerProps) => {
  const { active, busy, free, draft, preview, accounts, submit, takeBack } = payment
  const { parts, method } = draft
  const begun = active || parts.length > 0
  const line = inline ? footLineOf(draft, preview, begun) : changeLineOf(preview)
  return (
    <section className="side-paper">
      <div className="side-body" hidden={!begun}>
        <dl className="facts">
          <div className="pay-total">
            <dt>{t('cash.totalDue')}</dt>
            <dd>
              <LocalMoney>{sale.total}</LocalMoney>
            </dd>
          </div>
          {parts.map((part, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a part is its place
            <PartLine key={place} part={part} busy={busy} onTakeBack={() => takeBack(place)} />
          ))}
          {parts.length > 0 && (
            <div className="pay-due">
              <dt>
                <b>{t('pay.stillToPay')}</b>
              </dt>
              <dd>
                <LocalMoney>{Math.max(preview.due, 0)}</LocalMoney>
              </dd>
            </div>
          )}
          <div className="pay-given">
            <dt>{t(HANDED_OVER[method])}</dt>
            <dd>{handedOverOf(preview)}</dd>
          </div>
        </dl>
        <BuyerLine sale={sale} disabled={!active || busy || free} onBuyer={onBuyer} />
      </div>
      <footer className="side-foot">
        <div className={`sum ${line.look ?? ''}`}>
          <span>{line.label}</span>
          {typeof line.amount === 'number' ? <LocalMoney>{line.amount}</LocalMoney> : <b>{line.amount}</b>}
        </div>
        <button
          type="button"
          className="button button-go"
          disabled={busy || sale.basket.length === 0 || (method === 'credit' && !accounts.picked)}
          onClick={() => (active ? submit() : sale.startPaying())}
        >
          {preview.kind === 'credit' && preview.overBy > 0 && !preview.account.blocked && !busy && <Icon name="lock" />}
          {completeLabel(preview, method, busy)}
          <KeyCap>Enter</KeyCap>
        </button>
      </footer>
    </section>
  )
}

const HANDED_OVER = { cash: 'cash.handedOver', momo: 'momo.byMomo', credit: 'credit.onAccount' } as const

const handedOverOf = (preview: PaymentPreview): ReactNode => {
  switch (preview.kind) {
    case 'exact':
      return t('cash.handedOverExact')
    case 'change':
    case 'short':
      return <LocalMoney>{preview.tendered}</LocalMoney>
    case 'part':
    case 'tooMuch':
      return <LocalMoney>{preview.amount}</LocalMoney>
    case 'momo':
      return <LocalMoney>{preview.due}</LocalMoney>
    case 'unreadable':
      return t('cash.unreadable')
    case 'noAccount':
      return t('credit.pickFirst')
    case 'credit':
      return preview.account.name
  }
}

/** The one number that is read across the counter. */
const changeLineOf = (preview: PaymentPreview): { label: string; amount: number | string; look?: string } => {
  switch (preview.kind) {
    case 'exact':
      return { label: t('cash.changeLabel'), amount: 0 }
    case 'change':
      return { label: t('cash.changeLabel'), amount: preview.change }
    case 'short':
      return { label: t('cash.shortLabel'), amount: preview.short }
    case 'part':
      return { label: t('pay.leavesLabel'), amount: preview.leaves }
    case 'momo':
      return { label: t('momo.checkLabel'), amount: preview.due, look: 'sum-worded' }
    case 'tooMuch':
      return { label: t('pay.tooMuchLabel'), amount: preview.amount - preview.due, look: 'sum-over' }
    case 'unreadable':
      return { label: t('cash.changeLabel'), amount: t('cash.unreadable') }
    case 'noAccount':
      return { label: t('credit.oweAfterLabel'), amount: '–' }
    case 'credit':
      return preview.overBy > 0
        ? { label: t('credit.overByLabel'), amount: preview.overBy, look: 'sum-over' }
        : { label: t('credit.oweAfterLabel'), amount: Math.max(0, preview.owesAfter) }
  }
}

/** In the foot of the basket what is to be collected has no other place in sight. */
const footLineOf = (draft: PaymentDraft, preview: PaymentPreview, begun: boolean): ReturnType<typeof changeLineOf> => {
  if (!begun) return { label: t('cash.totalDue'), amount: preview.due }
  return draft.split && preview.kind === 'exact'
    ? { label: t('pay.stillToPay'), amount: preview.due }
    : changeLineOf(preview)
}

const completeLabel = (preview: PaymentPreview, method: Payment['draft']['method'], busy: boolean): string => {
  if (busy) return t('cash.completing')
  if (preview.kind === 'part') {
    const how = method === 'cash' ? t('pay.inCash') : t('pay.byMomo')
    return t('pay.takePart', { amount: formatLocalMoney(preview.amount), how })
  }
  if (preview.kind === 'noAccount') return t('credit.pickFirst')
  if (preview.kind === 'credit') {
    if (preview.account.blocked) return t('credit.blocked')
    return preview.overBy > 0 ? t('credit.completeOver') : t('credit.complete')
  }
  return method === 'momo' ? t('momo.received') : t('cash.complete')
}

const PartLine = ({ part, busy, onTakeBack }: { part: SplitPart; busy: boolean; onTakeBack: () => void }) => {
  const { method, amount } = part
  const name = t(`${method}.title`)
  return (
    <div className="pay-part">
      <dt>
        <Icon name={method} />
        <span>
          {name}
          {part.method === 'momo' && (
            <span className="help cut">
              {part.reference ? t('pay.partReference', { reference: part.reference }) : t('pay.partNoReference')}
            </span>
          )}
        </span>
        <button
          type="button"
          className="take-back"
          aria-label={t('pay.removePart', { method: name, amount: formatLocalMoney(amount) })}
          disabled={busy}
          onClick={onTakeBack}
        >
          <Icon name="close" size={16} />
        </button>
      </dt>
      <dd>
        <LocalMoney>{amount}</LocalMoney>
      </dd>
    </div>
  )
}

interface BuyerLineProps {
  sale: Sale
  disabled: boolean
  onBuyer: () => void
}

/** Whose name the receipt bears. */
const BuyerLine = ({ sale: { buyer }, disabled, onBuyer }: BuyerLineProps) => (
  <div className="pay-buyer">
    {buyer && (
      <p className="two-lines" title={buyer.name}>
        <span>{buyer.name}</span>
        {buyer.tin && <span className="help">{t('buyer.tinShown', { tin: buyer.tin })}</span>}
      </p>
    )}
    <button type="button" className="button button-quiet" disabled={disabled} onClick={onBuyer}>
      {buyer ? t('buyer.change') : t('buyer.add')}
      <KeyCap>{t('buyer.keys')}</KeyCap>
    </button>
  </div>
)
