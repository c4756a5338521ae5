import { t } from '../../../shared/texts/index.ts'

/** Is read out when the next step comes. */
export const StepHead = ({ step, title, intro }: { step: number; title: string; intro?: string }) => (
  <div className="step-head" aria-live="polite">
    <p className="help">{t('approval.step', { step })}</p>
    <h2>{title}</h2>
    {intro && <p className="intro">{intro}</p>}
  </div>
)
