import { useState } from 'react'

/** Keeps showing the same state while `hold` is true, so that nothing moves on the screen of somebody who is selling. */
export const useHeld = <State>(latest: State, hold: boolean): State => {
  const [shown, show] = useState(latest)
  if (hold) return shown
  if (shown !== latest) show(latest)
  return latest
}
