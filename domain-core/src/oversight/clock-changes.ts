/**
 * Records that a PC's clock was put back, or was found to differ from the true time. The PC's records keep the corrected time.
 * The owner is told, since putting a clock back is also a way to hide a sale.
 */
import type { WriteEntries } from '../log/write-entries.ts'
import { appliesNothing, entryType } from '../projections/entry-type.ts'
import { fields, isText, isWhole } from '../projections/payload-fields.ts'
import { refuse } from '../vocabulary/refusal.ts'

const CHANGES = ['setBack', 'drift'] as const
const SOURCES = ['cloud', 'own', 'hub'] as const

export interface ClockChanged {
  change: (typeof CHANGES)[number]
  source: (typeof SOURCES)[number]
  /** Milliseconds; negative for a clock set back. */
  by: number
  /** The PC only took over a change of its hub's time. The hub raises the exception itself. */
  followed?: true
}

const MINUTE_MS = 60_000

export const clockChangeEntries = {
  clockChanged: entryType<ClockChanged>({
    version: 1,
    carries: fields<{ by: number; source: string }>({ by: isWhole, source: isText }),
    needs: null,
    exception: ({ payload: { change, source, by, followed } }) =>
      followed && source === 'hub'
        ? null
        : {
            kind: change === 'setBack' ? 'clockRollback' : 'clockDrift',
            count: Math.round(by / MINUTE_MS),
            detail: source,
          },
    activity: null,
    apply: appliesNothing,
  }),
}

export const openClockChanges = ({ writeEntries }: { writeEntries: WriteEntries }) => ({
  noteClockChange: async ({ change, source, by, followed }: ClockChanged): Promise<void> => {
    const known = CHANGES.includes(change) && SOURCES.includes(source) && Number.isSafeInteger(by)
    if (!known || (followed !== undefined && (followed !== true || source !== 'hub'))) {
      refuse('invalidSetting', 'Not a clock change.')
    }
    // `followed` is left out unless it is true, as in entries written before the field existed: their hashes must hold.
    await writeEntries((_, add) => add('clockChanged', { change, by, source, ...(followed ? { followed } : {}) }))
  },
})
