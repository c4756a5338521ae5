declare global {
  /** Lets the oldest answer come that a control waits for. */
  var arrive: () => void
  /** Lets the answer come that was asked for last. */
  var arriveLast: () => void
}

const awaited: (() => void)[] = []
globalThis.arrive = () => awaited.shift()?.()
globalThis.arriveLast = () => awaited.pop()?.()
export const later = () => new Promise<void>(resolve => awaited.push(resolve))
