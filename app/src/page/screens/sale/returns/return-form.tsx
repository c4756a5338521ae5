import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { type PlainMessageKey, t } from '../../../../shared/texts/index.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import { LocalMoney } from '../../../kit/formats/local-money.tsx'
import { formatLocalMoney } from '../../../kit/formats/money.ts'
import { focusFirstInvalid } from '../../../kit/inputs/focus.ts'
import { Icon } from '../../../kit/inputs/icon.tsx'
import { KeyCap } from '../../../kit/inputs/key-cap.tsx'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import { useRefusedScan } from '../../../kit/keys/use-refused-scan.ts'
import type { GrowingList } from '../../../kit/lists/growing-list.ts'
import type { Session } from '../../session.ts'
import type { MadeReturn } from '../made-returns-list.tsx'
import { soldWhen } from '../return-words.ts'
import { EarlierReturns } from './earlier-returns.tsx'
import { ApproveInCash, ApproveReturn, type InCash, type ReturnDone } from './return-approvals.tsx'
import {
  everythingBack,
  type LineChoice,
  NOTHING_BACK,
  refundRule,
  refundSplit,
  returnLinesOf,
  type SaleToReturn,
  steppedQuantity,
} from './return-choice.ts'
import { ReturnLine } from './return-line.tsx'
import { Refunded } from './returns-made.tsx'
import './returns.css'

interface ReturnFormProps {
  sale: SaleToReturn
  /** Earlier returns of this sale. */
  earlier: GrowingList<MadeReturn>
  tillOpen: boolean
  /** The sale was opened to fill in the form: its first box gets the focus. */
  opened: boolean
  session: Session
  onBack: () => void
  /** Called when the approval was cancelled. */
  onGivenUp: () => void
  onReturned: (done: ReturnDone) => void
}

export const ReturnForm = (props: ReturnFormProps) => {
  const { sale, earlier } = props
  const paid = [
    sale.cash > 0 && t('returns.paidCash', { amount: formatLocalMoney(sale.cash) }),
    sale.momo > 0 && t('returns.paidMomo', { amount: formatLocalMoney(sale.momo) }),
    sale.credit > 0 &&
      t('returns.paidCredit', { amount: formatLocalMoney(sale.credit), name: sale.creditAccount?.name ?? '' }),
  ].filter(text => text !== false)
  const note = noteOf(sale)
  const before = sale.returned > 0 && <EarlierReturns list={earlier} />

  return (
    <div className="return-form">
      <header className="side-head">
        <h1>{sale.receiptNumber}</h1>
        {sale.voided && <span className="tag tag-bad">{t('returns.voidedTag')}</span>}
        <p className="help whole-line">{[soldWhen(sale), ...paid].join(t('list.separator'))}</p>
      </header>
      {note === null ? (
        <LinesToReturn {...props}>{before}</LinesToReturn>
      ) : (
        <div className="side-body return-body">
          <p className="return-note">{t(note)}</p>
          {before}
        </div>
      )}
    </div>
  )
}

/** Why nothing of the sale can be returned now; null when something can. */
const noteOf = ({ voided, paymentHere, lines }: SaleToReturn): PlainMessageKey | null => {
  if (voided) return 'returns.voidedNote'
  if (lines.every(({ returnable }) => returnable === 0)) return 'returns.allReturnedNote'
  return paymentHere ? null : 'error.salePaymentNotHere'
}

const RULE_TEXTS = {
  owed: 'returns.refundRuleCredit',
  repaid: 'returns.refundRuleRepaid',
  mixed: 'returns.refundRuleMixed',
} as const

const refundRuleText = (sale: SaleToReturn): string => {
  const { rule, repaid } = refundRule(sale)
  if (rule === 'cash') return t('returns.refundRuleCash')
  return t(RULE_TEXTS[rule], {
    name: sale.creditAccount?.name ?? '',
    amount: formatLocalMoney(sale.creditLeft),
    repaid: formatLocalMoney(repaid),
  })
}

interface Problem {
  text: string
  /** The line that it is about. */
  line: number | null
}

