import { t } from '../../shared/texts/index.ts'
import { Icon } from '../kit/inputs/icon.tsx'
import type { ScreenId } from './navigation.ts'

/** Stands where a screen is still to come: its name, and that nobody need look for more. */
export const ComingPlace = ({ screen }: { screen: ScreenId }) => (
  <div className="empty-place">
    <span className="badge-round">
      <Icon name="calendar" size={22} />
    </span>
    <h1>{t(`nav.screen.${screen}`)}</h1>
    <p>{t('app.coming')}</p>
  </div>
)
