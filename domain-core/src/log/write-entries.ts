import type { Db, Transaction } from '../database/tables.ts'
import type { ProjectionEngine } from '../projections/engine.ts'
import { type EntryTypeName, entryTypesByName, type PayloadOf } from '../projections/entry-types.ts'
import { replacedNow } from '../projections/standing-changes.ts'
import { type AppendDeps, appendEntry } from './append.ts'
import type { Entry } from './entry.ts'
import { heldHeads } from './reads.ts'

/**
 * The one way to record anything: a transaction in which each entry is added to this PC's chain, and its rows are written at
 * once. If the work throws, nothing of it is recorded.
 *
 *   await writeEntries(async (trx, add) => {
 *     await add('pcNamed', { deviceId, name, by })
 *   })
 */
export type WriteEntries = <T>(work: (trx: Transaction, add: Add) => Promise<T>) => Promise<T>
export type Add = <T extends EntryTypeName>(type: T, payload: PayloadOf<T>) => Promise<void>

/** The same, for work that needs the ids of its entries. */
export type WriteEntriesWithIds = <T>(work: (trx: Transaction, add: AddWithId) => Promise<T>) => Promise<T>
export type AddWithId = <T extends EntryTypeName>(type: T, payload: PayloadOf<T>) => Promise<string>

/**
 * Stops this PC from recording when its data is an older copy, as one put back from a backup: it would make a second entry
 * at a place that has one.
 */
export interface OwnEntriesWatch {
  ready(): Promise<void>
  /** Throws while nothing may be recorded. */
  check(): void
  written?(sequence: number): void
}

export interface WriteEntriesDeps extends AppendDeps {
  db: Db
  ownEntries?: OwnEntriesWatch
  engine: ProjectionEngine
  /** Called for each entry that is added to the log, before it is projected. */
  noteJoined: (trx: Transaction, entry: Entry) => Promise<void>
}

export const openWriteEntries = (deps: WriteEntriesDeps) => {
  const { db, ownEntries, engine, noteJoined } = deps

  const writeEntriesWithIds: WriteEntriesWithIds = async work => {
    await ownEntries?.ready()
    let written = 0
    const done = await db.transaction().execute(trx =>
      work(trx, async (type, payload) => {
        ownEntries?.check()
        const { version, settings, changes } = entryTypesByName.get(type)!
        const subject = changes?.subject(payload as never)
        // Settings tell what this PC had heard of, `changes` what they replace. Both include earlier entries of the same
        // command.
        const complete = Object.assign(
          {},
          payload,
          settings && { seen: await heldHeads(trx) },
          subject && { replaces: await replacedNow(trx, subject) },
        )
        const entry = await appendEntry(trx, deps, { type, version, payload: complete })
        await noteJoined(trx, entry)
        await engine.noteLogged(trx, entry)
        await engine.applyEntry(trx, entry)
        written = entry.sequence
        return entry.id
      }),
    )
    if (written > 0) {
      ownEntries?.written?.(written)
      await engine.laterWork.afterRecording(db)
    }
    return done
  }

  const writeEntries: WriteEntries = work =>
    writeEntriesWithIds((trx, add) => work(trx, async (type, payload) => void (await add(type, payload))))

  return { writeEntries, writeEntriesWithIds }
}
