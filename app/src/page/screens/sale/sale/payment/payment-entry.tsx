import { useId } from 'react'
import { t } from '../../../../../shared/texts/index.ts'
import { CURRENCY } from '../../../../kit/formats/country.ts'
import { formatCount } from '../../../../kit/formats/days.ts'
import { LocalMoney } from '../../../../kit/formats/local-money.tsx'
import { formatLocalMoney } from '../../../../kit/formats/money.ts'
import { Icon } from '../../../../kit/inputs/icon.tsx'
import { intoSight } from '../../../../kit/inputs/into-sight.ts'
import { KeyCap } from '../../../../kit/inputs/key-cap.tsx'
import { marks } from '../../../../kit/keys/marks.ts'
import { ReadFailed } from '../../../../kit/reads/read-place.tsx'
import type { StepProps } from '../step-props.ts'
import { type CreditAccount, creditAfter } from './payment-decision.ts'
import type { CreditAccounts } from './use-credit-accounts.ts'
import type { Payment } from './use-payment.ts'

interface EntryProps {
  payment: Payment
  box: StepProps['box']
}

interface AmountBoxProps {
  label: string
  placeholder: string
  box: StepProps['box']
  value: string
  readOnly: boolean
  /** The steps that it belongs to, if not to those around it. */
  steps?: string
  onFocus?: () => void
  onChange: (text: string) => void
}

const AmountBox = ({ label, placeholder, box, value, readOnly, steps, onFocus, onChange }: AmountBoxProps) => (
  <label className="labelled" {...marks({ steps })}>
    {label}
    <span className="amount">
      {CURRENCY.code}
      <input
        ref={box}
        inputMode="decimal"
        autoComplete="off"
        placeholder={placeholder}
        value={value}
        readOnly={readOnly}
        onFocus={onFocus}
        onChange={event => onChange(event.target.value)}
      />
    </span>
  </label>
)

export const CashEntry = ({ payment, box }: EntryProps) => {
  const { active, busy, free, draft, preview, edit, payBy, payByNote } = payment
  const { due } = preview
  return (
    <>
      <AmountBox
        label={t('cash.given')}
        placeholder={t('cash.givenPlaceholder')}
        box={box}
        value={draft.cashText}
        readOnly={busy || free}
        onFocus={() => {
          if (!active) payBy('cash')
        }}
        onChange={cashText => edit({ cashText })}
      />
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that nobody is to see */}
      <div className="notes" role="group" aria-label={t('cash.notesLabel')}>
        <button
          // A press that waited for a scan was for the amount that stood there then.
          key={due}
          type="button"
          className="button note"
          disabled={busy || due <= 0}
          onClick={() => payByNote(due, '')} // an empty box means whatever is due by then
        >
          <LocalMoney>{Math.max(due, 0)}</LocalMoney>
          {t('cash.exact')}
          <KeyCap>Enter</KeyCap>
        </button>
        {CURRENCY.notes
          .filter(note => !free && (draft.split || note >= due))
          .map(note => (
            <button key={note} type="button" className="button note" disabled={busy} onClick={() => payByNote(note)}>
              <LocalMoney>{note}</LocalMoney>
              <KeyCap>{t('cash.noteKeys', { amount: note / CURRENCY.minorUnitsPerMajorUnit })}</KeyCap>
              {note < due && <Icon name="split" size={16} />}
            </button>
          ))}
      </div>
      <p className="help">{draft.split ? t('cash.hintSplit') : t('cash.hint')}</p>
    </>
  )
}

export const MomoEntry = ({ payment, box }: EntryProps) => {
  const id = useId()
  const { busy, draft, preview, edit } = payment
  return (
    <>
      {draft.split && (
        <AmountBox
          label={t('momo.amount')}
          placeholder={t('momo.amountPlaceholder', { amount: formatLocalMoney(preview.due) })}
          box={box}
          value={draft.momoAmountText}
          readOnly={busy}
          // It goes on from the part before. The reference is a step of its own: Enter pressed twice doesn't skip it.
          steps={`payment ${draft.parts.length - 1}`}
          onChange={momoAmountText => edit({ momoAmountText })}
        />
      )}
      <div className="labelled">
        <label htmlFor={id}>
          {t('momo.reference')} <span className="help">{t('momo.referenceOptional')}</span>
        </label>
        <input
          ref={draft.split ? undefined : box}
          id={id}
          className="field"
          autoComplete="off"
          spellCheck={false}
          placeholder={t('momo.referencePlaceholder')}
          value={draft.referenceText}
          readOnly={busy}
          onChange={event => edit({ referenceText: event.target.value })}
        />
        <span className="help">{t('momo.referenceHelp')}</span>
      </div>
      <p className="help">{draft.split ? t('momo.hintSplit') : t('momo.hint')}</p>
    </>
  )
}

