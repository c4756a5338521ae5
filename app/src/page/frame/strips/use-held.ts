import { useState } from 'react'

/** What was there when the hold began, for as long as it lasts: nothing moves under somebody who is selling. */
export const useHeld = <State>(latest: State, hold: boolean): State => {
  const [shown, show] = useState(latest)
  if (hold) return shown
  if (shown !== latest) show(latest)
  return latest
}
