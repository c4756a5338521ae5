/**
 * That this PC itself was retired: kept beside the records, so that it stands from the first moment of every later start.
 * The first word of it stands for good. What is being sold at that moment is still recorded; nothing new begins.
 */
import { readFileSync } from 'node:fs'
import { DomainError } from '@corvessa/domain-core'
import { type DeviceRetirement, fields, isOne, isText, isWhole, orNone } from '@corvessa/domain-core/signed'
import type { OwnRetirement } from '../../shared/retirements.ts'
import { openKeptFile } from '../kept-file.ts'

export type OwnRetirementKeeper = ReturnType<typeof openOwnRetirement>

export const openOwnRetirement = (file: string, deviceId: string) => {
  let own = readOwnRetirement(file, deviceId)
  let isOnDisk = own !== null
  const kept = openKeptFile(file, '.partial', error => {
    isOnDisk = false
    console.error("writer: couldn't keep that this PC was retired", error instanceof Error ? error.name : typeof error)
  })
  /** The disk may be full: it holds for this run all the same, and is written once there is room. */
  const keep = (): void => {
    if (!own || isOnDisk) return
    isOnDisk = true
    kept.keep(JSON.stringify({ deviceId, ...own }))
  }

  return {
    now: (): OwnRetirement | null => own,

    /** The cloud's word of it has been checked. */
    take: ({ retiredAt, reason, replacedBy }: Pick<DeviceRetirement, 'retiredAt' | 'reason' | 'replacedBy'>): void => {
      own ??= { at: retiredAt, reason, replacedBy }
      keep()
    },
    keep,

    /** Before anything that only a PC of the pharmacy begins. */
    check: (): void => {
      if (own) throw new DomainError('pcRetired', 'This PC was retired: it sells and brings in nothing more.')
    },

    written: kept.written,
  }
}

interface KeptRetirement extends OwnRetirement {
  deviceId: string
}

const isKeptRetirement = fields<KeptRetirement>({
  deviceId: isText,
  at: isWhole,
  reason: isOne('replaced', 'lost', 'stolen', 'unused'),
  replacedBy: orNone(isText),
})

/** That of another PC says nothing: this one was set up afresh in its place. */
const readOwnRetirement = (file: string, thisPc: string): OwnRetirement | null => {
  try {
    const value: unknown = JSON.parse(readFileSync(file, 'utf8'))
    if (!isKeptRetirement(value) || value.deviceId !== thisPc) return null
    const { at, reason, replacedBy } = value
    return { at, reason, replacedBy }
  } catch {
    return null // there is none, or the cloud's next word tells it again
  }
}
