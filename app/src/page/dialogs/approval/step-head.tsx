import { t } from '../../../shared/texts/index.ts'

/** The heading of a step. A screen reader reads it out when the step appears. */
export const StepHead = ({ step, title, intro }: { step: number; title: string; intro?: string }) => (
  <div className="step-head" aria-live="polite">
    <p className="help">{t('approval.step', { step })}</p>
    <h2>{title}</h2>
    {intro && <p className="intro">{intro}</p>}
  </div>
)
