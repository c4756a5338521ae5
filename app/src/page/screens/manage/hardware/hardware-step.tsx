import { type ReactNode, useId } from 'react'
import type { PrintResult } from '../../../../shared/hardware.ts'
import { t } from '../../../../shared/texts/index.ts'
import { printProblemText } from '../../../kit/hardware/receipt-status-line.tsx'
import { Icon } from '../../../kit/inputs/icon.tsx'

interface HardwareStepProps {
  step: number
  title: string
  /** A few words on how far the step is, as the printer's name. */
  state: string
  ready: boolean
  children: ReactNode
}

/** One step of the hardware screen: the printer, the drawer or the scanner. */
export const HardwareStep = ({ step, title, state, ready, children }: HardwareStepProps) => {
  const id = useId()
  return (
    <section className="setting" aria-labelledby={id}>
      <header>
        <h2 id={id}>
          {step}. {title}
        </h2>
        <p className={`tag hardware-state ${ready ? 'tag-good' : 'tag-warn'}`} title={state}>
          <Icon name={ready ? 'check' : 'alert'} size={16} />
          <span>{state}</span>
        </p>
      </header>
      <div className="card hardware-card">{children}</div>
    </section>
  )
}

/** What was done in a step, or what is left to do. */
export const StepNotice = ({ done = false, children }: { done?: boolean; children: string }) => (
  <p className={done ? 'hardware-notice hardware-done' : 'hardware-notice'}>
    <Icon name={done ? 'check' : 'alert'} size={16} />
    {children}
  </p>
)

export const hardwareProblemText = (outcome: Extract<PrintResult, { ok: false }>): string =>
  outcome.problem === 'notSetUp' ? t('hardware.outcome.notSetUp') : printProblemText(outcome)
