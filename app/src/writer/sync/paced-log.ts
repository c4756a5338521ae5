import { nextTurn } from '@corvessa/domain-core'
import type { EntryLog, PartedLog } from '@corvessa/domain-core/signed'
import { openPace } from '../pace.ts'

/** Entries that are weeks old take many times as long as new ones, since what came after them is worked out again. */
const TAKEN_IN_AT_ONCE = { least: 5, first: 5, most: 200 }

/**
 * A log that takes entries in a few at a time, so that people can sell in between. How many, it finds by the time they take.
 */
export const pacedLog = (log: PartedLog, taken: (entries: number) => Promise<void> = async () => {}): EntryLog => {
  const pace = openPace(TAKEN_IN_AT_ONCE)
  return {
    ...log,
    receive: async entries => {
      if (await log.keep(entries)) return taken(entries.length)
      try {
        for (let at = 0; at < entries.length; ) {
          const part = entries.slice(at, at + pace.amount)
          await pace.timed(part.length, () => log.takeIn(part))
          await taken(part.length)
          await nextTurn()
          at += part.length
        }
      } finally {
        await log.workInLeft()
      }
    },
  }
}
