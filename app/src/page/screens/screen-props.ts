import type { ScreenId } from './navigation.ts'
import type { Session } from './session.ts'

/** What every screen is given. */
export interface ScreenProps {
  session: Session
  onGoTo: (screen: ScreenId) => void
  /** Something has changed that a badge may count. */
  onChanged: () => void
}
