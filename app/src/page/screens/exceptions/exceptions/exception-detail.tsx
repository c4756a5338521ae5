import { t } from '../../../../shared/texts/index.ts'
import { labelOf } from '../../../kit/formats/labels.ts'
import { ErrorLine } from '../../../kit/inputs/notice.tsx'
import { marks } from '../../../kit/keys/marks.ts'
import type { ScreenProps } from '../../screen-props.ts'
import { type Oversight, whenText } from '../oversight.ts'
import { CloseMomoReferences } from './close-momo-references.tsx'
import { type Exception, exceptionApprovalLine, exceptionText } from './exception-words.ts'
import { PutRight, RetirementFacts } from './retired-pc.tsx'

interface ExceptionDetailProps extends Pick<ScreenProps, 'session' | 'onGoTo'> {
  exception: Exception
  oversight: Oversight
  busy: boolean
  problem: string | null
  onMarkSeen: () => void
  /** Called with whether a reference is half typed. */
  onTyping: (isTyping: boolean) => void
  /** Called when a reference was added or a till was closed. */
  onPutRight: () => void
}

/** One exception in full, and what can be done about it. */
export const ExceptionDetail = ({
  exception,
  oversight: { pcOf, deviceLabel, showPcs },
  session,
  busy,
  problem,
  onGoTo,
  onMarkSeen,
  onTyping,
  onPutRight,
}: ExceptionDetailProps) => {
  const { category, kind, at, deviceId, retirement, momoPayments, seen } = exception
  const approved = exceptionApprovalLine(exception)
  return (
    <>
      <div className="side-body">
        <header className="exceptions-head">
          <span className="tag">
            <i className={`dot of-${category}`} />
            {labelOf('exceptions.category', category)}
          </span>
          <h1>{exceptionText(exception, pcOf)}</h1>
          {approved && <p>{approved}</p>}
        </header>
        <section className="part">
          <dl className="facts in-twos">
            <div>
              <dt>{t('exceptions.when')}</dt>
              <dd>{whenText(at)}</dd>
            </div>
            {showPcs && (
              <div>
                <dt>{t('exceptions.device')}</dt>
                <dd>{deviceLabel(deviceId)}</dd>
              </div>
            )}
            {retirement && <RetirementFacts {...{ retirement, pcOf }} mayBeLost={kind === 'dataLoss'} />}
          </dl>
        </section>
        {retirement && kind === 'dataLoss' && (
          <PutRight {...{ retirement, pcOf, session, onGoTo }} onTillClosed={onPutRight} />
        )}
        {momoPayments && (
          <CloseMomoReferences
            payments={momoPayments}
            deviceLabel={showPcs ? deviceLabel : null}
            canAdd={session.permissions.includes('sell')}
            onTyping={onTyping}
            onAdded={onPutRight}
          />
        )}
      </div>
      <footer className="side-foot" {...marks({ decidesRows: true })}>
        {problem && <ErrorLine>{problem}</ErrorLine>}
        {seen ? (
          <p>{seenText(seen)}</p>
        ) : (
          // Not `disabled`: the button keeps the focus until the next row gets it.
          <button type="button" className="button button-go" aria-disabled={busy} onClick={onMarkSeen}>
            {t('exceptions.markSeen')}
          </button>
        )}
      </footer>
    </>
  )
}

const seenText = ({ byName, at, fromOwnerApp }: NonNullable<Exception['seen']>): string => {
  const name = byName ?? t('exceptions.nobody')
  return fromOwnerApp
    ? t('exceptions.seenByOwnerApp', { name, time: whenText(fromOwnerApp.markedAt) })
    : t('exceptions.seenBy', { name, time: whenText(at) })
}
