import { useRef } from 'react'
import { useWindowKeys } from '../keys/use-window-keys.ts'

/** Whoever presses twice so quickly wants one paper, though the first may have printed in between. */
const ONE_PRESS_MS = 500

/** `isCopy`: one has printed already. */
export const useF7Print = (print: () => void, isCopy: boolean): void => {
  const pressedAt = useRef(Number.NEGATIVE_INFINITY)
  useWindowKeys(event => {
    if (event.key !== 'F7' || event.ctrlKey || event.altKey || event.metaKey) return
    event.preventDefault()
    const isSecond = event.timeStamp - pressedAt.current < ONE_PRESS_MS
    pressedAt.current = event.timeStamp
    if (!(isSecond && isCopy)) print()
  })
}
