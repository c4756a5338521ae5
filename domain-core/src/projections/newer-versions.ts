import type { Db, Transaction } from '../database/tables.ts'
import type { Entry } from '../log/entry.ts'
import { flagDerived, flagPosition } from '../oversight/exceptions.ts'

/**
 * Flags an entry that a newer version of the program recorded on another PC. It is kept, and applied once this PC has that
 * version too. There is one flag for each PC and entry type, with the number of entries and their versions.
 */
export const flagNewerVersion = async (trx: Transaction, entry: Entry, position: string): Promise<void> => {
  const id = `${FLAGS}${entry.deviceId}:${entry.type}`
  const flag = await trx
    .selectFrom('exceptions')
    .select(['count', 'detail', 'position'])
    .where('entry_id', '=', id)
    .executeTakeFirst()
  if (!flag) {
    const detail = String(entry.version)
    await flagDerived(trx, id, entry, position, { kind: 'newerVersion', subject: entry.type, detail, count: 1 })
    return
  }
  const { lowest, highest } = versionsOf(flag.detail)
  const at = flagPosition(position, id)
  await trx
    .updateTable('exceptions')
    .set({
      count: (flag.count ?? 0) + 1,
      detail: versionsText(Math.min(lowest, entry.version), Math.max(highest, entry.version)),
      ...(at < flag.position ? { at: entry.correctedTime, position: at } : {}),
    })
    .where('entry_id', '=', id)
    .execute()
}

/**
 * Whether this version of the program knows entries that an earlier one could only keep: then everything is worked out anew.
 */
export const holdsNewlyKnownEntries = async (
  db: Db,
  knownVersion: (type: string) => number | null,
): Promise<boolean> => {
  const flags = await db
    .selectFrom('exceptions')
    .select(['subject', 'detail'])
    .where('entry_id', '>=', FLAGS)
    .where('entry_id', '<', AFTER_FLAGS)
    .execute()
  return flags.some(({ subject, detail }) => {
    const known = knownVersion(subject ?? '')
    return known !== null && known >= versionsOf(detail).lowest
  })
}

/** The flags' ids begin with this, so they are found without reading all exceptions. */
const FLAGS = 'newer:'
const AFTER_FLAGS = 'newer;'

const TO = '–'

const versionsOf = (detail: string | null): { lowest: number; highest: number } => {
  const [lowest = '', highest = lowest] = (detail ?? '').split(TO)
  return { lowest: Number(lowest), highest: Number(highest) }
}

const versionsText = (lowest: number, highest: number): string =>
  lowest === highest ? String(lowest) : `${lowest}${TO}${highest}`
