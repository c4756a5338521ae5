/**
 * Remembers that this PC itself was retired, in a file beside the records, so that it counts from the first moment of every
 * later start. The first report of it counts for good. A sale that is being recorded at that moment is finished; nothing new
 * begins.
 */

import { readFileSync } from 'node:fs'
import { DomainError } from '@corvessa/domain-core'
import {
  type DeviceRetirement,
  type EntryLog,
  fields,
  isOne,
  isText,
  isWhole,
  orNone,
} from '@corvessa/domain-core/signed'
import { failureName } from '../../shared/failure-name.ts'
import type { OwnRetirement } from '../../shared/retirements.ts'
import { openKeptFile } from '../kept-file.ts'

export type OwnRetirementKeeper = ReturnType<typeof openOwnRetirement>

export const openOwnRetirement = (file: string, deviceId: string) => {
  let own = readKept(file, deviceId)
  let isOnDisk = own !== null
  const kept = openKeptFile(file, '.partial', error => {
    isOnDisk = false
    console.error("writer: couldn't keep that this PC was retired", failureName(error))
  })
  /**
   * Writes the retirement to its file. If the disk is full, it counts for this run all the same, and is written once there is
   * room.
   */
  const keep = (): void => {
    if (!own || isOnDisk) return
    isOnDisk = true
    kept.keep(JSON.stringify(own))
  }

  const entryAt = async (log: Pick<EntryLog, 'read'>, sequence: number) =>
    (await log.read(deviceId, sequence - 1, 1)).find(entry => entry.sequence === sequence)

  /** Whether the log has the newest of this PC's entries that the cloud held when it retired it. */
  const hasHeld = async (log: Pick<EntryLog, 'read'>): Promise<boolean> =>
    own?.held != null && (await entryAt(log, own.held[0]))?.correctedTime === own.held[1]

  return {
    now: (): OwnRetirement | null => own && { at: own.at, reason: own.reason, replacedBy: own.replacedBy },

    /** Takes the cloud's statement that this PC was retired, whose signature was checked. */
    take: ({ retiredAt, reason, replacedBy, held }: DeviceRetirement): void => {
      own ??= { deviceId, at: retiredAt, reason, replacedBy, held }
      keep()
    },

    /** Whether the log lacks what the cloud held of this PC, or has something else in its place. */
    isOlderCopy: async (log: Pick<EntryLog, 'read'>): Promise<boolean> => own?.held != null && !(await hasHeld(log)),

    /**
     * How many entries of the log the cloud had when it retired this PC. If the log is an older copy, that is what it has from
     * before the newest entry that the cloud had.
     */
    heldUpTo: async (log: Pick<EntryLog, 'read'>): Promise<number> => {
      if (!own?.held) return 0
      const [sequence, at] = own.held
      if (await hasHeld(log)) return sequence
      let [from, to] = [0, sequence - 1]
      while (from < to) {
        const middle = Math.ceil((from + to) / 2)
        const entry = await entryAt(log, middle)
        if (entry && entry.correctedTime <= at) from = middle
        else to = middle - 1
      }
      return from
    },
    keep,

    /** Refuses on a retired PC. To be called before anything that only a PC in use may begin. */
    check: (): void => {
      if (own) throw new DomainError('pcRetired', 'This PC was retired: it sells and brings in nothing more.')
    },

    written: kept.written,
  }
}

type KeptRetirement = OwnRetirement & Pick<DeviceRetirement, 'deviceId' | 'held'>

const isKeptRetirement = fields<KeptRetirement>({
  deviceId: isText,
  at: isWhole,
  reason: isOne('replaced', 'lost', 'stolen', 'unused'),
  replacedBy: orNone(isText),
  held: orNone(
    (value): value is [number, number] => Array.isArray(value) && value.length === 2 && value.every(isWhole),
  ),
})

/** The retirement in the file. One of another PC doesn't count: this one was set up afresh in its place. */
const readKept = (file: string, thisPc: string): KeptRetirement | null => {
  try {
    const value: unknown = JSON.parse(readFileSync(file, 'utf8'))
    return isKeptRetirement(value) && value.deviceId === thisPc ? value : null
  } catch {
    return null // there is none, or the cloud's next word tells it again
  }
}
