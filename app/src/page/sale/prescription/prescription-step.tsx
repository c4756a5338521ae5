import { t } from '../../../shared/texts/index.ts'
import type { StepProps } from '../sale-step.tsx'

export const PrescriptionStep = ({ box }: StepProps) => <input ref={box} aria-label={t('rx.title')} />
