/** The cash drawer opens for cash that moves other than by selling. When it doesn't, the cash has moved all the same. */
import { Suspense, use, useState } from 'react'
import type { CashMovement, PrintResult } from '../../../shared/hardware.ts'
import { t } from '../../../shared/texts/index.ts'
import { errorCodeOf, writerClient } from '../clients/writer-client.ts'
import { errorMessage } from '../formats/labels.ts'
import { Icon } from '../inputs/icon.tsx'
import './cash-drawer.css'

type Failure = Extract<PrintResult, { ok: false }>

export interface DrawerProblem {
  movement: CashMovement
  outcome: Failure
}

/** A request to the printer that was refused, as an answer of the printer. */
export const hardwareFailure = (error: unknown): Failure => ({
  ok: false,
  problem: 'failed',
  detail: errorMessage(errorCodeOf(error)),
})

/** Null when there is no drawer to open. A till's drawer opens to be counted once, however often it is asked. */
export const openDrawerForCash = async (
  movement: CashMovement,
): Promise<'opened' | 'openedAlready' | DrawerProblem | null> => {
  const outcome = await writerClient
    .hardware<'cashMoved'>({ type: 'cashMoved', movement })
    .catch((error: unknown) =>
      errorCodeOf(error) === 'drawerOpenedAlready' ? ('openedAlready' as const) : hardwareFailure(error),
    )
  if (outcome === null || outcome === 'openedAlready') return outcome
  if (outcome.ok) return 'opened'
  return outcome.problem === 'notSetUp' ? null : { movement, outcome }
}

const drawerProblemText = ({ problem, detail }: Failure): string => {
  if (problem === 'unreachable') return t('drawer.unreachable')
  return problem === 'throughDriver' ? t('receipt.status.throughDriver') : t('drawer.failed', { detail })
}

/** For beside what has been done: nobody waits for a printer that doesn't answer. */
export const DrawerNotice = ({ opening }: { opening: ReturnType<typeof openDrawerForCash> }) => (
  <Suspense>
    <DrawerProblemNotice opening={opening} />
  </Suspense>
)

const DrawerProblemNotice = ({ opening }: { opening: ReturnType<typeof openDrawerForCash> }) => {
  const outcome = use(opening)
  return typeof outcome === 'object' && outcome && <DrawerOutcomeLine problem={outcome} />
}

interface DrawerOutcomeLineProps {
  problem: DrawerProblem
  /** Another try has opened it. */
  onOpened?: () => void
}

/** Why the drawer did not open, and another try. */
export const DrawerOutcomeLine = ({ problem: { movement, outcome: first }, onOpened }: DrawerOutcomeLineProps) => {
  const [outcome, setOutcome] = useState<PrintResult | 'opening'>(first)

  const retry = async () => {
    setOutcome('opening')
    const again = await writerClient.hardware<'reopenDrawer'>({ type: 'reopenDrawer', movement }).catch(hardwareFailure)
    setOutcome(again)
    if (again.ok) onOpened?.()
  }

  if (outcome === 'opening') return <p role="status">{t('drawer.opening')}</p>
  if (outcome.ok) return <p role="status">{t('drawer.opened')}</p>
  return (
    <p className="warning drawer-line" role="status">
      <Icon name="alert" size={16} />
      {drawerProblemText(outcome)}
      {(outcome.problem === 'unreachable' || outcome.problem === 'failed') && (
        <button type="button" className="button" onClick={() => void retry()}>
          {t('drawer.tryAgain')}
        </button>
      )}
    </p>
  )
}
