import type { Left } from '../kit/reads/screen-memory.ts'
import type { BadgeCounts, ScreenId } from './navigation.ts'
import type { Session } from './session.ts'

/** The props of every screen. */
export interface ScreenProps {
  session: Session
  /** The counts of the badges; 0 for screens that this person can't open. */
  counts: BadgeCounts
  /** Opens another screen, as `leave` says: `onGoTo('counts', leave(COUNTS_VIEW, 'opening'))`. */
  onGoTo: (screen: ScreenId, ...left: Left[]) => void
  /**
   * Something has changed that a badge may count. It may have changed more: what the signed-in person is called or may do
   * (`session`), or the till and how the counter sells (`counter`).
   */
  onChanged: (also?: 'session' | 'counter') => void
}
