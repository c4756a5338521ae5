import { useLayoutEffect, useState } from 'react'
import { t } from '../../../../../shared/texts/index.ts'
import { ApprovalDrawer } from '../../../../dialogs/approval/approval-drawer.tsx'
import { LocalMoney } from '../../../../kit/formats/local-money.tsx'
import { keepFocusInBox } from '../../../../kit/inputs/focus.ts'
import { Icon } from '../../../../kit/inputs/icon.tsx'
import { KeyCap } from '../../../../kit/inputs/key-cap.tsx'
import { ErrorLine } from '../../../../kit/inputs/notice.tsx'
import { marks } from '../../../../kit/keys/marks.ts'
import { useRefusedScan } from '../../../../kit/keys/use-refused-scan.ts'
import { RxSummaryLine } from '../prescription/rx-summary-line.tsx'
import { type StepProps, stepClass, useTypedOver } from '../step-props.ts'
import { BuyerDetails } from './buyer-details.tsx'
import { PayLedger } from './pay-ledger.tsx'
import { type OverLimit, withOverLimitApproval } from './payment-decision.ts'
import { CashEntry, CreditEntry, MomoEntry } from './payment-entry.tsx'
import { PAYMENT_METHODS } from './payment-methods.ts'
import { type Payment, usePayment } from './use-payment.ts'
import { usePaymentKeys } from './use-payment-keys.ts'
import './payment.css'

const ENTRIES = { cash: CashEntry, momo: MomoEntry, credit: CreditEntry }

/** Takes the money for the basket, in one way or in parts. */
export const PaymentStep = ({ sale, inline, box }: StepProps) => {
  const payment = usePayment(sale)
  const { active, prescribed, draft, overLimit, askOverLimit, error } = payment
  const { method, split, parts } = draft
  const [naming, nameBuyer] = useState(false)
  const toBuyer = () => {
    if (active && !payment.busy && !payment.free) nameBuyer(true)
  }
  usePaymentKeys(payment, { box, toBuyer })

  // An amount that was typed there before stays for an Enter, or is typed anew: 20 behind an 8 would be 820 handed over.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each way to pay, and each part, begins in its first box
  useLayoutEffect(() => {
    if (!active) return
    box.current?.focus()
    if (box.current?.inputMode === 'decimal') box.current.select()
  }, [box, active, method, split, parts.length])

  const wrongAmount = error !== null && /^(tooMuch|unreadable)$/.test(payment.preview.kind)
  useLayoutEffect(() => {
    if (wrongAmount) box.current?.focus()
  }, [box, wrongAmount])
  useTypedOver(error)

  useRefusedScan(() => {
    if (!active || overLimit || naming) return
    const money = method === 'cash' || (split && document.activeElement === box.current)
    if (method === 'credit') payment.say(t('credit.pickFirst'))
    else payment.say(money ? t('pay.scanned') : t('momo.scannedIntoReference'))
  })

  /**
   * Exact cash needs no reading first: it goes on from the steps before it, unless a pharmacist's PIN was the last. What went
   * wrong is read first, and so is the customer's phone, or their account.
   */
  const steps = () => {
    if (payment.accounts.offersToAdd) return 'new account'
    if (error || (method !== 'cash' && !split)) return undefined
    if (split || sale.needs.pharmacist) return `payment ${parts.length}`
    return prescribed ? 'prescription' : 'sale'
  }

  const Entry = ENTRIES[method]
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a press leaves the focus in the box that takes typing */}
      <div className={stepClass(inline, active)} {...marks({ warns: error })} onMouseDown={keepFocusInBox}>
        <PaymentHead payment={payment} inline={inline} />
        <div className="sides">
          <section className="side-ground pay-entry" {...marks({ steps: steps() })}>
            {active && <RxSummaryLine rx={sale.rx} needs={sale.needs} />}
            <Entry payment={payment} box={box} />
            <ErrorLine>{error}</ErrorLine>
          </section>
          <PayLedger sale={sale} inline={inline} payment={payment} onBuyer={toBuyer} />
        </div>
      </div>
      {overLimit && (
        <OverLimitApproval
          over={overLimit}
          requester={sale.session}
          onApproved={approvalId => {
            askOverLimit(null)
            sale.complete(withOverLimitApproval(overLimit.payments, approvalId))
          }}
          onCancel={() => askOverLimit(null)}
        />
      )}
      {naming && (
        <BuyerDetails
          buyer={sale.buyer}
          onBuyer={buyer => {
            sale.setBuyer(buyer)
            nameBuyer(false)
          }}
          onBack={() => nameBuyer(false)}
        />
      )}
    </>
  )
}

const PaymentHead = ({ payment, inline }: { payment: Payment; inline: boolean }) => {
  const { active, busy, free, draft, payBy, split, back } = payment
  return (
    <header className="drawer-head pay-head">
      <span className="pay-by">{t('pay.methodsLabel')}</span>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that nobody is to see */}
      <div className="switch" role="group" aria-label={t('pay.methodsLabel')}>
        {PAYMENT_METHODS.map(({ method, key, icon }) => (
          <button
            key={method}
            type="button"
            className="button"
            aria-pressed={active && method === draft.method}
            disabled={busy || (free && method !== 'cash')}
            onClick={() => payBy(method)}
          >
            <Icon name={icon} />
            {t(`${method}.title`)}
            <KeyCap>{key}</KeyCap>
          </button>
        ))}
      </div>
      <button
        type="button"
        className="button"
        aria-pressed={draft.split}
        disabled={busy || free || draft.parts.length > 0}
        onClick={split}
      >
        <Icon name="split" />
        {t('pay.split')}
        <KeyCap>{t('pay.splitKeys')}</KeyCap>
      </button>
      {(active || !inline) && (
        <button type="button" className="button pay-back" aria-label={t('cash.back')} disabled={busy} onClick={back}>
          {inline ? (
            <Icon name="close" />
          ) : (
            <>
              {t('cash.back')}
              <KeyCap>Esc</KeyCap>
            </>
          )}
        </button>
      )}
    </header>
  )
}

interface OverLimitApprovalProps {
  over: OverLimit
  requester: { staffMemberId: string; name: string }
  onApproved: (approvalId: string) => void
  onCancel: () => void
}

/** A manager lets an account go over its limit, for this very amount. */
const OverLimitApproval = ({ over, requester, onApproved, onCancel }: OverLimitApprovalProps) => {
  const { account, amount, overBy } = over
  const { creditAccountId, name, balance, creditLimit } = account
  return (
    <ApprovalDrawer
      action={{ kind: 'overCreditLimit', creditAccountId, amount }}
      title={t('overLimit.title', { name })}
      summary={[
        { label: t('overLimit.summaryOver'), value: <LocalMoney>{overBy}</LocalMoney>, lead: true },
        { label: t('overLimit.summaryAmount'), value: <LocalMoney>{amount}</LocalMoney> },
        { label: t('overLimit.summaryOwes'), value: <LocalMoney>{balance}</LocalMoney> },
        { label: t('overLimit.summaryLimit'), value: <LocalMoney>{creditLimit ?? 0}</LocalMoney> },
      ]}
      confirmLabel={t('overLimit.confirm')}
      requester={requester}
      onApproved={async approvalId => approvalId}
      onDone={onApproved}
      onCancel={onCancel}
    />
  )
}
