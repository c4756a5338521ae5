/** The exception of a retired PC: what may be lost with it, and what can be done about that. */
import { type ReactNode, useState } from 'react'
import { t } from '../../../../shared/texts/index.ts'
import { CloseTillFlow } from '../../../dialogs/till-closing/close-till-flow.tsx'
import type { TillClose } from '../../../dialogs/till-closing/till-count-drawer.tsx'
import { writerClient } from '../../../kit/clients/writer-client.ts'
import { formatCount } from '../../../kit/formats/days.ts'
import { labelOf } from '../../../kit/formats/labels.ts'
import { formatLocalMoney } from '../../../kit/formats/money.ts'
import { ReadFailed } from '../../../kit/reads/read-place.tsx'
import { useRead } from '../../../kit/reads/use-read.ts'
import { pcNameWithPrefix } from '../../../words/pcs.ts'
import { mayOpenScreen, type ScreenId } from '../../navigation.ts'
import type { ScreenProps } from '../../screen-props.ts'
import { mayDecide } from '../../session.ts'
import { type PcOf, whenText } from '../oversight.ts'
import type { Exception } from './exception-words.ts'

/**
 * An exception may come without a retirement. The components here take only one that is there, so
 * the caller has to check first.
 */
type Retirement = NonNullable<Exception['retirement']>

interface RetirementFactsProps {
  retirement: Retirement
  /**
   * Decided by the caller. When false, only the line about the retirement itself is shown, and
   * both the window and the recovered records are left out.
   */
  mayBeLost: boolean
  pcOf: PcOf
}

/** The facts of the exception that concern the retired PC. */
export const RetirementFacts = ({ retirement, mayBeLost, pcOf }: RetirementFactsProps) => {
  const { recovered } = retirement
  return (
    <>
      <div className="wide">
        <dt>{t('retired.facts.retired')}</dt>
        <dd>{retiredText(retirement, pcOf)}</dd>
      </div>
      {mayBeLost && (
        <div className="wide">
          <dt>{t('retired.facts.window')}</dt>
          <dd>
            <b>{lostText(retirement)}</b>
          </dd>
        </div>
      )}
      {mayBeLost && recovered > 0 && (
        <div className="wide">
          <dt>{t('retired.facts.recovered')}</dt>
          <dd>
            {recovered === 1
              ? t('retired.facts.recoveredOne')
              : t('retired.facts.recoveredCount', { count: formatCount(recovered) })}
          </dd>
        </div>
      )}
    </>
  )
}

/**
 * The reasons that have a sentence of their own, with the time in it. Each needs a text under
 * retired.reason.
 */
const REASONS = ['replaced', 'lost', 'stolen', 'unused'] as const

/**
 * A replaced PC is told together with the name of its successor, but only when replacedBy is
 * known. With replacedBy null, "replaced" falls through to its plain sentence in REASONS.
 */
const retiredText = ({ reason, replacedBy, to }: Retirement, pcOf: PcOf): string => {
  const when = whenText(to)
  if (reason === 'replaced' && replacedBy !== null) {
    return t('retired.reason.replacedBy', { name: pcNameWithPrefix(pcOf(replacedBy)), when })
  }
  // Searching with find, rather than asking whether the reason is in the list, gives a value typed
  // as one of the four, which the text key below needs. A reason outside the list goes to labelOf,
  // without the time.
  const known = REASONS.find(one => one === reason)
  return known ? t(`retired.reason.${known}`, { when }) : labelOf('retired.reason', reason)
}

/**
 * Tells which stretch of time may be missing. wholeBefore is asked first and wins whatever from
 * holds; after that, a null from means that everything up to the retirement may be lost, and
 * otherwise the stretch runs from one time to the other.
 */
const lostText = ({ wholeBefore, from, to }: Retirement): string => {
  if (wholeBefore) return t('retired.facts.windowNone')
  return from === null
    ? t('retired.facts.windowAll', { to: whenText(to) })
    : t('retired.facts.windowFrom', { from: whenText(from), to: whenText(to) })
}

interface PutRightProps extends Pick<ScreenProps, 'session' | 'onGoTo'> {
  retirement: Retirement
  pcOf: PcOf
  onTillClosed: () => void
}

