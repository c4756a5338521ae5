/**
 * Records that an owner brought entries back, from a backup or from a PC's disk: who did it, and how many they were. The
 * entries themselves are checked like any others.
 */
import type { Transaction } from '../database/tables.ts'
import type { WriteEntries } from '../log/write-entries.ts'
import { appliesNothing, entryType } from '../projections/entry-type.ts'
import { isPlainId, isWholeNumber, type Unchecked } from '../vocabulary/checks.ts'
import { isOneOf } from '../vocabulary/lists.ts'
import { refuse } from '../vocabulary/refusal.ts'

const SOURCES = ['backup', 'disk'] as const

export interface EntriesRecovered {
  source: (typeof SOURCES)[number]
  /** The PC whose entries were brought back, when they were all of one PC. */
  deviceId: string | null
  read: number
  added: number
  by: string
}

const isRecovery = (value: unknown): boolean => {
  const { source, deviceId, read, added, by }: Unchecked<EntriesRecovered> = value ?? {}
  return (
    isOneOf(SOURCES, source) &&
    (deviceId === null || isPlainId(deviceId)) &&
    isWholeNumber(read, 0) &&
    isWholeNumber(added, 0) &&
    added <= read &&
    isPlainId(by)
  )
}

export const recoveryEntries = {
  entriesRecovered: entryType<EntriesRecovered>({
    version: 1,
    carries: isRecovery,
    needs: 'owner',
    activity: ({ by, deviceId, source }) => ({
      activityType: 'settings',
      staffMemberId: by,
      subject: deviceId,
      note: source,
    }),
    apply: appliesNothing,
  }),
}

export const openRecoveries = (deps: {
  writeEntries: WriteEntries
  isOwner: (trx: Transaction, staffMemberId: string) => Promise<boolean>
}) => ({
  recordRecovery: (recovery: EntriesRecovered): Promise<void> =>
    deps.writeEntries(async (trx, add) => {
      const { source, deviceId, read, added, by } = recovery
      if (!(await deps.isOwner(trx, by))) refuse('notPermitted', 'Only an Owner brings records back.')
      const recorded = { source, deviceId, read, added, by }
      if (!isRecovery(recorded)) refuse('malformedEntry', "That isn't a recovery this PC can record.")
      await add('entriesRecovered', recorded)
    }),
})
