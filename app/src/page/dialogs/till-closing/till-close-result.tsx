import { type CSSProperties, type ReactNode, useId, useRef } from 'react'
import { t } from '../../../shared/texts/index.ts'
import { TIME_ZONE } from '../../kit/formats/country.ts'
import { formatCount, formatTime } from '../../kit/formats/days.ts'
import { LocalMoney } from '../../kit/formats/local-money.tsx'
import { formatLocalMoney } from '../../kit/formats/money.ts'
import { ModalDialog } from '../../kit/inputs/dialogs.tsx'
import { Icon } from '../../kit/inputs/icon.tsx'
import { KeyCap } from '../../kit/inputs/key-cap.tsx'
import { varianceKind } from './cash-count.ts'
import type { TillClose } from './till-count-drawer.tsx'
import './closing.css'

const missingText = ({ count, amount: sum }: TillClose['momoReferencesMissing']): string | null => {
  const amount = formatLocalMoney(sum)
  if (count === 0) return null
  return count === 1
    ? t('till.momoMissingOne', { amount })
    : t('till.momoMissing', { count: formatCount(count), amount })
}

/** Shows what was counted and what was expected, once the till is closed. */
export const TillCloseResult = ({ close, onDone }: { close: TillClose; onDone: () => void }) => {
  const id = useId()
  const done = useRef<HTMLButtonElement>(null)
  const { variance, momoReferencesMissing, closedAt } = close
  const kind = varianceKind(variance)
  const warnings = [kind === 'balanced' ? null : t('till.varianceNotice'), missingText(momoReferencesMissing)]

  return (
    <ModalDialog
      className="dialog drawer"
      labelledBy={id}
      initialFocus={done}
      onKey={event => {
        if (event.key !== 'Enter' && event.key !== 'Escape') return
        event.preventDefault()
        onDone()
      }}
    >
      <div className="sides">
        <section className="side-ground close-result">
          <h1 id={id} className={kind === 'balanced' ? undefined : 'warning'}>
            <span>
              <Icon name={kind === 'balanced' ? 'check' : 'alert'} size={22} />
              {t(`till.${kind}Label`)}
            </span>{' '}
            <span
              className="close-variance"
              style={{ '--letters': formatLocalMoney(variance).length } as CSSProperties}
            >
              {kind === 'balanced' ? t('till.balanced') : <LocalMoney>{Math.abs(variance)}</LocalMoney>}
            </span>
          </h1>
          {warnings.map(text => text && <p key={text}>{text}</p>)}
          <p className="intro">
            {t('till.closedSummary', { time: formatTime(closedAt, TIME_ZONE) })}
            {t('list.separator')}
            {t('till.signedOut')}
          </p>
        </section>
        <section className="side-paper">
          <dl className="side-body facts">
            <CashLine label={t('till.float')}>{close.openingFloat}</CashLine>
            <CashLine label={t('till.cashSales')}>{close.cashSales}</CashLine>
            {close.cashRepayments > 0 && <CashLine label={t('till.cashRepayments')}>{close.cashRepayments}</CashLine>}
            {close.cashPayouts > 0 && (
              <CashLine label={t('till.cashPayouts')} out>
                {close.cashPayouts}
              </CashLine>
            )}
            {close.cashRefunds > 0 && (
              <CashLine label={t('till.cashRefunds')} out>
                {close.cashRefunds}
              </CashLine>
            )}
            <CashLine label={<b>{t('till.expected')}</b>}>{close.expectedCash}</CashLine>
            <CashLine label={<b>{t('till.counted')}</b>}>{close.countedCash}</CashLine>
          </dl>
          <footer className="side-foot">
            <button ref={done} type="button" className="button button-go" onClick={onDone}>
              {t('till.done')}
              <KeyCap>Enter</KeyCap>
            </button>
          </footer>
        </section>
      </div>
    </ModalDialog>
  )
}

const CashLine = ({ label, out = false, children }: { label: ReactNode; out?: boolean; children: number }) => (
  <div>
    <dt>{label}</dt>
    <dd>
      {out && '−'}
      <LocalMoney>{children}</LocalMoney>
    </dd>
  </div>
)