/** What can be done about records that may be lost. */
export const PutRight = ({ retirement, pcOf, session, onGoTo, onTillClosed }: PutRightProps) => {
  // wholeBefore adds a warning above the steps but takes none of them away.
  const { deviceId, wholeBefore } = retirement
  const name = pcNameWithPrefix(pcOf(deviceId))
  // Gives false when the session may not open the screen, and React draws nothing for that. The
  // step keeps its name and its reason, only without a button.
  const wayTo = (screen: ScreenId, text: string) =>
    mayOpenScreen(screen, session) && (
      <button type="button" className="button" onClick={() => onGoTo(screen)}>
        {text}
      </button>
    )
  return (
    <section className="part">
      {wholeBefore && <p className="warning">{t('retired.wholeBefore')}</p>}
      <h2>{t('retired.putRight.title')}</h2>
      <ol className="exceptions-steps">
        <Step name={t('retired.putRight.disk', { name })} why={t('retired.putRight.diskWhy')}>
          {wayTo('pcs', t('retired.putRight.diskGo'))}
        </Step>
        <Step name={t('retired.putRight.count')} why={t('retired.putRight.countWhy')}>
          {wayTo('counts', t('retired.putRight.countGo'))}
        </Step>
        <TillStep deviceId={deviceId} name={name} mayCount={mayDecide(session)} onTillClosed={onTillClosed} />
        <Step name={t('retired.putRight.credit')} why={t('retired.putRight.creditWhy')}>
          {wayTo('credit', t('retired.putRight.creditGo'))}
        </Step>
      </ol>
      <p className="help">{t('retired.lateStillTaken')}</p>
    </section>
  )
}

/**
 * One step of the list. The children are the way to do it and may come to nothing, so the words
 * must make sense without a button.
 */
const Step = ({ name, why, children }: { name: string; why: string; children: ReactNode }) => (
  <li>
    <div>
      <b>{name}</b>
      <span className="help">{why}</span>
    </div>
    {children}
  </li>
)

interface TillStepProps extends Pick<PutRightProps, 'onTillClosed'> {
  deviceId: string
  name: string
  /**
   * Comes from mayDecide(session). Without it the till isn't even asked for, and the step only
   * explains itself.
   */
  mayCount: boolean
}

const TillStep = ({ deviceId, name, mayCount, onTillClosed }: TillStepProps) => {
  // Somebody who may not count gets null without a query, so the read succeeds with no till and no
  // button appears. The deviceId is passed along as what the read depends on.
  const till = useRead(
    async () => (mayCount ? writerClient.query({ type: 'tillSession', retiredDeviceId: deviceId }) : null),
    deviceId,
  )
  const [counting, setCounting] = useState(false)
  // The result of a count made here. Once set it takes the place of the till that was read: the
  // button, the flow and a failed read all disappear, and the step tells the counted and the
  // expected cash.
  const [close, setClose] = useState<TillClose | null>(null)
  // Null as soon as the till has been closed here, even though till.value may still hold the
  // session that was read before.
  const open = close ? null : till.value

  // The order of the cases matters. A close made here comes first; then the step stays silent
  // until the till has been read, since it would otherwise claim that there is none; only after
  // that may tillNone be said. Somebody who may not count gets the general reason, because for
  // them a missing till only means that nobody asked.
  const why = (): string => {
    if (close) {
      const { countedCash, expectedCash } = close
      return t('retired.putRight.tillClosed', {
        counted: formatLocalMoney(countedCash),
        expected: formatLocalMoney(expectedCash),
      })
    }
    if (mayCount && till.state !== 'read') return ''
    return t(mayCount && !open ? 'retired.putRight.tillNone' : 'retired.putRight.tillWhy')
  }

  return (
    <Step name={t('retired.putRight.till', { name })} why={why()}>
      {!close && <ReadFailed read={till} />}
      {open && (
        <button type="button" className="button" onClick={() => setCounting(true)}>
          {t('retired.putRight.tillGo')}
        </button>
      )}
      {counting && open && (
        <CloseTillFlow
          till={open}
          retired={{ deviceId, name }}
          onBack={() => {
            // Going back leaves close at null, so the button comes back if the refreshed read
            // still finds an open till.
            setCounting(false)
            // Another PC may have counted the till meanwhile.
            void till.refresh()
          }}
          onClosed={closed => {
            // Both states are set before the caller is told. With close set, the step shows its
            // result from what the flow handed over, without waiting for another read.
            setCounting(false)
            setClose(closed)
            onTillClosed()
          }}
        />
      )}
    </Step>
  )
}
