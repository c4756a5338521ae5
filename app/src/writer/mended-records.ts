/**
 * Makes records anew of which a part is damaged.
 *
 * 1. Whatever meets the damage leaves a note, and the next start heeds it. Most of the records are worked out from the log, and
 *    can be again: the rest is copied into a new file, and the core works them out there, as after an update.
 * 2. If a part of the log itself can't be read, its entries are taken from the backups that updates have left. Newer ones may
 *    still be missing: then the records stay as they are for as long as the PC can sell with them, and aren't copied a second
 *    time. When it can't, the copy takes their place without the entries that are missing, which come back from the cloud and
 *    the other PCs. The PC's mark says how far its own chain had come: before it has come as far again, this PC records nothing.
 * 3. The copy takes the records' place once it is whole on the disk. If the program ends before that, nothing has changed; if it
 *    ends between the two renamings, the next start does the second one.
 * 4. The old file stays, under another name, until the log has all of its entries.
 * 5. If the disk has no room for the copy, one start says how much is needed. The next one opens the records as they are.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statfsSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'
import { type CoreDeps, copyRecorded, isDamaged, nextTurn, type RecordedCopy } from '@corvessa/domain-core'
import { type Entry, entryIdOf } from '@corvessa/domain-core/signed'
import type { Database } from 'better-sqlite3-multiple-ciphers'
import { DAMAGE_NOTE, UPDATE_BACKUPS } from '../shared/database-files.ts'
import { failureName } from '../shared/failure-name.ts'
import { LEFT_FOR_SELLING } from '../shared/room-for-selling.ts'
import type { OpenMessage } from '../shared/writer-messages.ts'
import { openBackupFile } from './backups/backup-file.ts'
import { headsIn } from './backups/old-disk.ts'
import { openDamagedDatabase } from './encrypted-database.ts'
import { markKeyOf, NO_MARK, readMark, sealMark } from './own-chain/chain-mark.ts'
import { copyOf, putAside, removeCopy } from './put-aside.ts'
import { writeWhole } from './whole-file.ts'
import { NoRoomToMend } from './why-not-opened.ts'

type Note = 'canSell' | 'canNotSell' | 'toldOfRoom' | 'logIsDamaged'
type Mending = Pick<OpenMessage, 'file' | 'secrets' | 'chainMarkFile'>

const PAGE = 4096
/** Since the last sale there are hardly ever as many. */
const NEWEST_ENTRIES = 1000

const noteOf = (file: string) => file + DAMAGE_NOTE

/** Has the next start make the records anew, if the error comes from damage. */
export const noteDamage = (file: string, error: unknown, note: 'canSell' | 'canNotSell'): void => {
  if (!isDamaged(error)) return
  try {
    if (note === 'canNotSell' || !existsSync(noteOf(file))) writeFileSync(noteOf(file), note)
  } catch (failure) {
    console.error("writer: couldn't note that the records are damaged", failureName(failure))
  }
}

/**
 * After a power cut, a cheap disk may have kept the newest entries, but not all indexes that find them. They would seem lost, and
 * be recorded a second time when another PC sends them. Or the next sale would get the number of an earlier one, and fail. An
 * index may also name entries that are gone, and so keep them from being taken in again.
 */
export const refuseLostEntries = (database: Database): void => {
  const indexes = database
    .prepare<[], { name: string; sql: string | null; isSame: string }>(`
      select name, sql,
        (select group_concat('held.' || name || ' is newest.' || name, ' and ') from pragma_index_info(made.name)) as isSame
      from sqlite_master as made where type = 'index' and tbl_name = 'entries'`)
    .all()
  if (indexes.length === 0) return // the core makes the table
  const lacksNewest = indexes.some(({ name, sql, isSame }) => {
    const belongs = sql?.split(' where ')[1] ?? 'true'
    const lost = database.prepare(`
      select 1 from entries as newest not indexed
      where rowid > (select max(rowid) from entries not indexed) - ${NEWEST_ENTRIES} and ${belongs}
        and not exists (select 1 from entries as held indexed by ${name} where ${belongs} and ${isSame})
      order by rowid desc limit 1`)
    return unlessDamaged(() => lost.get()) // people may be able to sell without what can't be read
  })
  const withId = database.prepare('select 1 from entries where id = ?')
  const namesGone = () =>
    headsIn(database).some(({ deviceId, sequence }) => withId.get(entryIdOf(String(deviceId), sequence + 1)))
  if (lacksNewest || unlessDamaged(namesGone)) {
    throw Object.assign(new Error('The indexes of the log differ.'), { code: 'SQLITE_CORRUPT_INDEX' })
  }
}

