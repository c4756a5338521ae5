declare global {
  /** Lets what a control waits for come, in the order in which it was asked for. */
  var arrive: () => void
  /** Lets come first what was asked for last. */
  var arriveLast: () => void
}

const awaited: (() => void)[] = []
globalThis.arrive = () => awaited.shift()?.()
globalThis.arriveLast = () => awaited.pop()?.()
export const later = () => new Promise<void>(resolve => awaited.push(resolve))