const LinesToReturn = ({
  sale,
  tillOpen,
  opened,
  session,
  onBack,
  onGivenUp,
  onReturned,
  children,
}: ReturnFormProps & { children: ReactNode }) => {
  const form = useRef<HTMLDivElement>(null)
  const firstBox = useRef<HTMLInputElement>(null)
  const confirmButton = useRef<HTMLButtonElement>(null)
  /** The id of the new return. It stays the same, so that the return is made once, however often it is approved. */
  const [returnId] = useState(() => crypto.randomUUID())
  const [choices, setChoices] = useState<readonly LineChoice[]>(() => sale.lines.map(() => NOTHING_BACK))
  const [problem, setProblem] = useState<Problem | null>(null)
  const [asking, ask] = useState<'return' | 'inCash' | null>(null)
  const [inCash, setInCash] = useState<InCash | null>(null)
  const first = sale.lines.findIndex(({ returnable }) => returnable > 0)
  const name = sale.creditAccount?.name ?? ''

  useLayoutEffect(() => {
    if (!opened) return
    firstBox.current?.focus()
    firstBox.current?.select()
  }, [opened])

  useRefusedScan(() => setProblem({ text: t('returns.scanned'), line: null }))

  const chosen = returnLinesOf(sale.lines, choices)
  const total = chosen.problem === null ? chosen.total : 0
  const split = refundSplit(total, sale, inCash?.amount ?? 0)

  /** An approval holds only for the lines that it was given for. */
  const choose = (next: readonly LineChoice[]) => {
    setChoices(next)
    setProblem(null)
    setInCash(null)
  }
  const change = (place: number, to: Partial<LineChoice>) =>
    choose(choices.map((choice, at) => (at === place ? { ...choice, ...to } : choice)))

  const confirm = () => {
    if (!tillOpen) return
    if (chosen.problem === null) {
      setProblem(null)
      ask('return')
    } else if (chosen.problem === 'nothing') setProblem({ text: t('returns.nothingChosen'), line: null })
    else {
      const { line, name, returnable } = chosen.line
      flushSync(() => setProblem({ text: t('returns.tooMany', { count: formatCount(returnable), name }), line }))
      if (form.current) focusFirstInvalid(form.current)
    }
  }

  const giveUp = () => {
    ask(null)
    onGivenUp()
  }

  const onKeyDown = (event: KeyboardEvent) => {
    const { key, target } = event
    if (key === 'Escape') onBack()
    else if (key !== 'Enter' || (target instanceof HTMLButtonElement && target !== confirmButton.current)) return
    else confirm()
    event.preventDefault()
  }

  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: its boxes and buttons are what has the focus */}
      <div ref={form} className="return-keys" onKeyDown={onKeyDown}>
        <div className="side-body return-body">
          {!tillOpen && <TillClosed />}
          <div className="return-lines-head">
            <h2>{t('returns.lines')}</h2>
            <button
              type="button"
              className="button"
              onClick={() => {
                flushSync(() => choose(everythingBack(sale.lines, choices)))
                firstBox.current?.focus()
                firstBox.current?.select()
              }}
            >
              {t('returns.everything')}
            </button>
          </div>
          <ol className="lines-to-return">
            {sale.lines.map((line, place) => (
              <ReturnLine
                key={line.line}
                line={line}
                choice={choices[place] ?? NOTHING_BACK}
                box={place === first ? firstBox : undefined}
                invalid={problem?.line === line.line}
                onQuantity={typed => change(place, { quantity: typed.replaceAll(/\D/g, '') })}
                onStep={step =>
                  change(place, { quantity: steppedQuantity(choices[place] ?? NOTHING_BACK, step, line) })
                }
                onRestock={restock => change(place, { restock })}
              />
            ))}
          </ol>
          <p className="key-hint refund-rule">
            <Icon name={sale.creditLeft > 0 ? 'credit' : 'cash'} />
            {refundRuleText(sale)}
          </p>
          {split.payable > 0 && (
            <RepaidInCashOffer
              name={name}
              amount={formatLocalMoney(split.payable)}
              approved={inCash !== null}
              disabled={!tillOpen}
              onAsk={() => ask('inCash')}
              onUndo={() => {
                setInCash(null)
                confirmButton.current?.focus()
              }}
            />
          )}
          {children}
        </div>
        <footer className="side-foot return-foot">
          <ErrorLine>{problem?.text ?? null}</ErrorLine>
          {sale.creditLeft > 0 && (
            <dl className="facts refund-parts">
              <Refunded label={t('returns.offAccount', { name })}>{split.credit}</Refunded>
              <Refunded label={t('returns.totalCash')}>{split.cash}</Refunded>
            </dl>
          )}
          <p className="sum">
            {t(sale.creditLeft > 0 ? 'returns.totalRefund' : 'returns.totalCash')}
            <LocalMoney>{total}</LocalMoney>
          </p>
          <button ref={confirmButton} type="button" className="button button-go" disabled={!tillOpen} onClick={confirm}>
            {t('returns.confirm')}
            <KeyCap>Enter</KeyCap>
          </button>
        </footer>
      </div>
      {asking === 'return' && chosen.problem === null && (
        <ApproveReturn
          {...{ returnId, sale, session, split, inCash, chosen }}
          onReturned={done => {
            ask(null)
            onReturned(done)
          }}
          onCancel={giveUp}
        />
      )}
      {asking === 'inCash' && chosen.problem === null && (
        <ApproveInCash
          {...{ sale, session }}
          chosen={chosen}
          amount={split.payable}
          onApproved={approved => {
            setInCash(approved)
            ask(null)
            // After the approval has closed, which gives the focus back to where it was.
            queueMicrotask(() => confirmButton.current?.focus())
          }}
          onCancel={giveUp}
        />
      )}
    </>
  )
}

export const TillClosed = () => (
  <p className="return-note">
    <Icon name="alert" />
    {t('returns.tillClosed')}
  </p>
)

interface RepaidInCashOfferProps {
  name: string
  amount: string
  approved: boolean
  disabled: boolean
  onAsk: () => void
  onUndo: () => void
}

/** Offers to hand out in cash what the customer has repaid already, rather than to take it off their account. */
const RepaidInCashOffer = ({ name, amount, approved, disabled, onAsk, onUndo }: RepaidInCashOfferProps) => {
  const meta: PlainMessageKey = approved ? 'returns.repaidApprovedMeta' : 'returns.repaidOfferMeta'
  return (
    <div className="repaid-offer">
      <p>
        <b>{approved ? t('returns.repaidApproved', { amount }) : t('returns.repaidOffer', { name, amount })}</b>
        <span className="help">{t(meta)}</span>
      </p>
      {approved ? (
        <button type="button" className="button" onClick={onUndo}>
          {t('returns.repaidUndo')}
        </button>
      ) : (
        <button type="button" className="button" disabled={disabled} onClick={onAsk}>
          {t('returns.repaidAsk', { amount })}
        </button>
      )}
    </div>
  )
}
