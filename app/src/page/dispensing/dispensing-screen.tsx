import { t } from '../../shared/texts/index.ts'
import { PlaceHead } from '../signed-in/place-head.tsx'
import type { ScreenProps } from '../signed-in/screen-props.ts'
import { DutyPeriodsView } from './duty-periods-view.tsx'

/** What was dispensed, and who was there to supervise it. So far it holds the second. */
export const DispensingScreen = ({ onGoTo }: ScreenProps) => (
  <section className="side-ground one-side">
    <PlaceHead title={t('dispensing.title')} intro={t('dispensing.viewDuty')} onGoTo={onGoTo} />
    <DutyPeriodsView />
  </section>
)