export const mendRecords = async (mending: Mending & Pick<CoreDeps, 'noteWorkedOut'>): Promise<void> => {
  const { file, secrets, noteWorkedOut } = mending
  const made = copyOf(file)
  if (!existsSync(file) && existsSync(made)) renameSync(made, file)
  if (!existsSync(file) || !existsSync(noteOf(file))) return
  const note = readFileSync(noteOf(file), 'utf8') as Note
  if (note === 'logIsDamaged' || !hasRoom(file, note)) return
  // After years of trade the copying takes half a minute, and then all is worked out: the person at the counter sees that now.
  // How many entries there are isn't known yet: the file's pages stand for them.
  noteWorkedOut?.(0, statSync(file).size / PAGE)
  await nextTurn()
  // As long as it is open, no second copy of the program gets as far as this.
  const database = unlessDamaged(() => openDamagedDatabase(file, secrets.databaseKey))
  try {
    const { isWhole, ownEnd } = await copyInto(made, database, mending)
    // The backups alone don't say how far this PC has come since.
    const takesPlace = isWhole || (note === 'canNotSell' && (await markEnd(database ? ownEnd : 0, mending)))
    if (takesPlace) giveWay(file, made)
    else writeFileSync(noteOf(file), 'logIsDamaged')
    console.log(`writer: the records were damaged, and ${takesPlace ? 'are made anew' : 'stay: their log is, too'}`)
  } catch (error) {
    console.error("writer: couldn't make damaged records anew", failureName(error))
    if (!existsSync(file)) throw error // the next start does the second renaming
    rmSync(noteOf(file), { force: true })
    removeCopy(file)
  }
}

/** The damaged records take their note along. */
const giveWay = (file: string, made: string): void => {
  const aside = putAside(file)
  try {
    renameSync(made, file)
  } catch (error) {
    renameSync(aside, file) // Windows may refuse the one and not the other
    throw error
  }
}

/** Answers whether there is room for a copy. Throws when the person at the counter has to be told that there is none. */
const hasRoom = (file: string, note: Note): boolean => {
  const { bavail, bsize } = statfsSync(path.dirname(file))
  const unfinished = statSync(copyOf(file), { throwIfNoEntry: false })?.size ?? 0 // makes room for the next copy
  const missing = statSync(file).size + LEFT_FOR_SELLING - unfinished - bavail * bsize
  if (missing <= 0) return true
  if (note === 'toldOfRoom') return false
  writeFileSync(noteOf(file), 'toldOfRoom')
  throw new NoRoomToMend(missing)
}

/** If nothing of the damaged records can be read, an empty database stands for them: then all comes from the backups. */
const copyInto = async (made: string, damaged: Database | null, mending: Mending): Promise<RecordedCopy> => {
  const { file, secrets } = mending
  let database = damaged
  try {
    removeCopy(file)
    mkdirSync(path.dirname(made))
    database ??= openDamagedDatabase(`${made}-empty`, secrets.databaseKey)
    database.prepare('attach ? as made').run(made) // under the same key
    const copied = await copyRecorded(database, 'made', secrets.identity.id, () => keptBeforeUpdates(mending))
    // A write-ahead log that stayed behind would be taken for the new file's.
    database.pragma('journal_mode = delete')
    return copied
  } finally {
    database?.close()
  }
}

/** All entries in the backups that updates have left. The newest backup, which has most, comes first. */
async function* keptBeforeUpdates({ file, secrets }: Mending): AsyncGenerator<Entry[]> {
  const { identity, databaseKey: pharmacyKey } = secrets
  const folder = path.join(path.dirname(file), UPDATE_BACKUPS)
  for (const name of namesIn(folder).sort().reverse()) {
    try {
      const { batches } = await openBackupFile(path.join(folder, name), { ...identity, pharmacyKey })
      yield* batches as AsyncIterable<Entry[]>
    } catch (error) {
      console.error("writer: couldn't read a backup", failureName(error)) // another one may do
    }
  }
}

/** None when there is no such folder, or when the disk doesn't give it back. */
const namesIn = (folder: string): string[] => {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

/**
 * Has this PC wait for its own entries up to the newest one, if it has recorded any. Answers false if nobody knows any more which
 * that was.
 */
const markEnd = async (ownEnd: number, { secrets, chainMarkFile }: Mending): Promise<boolean> => {
  const { databaseKey, identity, registered } = secrets
  const key = markKeyOf(databaseKey, identity.id)
  const mark = readMark(chainMarkFile, key, identity.id)
  const sequence = Math.max(ownEnd, mark.head?.sequence ?? 0, mark.owed?.sequence ?? 0)
  if (!registered) return false
  if (sequence === 0) return mark !== NO_MARK
  const sealed = sealMark(JSON.stringify({ ...mark, owed: { sequence, hash: null, by: 'mark' } }), key, identity.id)
  mkdirSync(path.dirname(chainMarkFile), { recursive: true })
  await writeWhole(chainMarkFile, '.partial', append => append(sealed))
  return true
}

const unlessDamaged = <T>(read: () => T): T | null => {
  try {
    return read()
  } catch (error) {
    if (isDamaged(error)) return null
    throw error
  }
}
