declare global {
  /** Lets what a control waits for come, in the order in which it was asked for. */
  var arrive: () => void
}

const awaited: (() => void)[] = []
globalThis.arrive = () => awaited.shift()?.()
export const later = () => new Promise<void>(resolve => awaited.push(resolve))
