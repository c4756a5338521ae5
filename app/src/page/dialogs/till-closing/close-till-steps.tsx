import { t } from '../../../shared/texts/index.ts'

const STEPS = ['till.momoStep', 'till.countStep'] as const

export const CloseTillSteps = ({ current }: { current: (typeof STEPS)[number] }) => (
  <ol className="close-steps" aria-label={t('till.closeSteps')}>
    {STEPS.map(step => (
      <li key={step} aria-current={step === current ? 'step' : undefined}>
        {t(step)}
      </li>
    ))}
  </ol>
)
