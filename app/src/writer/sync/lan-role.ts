import type { SyncNodeOptions } from '@corvessa/sync'
import type { LanRole } from '../clock/device-clock.ts'
import { after } from './waits.ts'

const ALONE_WITHOUT_WORD_MS = 120_000

/** Takes a PC for alone when nothing has told its role within a time. */
export const withAloneCap = (
  take: (role: LanRole) => void,
  clock: Pick<SyncNodeOptions['clock'], 'after'> = { after },
) => {
  const stop = clock.after(ALONE_WITHOUT_WORD_MS, () => take('alone'))
  return {
    set: (role: LanRole): void => {
      stop()
      take(role)
    },
    stop,
  }
}
