import type { ReactNode } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { labelOf } from '../../../kit/formats/labels.ts'
import { LocalMoney } from '../../../kit/formats/local-money.tsx'
import { usePicked } from '../../../kit/lists/picked.ts'
import { reasonWithNote } from '../../../words/approvals.ts'
import type { HeadedViewProps } from '../../screen-props.ts'
import { type MadeReturn, MadeReturnsList, useMadeReturns } from '../made-returns-list.tsx'
import { packsText, returnWhen } from '../return-words.ts'
import './returns.css'

/** The returns that were made, and whether each fits its sale. */
export const ReturnsMade = ({ head, views }: HeadedViewProps) => {
  const returns = useMadeReturns('returns.made')
  const { shown, picked, pick } = usePicked(returns.list)
  return (
    <div className="sides wide-panel">
      <section className="side-ground">
        {head}
        <MadeReturnsList returns={returns} views={views} picked={picked} onPick={pick} />
      </section>
      <aside className="side-paper">
        {shown ? <MadeReturnDetails made={shown} /> : <p className="empty-place">{t('returns.pickReturn')}</p>}
      </aside>
    </div>
  )
}

const MadeReturnDetails = ({ made }: { made: MadeReturn }) => {
  const { receiptNumber, approval, repaidInCashApproval } = made
  return (
    <>
      <header className="side-head">
        <h1>{made.returnNumber}</h1>
        <p className="help whole-line">{t('returns.madeMeta', { receiptNumber, when: returnWhen(made.at) })}</p>
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long return scrolls, by keyboard too */}
      <section className="side-body return-body" tabIndex={0} aria-label={t('returns.cameBack')}>
        <MatchingNote made={made} />
        <h2>{t('returns.cameBack')}</h2>
        <dl className="facts return-lines">
          {made.lines.map((line, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the lines of a return never change
            <div key={place}>
              <dt>
                <b>{line.name}</b>
                <span className="help">{packsText(line.quantity, line.packLevel)}</span>
                <span className="tag">{t(line.restock ? 'returns.toShelf' : 'returns.writtenOffTag')}</span>
              </dt>
              <dd>
                <LocalMoney>{line.lineTotal}</LocalMoney>
              </dd>
            </div>
          ))}
        </dl>
        <RefundFacts made={made} />
      </section>
      <footer className="side-foot">
        <div>
          <p>{reasonWithNote('return', approval.reason, approval.note)}</p>
          <p className="help">
            {t('returns.approvedBy', {
              asked: approval.requestedByName ?? '',
              approved: approval.approvedByName ?? '',
            })}
          </p>
          {repaidInCashApproval && (
            <p className="help">
              {t('returns.repaidApprovedBy', {
                asked: repaidInCashApproval.requestedByName ?? '',
                approved: repaidInCashApproval.approvedByName ?? '',
                reason: reasonWithNote('repaidCreditInCash', repaidInCashApproval.reason, repaidInCashApproval.note),
              })}
            </p>
          )}
        </div>
      </footer>
    </>
  )
}

const mismatchText = (problem: string): string => labelOf('returnMismatch', problem)

const MatchingNote = ({ made: { matching, receiptNumber, mismatches } }: { made: MadeReturn }) => {
  if (matching === 'matched') return null
  if (matching === 'waiting') return <p className="return-note">{t('returns.waitingNote', { receiptNumber })}</p>
  if (matching === 'noMatch') {
    return <p className="return-note return-note-bad">{t('returns.noMatchNote', { receiptNumber })}</p>
  }
  const [gravest = '', ...others] = mismatches.map(mismatchText)
  return (
    <p className="return-note return-note-bad">
      {t('returns.mismatchNote', { problem: gravest })}
      {others.length > 0 && ` ${t('returns.mismatchMore', { problems: others.join(t('list.separator')) })}`}
    </p>
  )
}

/** The last row is the total, whichever way it went. */
const RefundFacts = ({ made }: { made: MadeReturn }) => {
  const { cash, credit, repaidInCash, total } = made
  const offAccount = t('returns.refundedCredit', { name: made.creditAccountName ?? '' })
  const both = cash > 0 && credit > 0
  const single = credit > 0 ? offAccount : t('returns.refundedCash')
  return (
    <dl className="facts return-money">
      {both && <Refunded label={offAccount}>{credit}</Refunded>}
      {both && <Refunded label={t('returns.refundedCash')}>{cash}</Refunded>}
      {repaidInCash > 0 && <Refunded label={t('returns.refundedRepaid')}>{repaidInCash}</Refunded>}
      <Refunded label={<b>{both ? t('returns.totalRefunded') : single}</b>}>{total}</Refunded>
    </dl>
  )
}

export const Refunded = ({ label, children }: { label: ReactNode; children: number }) => (
  <div>
    <dt>{label}</dt>
    <dd>
      <LocalMoney>{children}</LocalMoney>
    </dd>
  </div>
)
