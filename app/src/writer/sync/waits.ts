import type { SyncNodeOptions } from '@corvessa/sync'
import { steadyNow } from '../clock/steady-clock.ts'

type Clock = SyncNodeOptions['clock']

/** A timer that doesn't keep the process alive: it ends when main tells it to. */
export const after: Clock['after'] = (ms, then) => {
  const timer = setTimeout(then, ms).unref()
  return () => clearTimeout(timer)
}

/** A clock that goes on evenly when somebody sets the PC's clock. */
export const steadyClock: Clock = { now: steadyNow, after }

/** Timers that can be cancelled together. */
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
    /** Runs it again and again, until all are cancelled. */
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
