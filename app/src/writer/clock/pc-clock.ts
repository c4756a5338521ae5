import { openKeptFile } from '../kept-file.ts'
import { type DeviceClockOptions, openDeviceClock } from './device-clock.ts'
import { readKeptClock } from './kept-clock.ts'
import { steadyNow } from './steady-clock.ts'

/** The clock of this PC, kept in a file from one run to the next. */
export const openPcClock = (file: string, options: Pick<DeviceClockOptions, 'provenTime' | 'changed' | 'role'>) => {
  const keptFile = openKeptFile(file, '.next', error => console.error("writer: couldn't keep the clock", error))
  const clock = openDeviceClock({
    ...options,
    raw: () => Date.now(),
    steady: steadyNow,
    kept: readKeptClock(file),
    keep: kept => keptFile.keep(JSON.stringify(kept)),
  })
  return {
    ...clock,
    close: (): Promise<void> => {
      clock.flush()
      return keptFile.written()
    },
  }
}
