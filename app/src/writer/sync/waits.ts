import type { SyncNodeOptions } from '@corvessa/sync'
import { steadyNow } from '../clock/steady-clock.ts'

type Clock = SyncNodeOptions['clock']

/** Timers of the process. They never keep it alive: it ends when main tells it to. */
export const after: Clock['after'] = (ms, then) => {
  const timer = setTimeout(then, ms).unref()
  return () => clearTimeout(timer)
}

/** For what lasts so long: nobody's setting of the clock shortens or lengthens it. */
export const steadyClock: Clock = { now: steadyNow, after }

/** Waits that end together. */
export const openWaits = (clock: Pick<Clock, 'after'>) => {
  const cancels = new Set<() => void>()
  const wait: Clock['after'] = (ms, then) => {
    const cancelTimer = clock.after(ms, () => {
      cancels.delete(cancel)
      then()
    })
    const cancel = () => {
      cancels.delete(cancel)
      cancelTimer()
    }
    cancels.add(cancel)
    return cancel
  }
  return {
    after: wait,
    /** Again and again, until all ends. */
    every: (ms: number, run: () => void): void => {
      const next = () =>
        wait(ms, () => {
          next()
          run()
        })
      next()
    },
    cancelAll: (): void => {
      for (const cancel of [...cancels]) cancel()
    },
  }
}
