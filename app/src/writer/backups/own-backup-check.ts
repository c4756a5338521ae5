import { createHash } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { type Entry, entryIdOf, isEnvelope } from '@corvessa/domain-core/signed'
import { hashedText } from '@corvessa/sync'
import { openBackupFile, type Pharmacy } from './backup-file.ts'
import { RecoveryRefused } from './reading.ts'

/**
 * Proves that a backup is a whole and faithful copy of the log that it was just made from. No signature is checked: the log
 * did that when it took the entries in, and each follows by its hash from there.
 */
export const checkOwnBackup = async (
  file: string,
  pharmacy: Pharmacy,
  /** The hash that the log holds there. */
  hashAt: (deviceId: string, sequence: number) => Promise<string | null>,
) => {
  const reading = await openBackupFile(file, pharmacy)
  const newest = new Map<string, Entry>()
  let entries = 0
  let sales = 0
  for await (const batch of reading.batches) {
    for (const entry of batch) {
      if (
        !isEnvelope(entry) ||
        entry.pharmacyId !== pharmacy.pharmacyId ||
        !follows(entry, newest.get(entry.deviceId))
      ) {
        throw new RecoveryRefused('incomplete')
      }
      newest.set(entry.deviceId, entry)
      entries++
      if (entry.type === 'sale') sales++
    }
    await nextTurn() // whoever sells goes first
  }
  if (entries !== reading.total) throw new RecoveryRefused('incomplete')
  for (const { deviceId, sequence, hash } of newest.values()) {
    if ((await hashAt(deviceId, sequence)) !== hash) throw new RecoveryRefused('incomplete')
  }
  return { entries, sales }
}

const follows = (entry: Entry, before: Entry | undefined): boolean =>
  entry.id === entryIdOf(entry.deviceId, entry.sequence) &&
  entry.sequence === (before?.sequence ?? 0) + 1 &&
  entry.previousHash === (before?.hash ?? null) &&
  entry.order >= (before?.order ?? entry.order) &&
  entry.hash === createHash('sha256').update(hashedText(entry)).digest('hex')
