import { type KeyboardEvent, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { t } from '../../../../shared/texts/index.ts'
import { ApprovalDrawer } from '../../../dialogs/approval/approval-drawer.tsx'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { nameAndStrength } from '../../../kit/formats/labels.ts'
import { LocalMoney } from '../../../kit/formats/local-money.tsx'
import { formatLocalMoney, typedMoney } from '../../../kit/formats/money.ts'
import { Field } from '../../../kit/inputs/field.tsx'
import { FindBox } from '../../../kit/inputs/find-box.tsx'
import { KeyCap } from '../../../kit/inputs/key-cap.tsx'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import { marks } from '../../../kit/keys/marks.ts'
import { useRefusedScan } from '../../../kit/keys/use-refused-scan.ts'
import type { Session } from '../../session.ts'
import type { ReturnDone } from './return-approvals.tsx'
import { TillClosed } from './return-form.tsx'
import { checkUnseenLines, type StockItemMatch, type UnseenLine } from './unseen-lines.ts'
import { UnseenReturnLine } from './unseen-return-line.tsx'
import './returns.css'

interface UnseenReturnProps {
  /** The receipt number, as far as it was typed into the search. */
  receiptNumber: string
  tillOpen: boolean
  session: Session
  onReturned: (done: ReturnDone) => void
  onCancel: () => void
}

/** A return whose sale isn't on this PC, since the PC that made it is off: it is copied from the customer's receipt. */
export const UnseenReturn = ({ tillOpen, session, onReturned, onCancel, ...given }: UnseenReturnProps) => {
  /** The id of the new return. It stays the same, so that the return is made once, however often it is approved. */
  const [returnId] = useState(() => crypto.randomUUID())
  const receiptBox = useRef<HTMLInputElement>(null)
  const findBox = useRef<HTMLInputElement>(null)
  const newest = useRef<HTMLInputElement>(null)
  const [receiptText, setReceiptText] = useState(given.receiptNumber)
  const [lines, setLines] = useState<readonly UnseenLine[]>([])
  const [problem, setProblem] = useState<string | null>(null)
  const [asking, ask] = useState(false)
  useRefusedScan(() => setProblem(t('unseenReturn.scanned')))

  const receiptNumber = receiptText.trim().toUpperCase()
  const checked = checkUnseenLines(lines)

  const add = (match: StockItemMatch) => {
    const { stockItemId, prices } = match
    const [first] = prices
    if (!first) return
    const key = (lines.at(-1)?.key ?? 0) + 1
    const { packLevel, price } = first
    const name = nameAndStrength(match)
    const line = { key, stockItemId, name, prices, packLevel, quantity: '1', price: typedMoney(price), restock: true }
    flushSync(() => {
      setLines([...lines, line])
      setProblem(null)
    })
    newest.current?.focus()
    newest.current?.select()
  }

  const confirm = () => {
    if (!tillOpen) return
    if (receiptNumber === '') {
      setProblem(t('unseenReturn.needReceipt'))
      receiptBox.current?.focus()
    } else if (checked.ok) {
      setProblem(null)
      ask(true)
    } else if (checked.line === null) setProblem(t('unseenReturn.needLine'))
    else setProblem(t('unseenReturn.badLine', { line: checked.line + 1 }))
  }

  /** Arrow keys would lead to the list of sales, away from what was typed. */
  const keepArrows = (event: KeyboardEvent) => {
    const { key, target } = event
    if ((key === 'ArrowUp' || key === 'ArrowDown') && !(target instanceof HTMLSelectElement)) event.preventDefault()
  }

  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: its boxes and buttons are what has the focus */}
      <div className="return-form" onKeyDown={keepArrows}>
        <header className="side-head">
          <h1>{t('unseenReturn.title')}</h1>
          <button type="button" className="button" onClick={onCancel}>
            {t('unseenReturn.cancel')}
          </button>
          <p className="help whole-line">{t('unseenReturn.lead')}</p>
        </header>
        <div className="side-body return-body" {...marks({ steps: 'form' })}>
          {!tillOpen && <TillClosed />}
          <div className="unseen-fields">
            <Field
              ref={receiptBox}
              className="field in-capitals"
              label={t('unseenReturn.receipt')}
              autoFocus={given.receiptNumber === ''}
              value={receiptText}
              onChange={typed => {
                setReceiptText(typed)
                setProblem(null)
              }}
              onKeyDown={event => {
                if (event.key !== 'Enter') return
                event.preventDefault()
                findBox.current?.focus()
              }}
            />
            <FindBox
              box={findBox}
              label={t('unseenReturn.find')}
              labelled
              placeholder={t('unseenReturn.findPlaceholder')}
              autoFocus={given.receiptNumber !== ''}
              find={text => writerClient.query({ type: 'searchStockItems', text })}
              idOf={match => match.stockItemId}
              onPick={add}
              none={text => t('search.noMatches', { text })}
            >
              {nameAndStrength}
            </FindBox>
          </div>
          <ol className="lines-to-return">
            {lines.map((line, place) => (
              <UnseenReturnLine
                key={line.key}
                line={line}
                number={place + 1}
                quantityBox={place === lines.length - 1 ? newest : undefined}
                onChange={changes => {
                  setLines(lines.map(one => (one === line ? { ...one, ...changes } : one)))
                  setProblem(null)
                }}
                onRemove={() => {
                  setLines(lines.filter(one => one !== line))
                  findBox.current?.focus()
                }}
                onConfirm={confirm}
              />
            ))}
          </ol>
        </div>
        <footer className="side-foot return-foot">
          <ErrorLine>{problem}</ErrorLine>
          <p className="sum">
            {t('returns.refundedCash')}
            <LocalMoney>{checked.ok ? checked.total : 0}</LocalMoney>
          </p>
          <button type="button" className="button button-go" disabled={!tillOpen} onClick={confirm}>
            {t('unseenReturn.confirm')}
            <KeyCap>Enter</KeyCap>
          </button>
        </footer>
      </div>
      {asking && checked.ok && (
        <ApprovalDrawer
          action={{ kind: 'unseenReturn', receiptNumber, lines: checked.lines }}
          title={t('unseenReturn.approveTitle', { receiptNumber })}
          summary={[
            { label: t('unseenReturn.notMatched'), value: receiptNumber, lead: true },
            { label: t('returns.refundedCash'), value: <LocalMoney>{checked.total}</LocalMoney> },
          ]}
          confirmLabel={t('unseenReturn.confirmCash', { amount: formatLocalMoney(checked.total) })}
          requester={session}
          onApproved={async approvalId => {
            const asked = { returnId, receiptNumber, lines: checked.lines, approvalId }
            const { cash, ...made } = await writerClient.execute({ type: 'returnUnseenSale', ...asked })
            return { returnId, text: t('unseenReturn.done', { ...made, cash: formatLocalMoney(cash) }) }
          }}
          onDone={onReturned}
          onCancel={() => ask(false)}
        />
      )}
    </>
  )
}
