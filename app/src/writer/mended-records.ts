/**
 * Makes records anew of which a part is damaged.
 *
 * 1. Whatever meets the damage leaves a note, and the next start heeds it. Most of the records are worked out from the log, and
 *    can be again: the rest is copied into a new file, and the core works them out there, as after an update.
 * 2. The log is copied whole or not at all. So this PC's own chain goes on exactly where it was.
 * 3. If it can't be copied, the records stay as they are: the PC may still sell with them. Only when it couldn't even start do
 *    they make room, to come back from the cloud and the other PCs. Until the PC's own are back, its mark keeps it from recording.
 * 4. The damaged file stays, under another name: it may hold what nobody else has.
 */
import { existsSync, linkSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { copyRecorded } from '@corvessa/domain-core'
import { failureName } from '../shared/failure-name.ts'
import type { OpenMessage } from '../shared/writer-messages.ts'
import { keepRoomForSelling } from './backups/room-for-selling.ts'
import { openEncryptedDatabase } from './encrypted-database.ts'
import { nameAside, putAside } from './found-records.ts'
import { markKeyOf, readMark } from './own-chain/chain-mark.ts'
import { isDamaged } from './why-not-opened.ts'

/** Windows may still be scanning what was written there. */
const WHOLE_FOLDER = { recursive: true, force: true, maxRetries: 10 }

type MendingDeps = Pick<OpenMessage, 'file' | 'secrets' | 'chainMarkFile'>

const noteOf = (file: string) => path.join(path.dirname(file), 'records-damaged')

/** Has the next start make the records anew, if the error comes from damage. */
export const noteDamage = (file: string, error: unknown, met: 'atStart' | 'later'): void => {
  if (!isDamaged(error)) return
  try {
    writeFileSync(noteOf(file), met)
  } catch (failure) {
    console.error("writer: couldn't note that the records are damaged", failureName(failure))
  }
}

export const mendRecords = async ({ file, secrets, chainMarkFile }: MendingDeps): Promise<void> => {
  if (!existsSync(noteOf(file))) return
  const { databaseKey, identity } = secrets
  const scratch = path.join(path.dirname(file), 'mending')
  const made = path.join(scratch, 'pharmacy.db')
  try {
    rmSync(scratch, WHOLE_FOLDER)
    mkdirSync(scratch)
    await keepRoomForSelling(scratch, statSync(file).size)
    copy(file, databaseKey, made)
    // For a moment the old file has both names, so that there are records whenever the program ends.
    linkSync(file, nameAside(file))
    renameSync(made, file)
    console.log('writer: the records were damaged, and are worked out anew')
  } catch (error) {
    console.error("writer: couldn't copy damaged records", failureName(error))
    const couldStart = readFileSync(noteOf(file), 'utf8') !== 'atStart'
    const { head } = readMark(chainMarkFile, markKeyOf(databaseKey, identity.id), identity.id)
    if (isDamaged(error) && !couldStart && head) putAside(file)
  }
  rmSync(scratch, WHOLE_FOLDER)
  rmSync(noteOf(file)) // whoever meets the damage again leaves another one
}

const copy = (file: string, hexKey: string, to: string): void => {
  const database = openEncryptedDatabase(file, hexKey)
  try {
    database.prepare('attach ? as made').run(to) // under the same key
    copyRecorded(database, 'made')
    // A write-ahead log that stayed behind would be taken for the new file's.
    database.pragma('journal_mode = delete')
  } finally {
    database.close()
  }
}
