import type { EntryLog } from '@corvessa/domain-core/signed'
import { nextTurn, openPace } from '../pace.ts'

/** Entries that are weeks old take many times as long as new ones: what has happened since is worked out again. */
const TAKEN_IN_AT_ONCE = { least: 5, first: 10, most: 200 }

/** The log, which takes in no more at once than whoever sells can wait for. They go first after each part. */
export const pacedLog = (log: EntryLog, taken: (entries: number) => Promise<void> = async () => {}): EntryLog => {
  const pace = openPace(TAKEN_IN_AT_ONCE)
  return {
    ...log,
    receive: async entries => {
      for (let at = 0; at < entries.length; ) {
        const part = entries.slice(at, at + pace.amount)
        await pace.timed(part.length, () => log.receive(part))
        await taken(part.length)
        await nextTurn()
        at += part.length
      }
    },
  }
}