export const CreditEntry = ({ payment, box }: EntryProps) => {
  const { busy, draft, preview, accounts, edit, submit } = payment
  const { due } = preview
  const { rows, picked } = accounts
  return (
    <>
      <h1>{t('credit.question', { amount: formatLocalMoney(due) })}</h1>
      <input
        ref={box}
        className="field"
        autoComplete="off"
        spellCheck={false}
        {...marks({ picksByDigit: true })}
        aria-label={t('credit.find')}
        placeholder={t('credit.findPlaceholder')}
        value={draft.accountText}
        readOnly={busy || accounts.adding}
        onChange={event => edit({ accountText: event.target.value, accountId: null })}
      />
      <div className="list accounts">
        {rows.length > 0 && (
          // biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that nobody is to see
          <div
            className="rows"
            role="group"
            aria-label={t('credit.question', { amount: formatLocalMoney(due) })}
            {...marks({ offer: Boolean(accounts.unnamed) })}
          >
            {rows.map((account, place) => (
              <button
                key={account.creditAccountId}
                ref={account === picked ? intoSight : undefined}
                type="button"
                className="row row-tall"
                aria-pressed={account === picked}
                disabled={busy}
                onClick={() => submit({ account })}
              >
                {accounts.beginsName(String(place + 1)) ? <span /> : <KeyCap>{String(place + 1)}</KeyCap>}
                <span className="two-lines">
                  <b>{account.name}</b>
                  <span className="help">{accountFacts(account)}</span>
                </span>
                <AccountTag account={account} due={due} />
              </button>
            ))}
          </div>
        )}
        <AccountsFoot accounts={accounts} busy={busy} />
      </div>
      <p className="key-hint">
        <Icon name="keyboard" />
        {t('credit.hint')}
      </p>
    </>
  )
}

const accountFacts = ({ balance, creditLimit, tin }: CreditAccount): string =>
  [
    balance > 0 ? t('credit.owes', { amount: formatLocalMoney(balance) }) : t('credit.owesNothing'),
    creditLimit === null ? t('credit.noLimit') : t('credit.limit', { amount: formatLocalMoney(creditLimit) }),
    ...(tin ? [t('credit.tin', { tin })] : []),
  ].join(t('list.separator'))

const AccountTag = ({ account, due }: { account: CreditAccount; due: number }) => {
  const { overBy } = creditAfter(account, due)
  if (account.blocked) return <span className="tag tag-bad">{t('credit.blocked')}</span>
  if (overBy === 0) return null
  return <span className="tag tag-warn">{t('credit.wouldGoOver', { amount: formatLocalMoney(overBy) })}</span>
}

const AccountsFoot = ({ accounts, busy }: { accounts: CreditAccounts; busy: boolean }) => {
  const { text, rows, more, landed, read, adding, add, permitted } = accounts
  if (!permitted) return <p className="list-foot">{t('error.notPermitted')}</p>
  if (rows.length > 0) {
    return more > 0 && <p className="list-foot">{t('credit.more', { count: formatCount(more) })}</p>
  }
  if (!landed) return <p className="list-foot" />
  if (read.state === 'failed') {
    return (
      <div className="list-foot">
        <ReadFailed read={read} />
      </div>
    )
  }
  return (
    <div key={text} className="list-foot" {...marks({ offer: text !== '' })}>
      <p>{text === '' ? t('credit.none') : t('credit.noMatches', { text })}</p>
      {text !== '' && (
        <button type="button" className="button" disabled={busy || adding} onClick={add}>
          {adding ? t('credit.adding') : t('credit.add', { name: text })}
          <KeyCap>Enter</KeyCap>
        </button>
      )}
    </div>
  )
}
