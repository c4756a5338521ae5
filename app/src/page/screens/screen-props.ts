import type { ReactNode } from 'react'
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
   * To be called when something has changed that a badge may count. Names what else may have changed: the name or the
   * permissions of the signed-in person (`session`), or the till and how the counter sells (`counter`).
   */
  onChanged: (also?: 'session' | 'counter') => void
}

/** What a screen gives the one of its views that is shown. */
export interface ViewProps extends ScreenProps {
  /** Leads to the screen's other views. */
  views: ReactNode
}

/** The same, where the view draws the screen's own head too. */
export interface HeadedViewProps extends ViewProps {
  head: ReactNode
}
