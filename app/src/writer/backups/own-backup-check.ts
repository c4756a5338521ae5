import { createHash } from 'node:crypto'
import { type Entry, entryIdOf, isEnvelope } from '@corvessa/domain-core/signed'
import { hashedText } from '@corvessa/sync'
import { openBackupFile, type Pharmacy } from './backup-file.ts'
import type { Proven } from './proving.ts'
import { RecoveryRefused } from './reading.ts'

/**
 * Proves that a backup, which was just made from the log, is whole, and that its entries follow each other. If the log also has
 * the newest entry of each PC that is answered here, the backup is a faithful copy. No signature is checked: the log did that
 * when it took the entries in.
 */
export const readOwnBackup = async (file: string, pharmacy: Pharmacy): Promise<Proven> => {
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
  }
  if (entries !== reading.total) throw new RecoveryRefused('incomplete')
  const tops = [...newest.values()].map(({ deviceId, sequence, hash }) => ({ deviceId, sequence, hash }))
  return { entries, sales, newest: tops }
}

const follows = (entry: Entry, before: Entry | undefined): boolean =>
  entry.id === entryIdOf(entry.deviceId, entry.sequence) &&
  entry.sequence === (before?.sequence ?? 0) + 1 &&
  entry.previousHash === (before?.hash ?? null) &&
  entry.order >= (before?.order ?? entry.order) &&
  entry.hash === createHash('sha256').update(hashedText(entry)).digest('hex')
