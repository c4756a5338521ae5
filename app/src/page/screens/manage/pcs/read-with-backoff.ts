const FIRST_MS = 30_000
const LONGEST_MS = 600_000

/**
 * Reads something again that a person may change in Windows: soon after, or not for hours. The wait doubles each time.
 * Coming back to the window reads at once. Answers a function that ends it.
 */
export const readWithBackoff = (read: () => void): (() => void) => {
  let gap = FIRST_MS
  let readAt = Date.now()
  let timer: ReturnType<typeof setTimeout>

  const readNow = () => {
    readAt = Date.now()
    read()
  }
  const wait = () => {
    timer = setTimeout(() => {
      if (!document.hidden) readNow()
      gap = Math.min(gap * 2, LONGEST_MS)
      wait()
    }, gap)
  }
  const lookAgain = () => {
    if (document.hidden || Date.now() - readAt < FIRST_MS) return
    clearTimeout(timer)
    readNow()
    gap = FIRST_MS
    wait()
  }

  wait()
  document.addEventListener('visibilitychange', lookAgain)
  return () => {
    clearTimeout(timer)
    document.removeEventListener('visibilitychange', lookAgain)
  }
}
