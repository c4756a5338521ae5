/**
 * Opens the cash drawer for cash that moves other than by a sale, as when the till is counted. The cash is recorded as moved
 * even when the drawer stays shut.
 */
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

/** A request to the printer that was refused, in the form of a printer's answer. */
export const hardwareFailure = (error: unknown): Failure => ({
  ok: false,
  problem: 'failed',
  detail: errorMessage(errorCodeOf(error)),
})

/** Answers null when this PC has no drawer. To count a till its drawer opens once, however often this is called. */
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

/** Says that the drawer stayed shut, once the printer has answered. The screen does not wait for that. */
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
  /** Called when "Try again" has opened the drawer. */
  onOpened?: () => void
}

/** Why the drawer did not open, with "Try again". */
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
