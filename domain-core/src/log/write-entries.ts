import type { Db, Transaction } from '../database/tables.ts'
import type { ProjectionEngine } from '../projections/engine.ts'
import { type EntryTypeName, entryTypesByName, type PayloadOf } from '../projections/entry-types.ts'
import { replacedNow } from '../projections/standing-changes.ts'
import { type AppendDeps, appendEntry } from './append.ts'
import type { Entry } from './entry.ts'
import { heldHeads } from './reads.ts'

/**
 * The one way in which anything is recorded: a transaction in which each entry is added to this PC's chain and its rows
 * follow at once. What throws in it takes every entry of it back.
 */
export type WriteEntries = <T>(work: (trx: Transaction, add: Add) => Promise<T>) => Promise<T>
export type Add = <T extends EntryTypeName>(type: T, payload: PayloadOf<T>) => Promise<void>

/** The same, for whoever needs to name the entries it wrote. */
export type WriteEntriesWithIds = <T>(work: (trx: Transaction, add: AddWithId) => Promise<T>) => Promise<T>
export type AddWithId = <T extends EntryTypeName>(type: T, payload: PayloadOf<T>) => Promise<string>

/** Watches that this PC adds to its own newest entry, and not to an older copy of its data. */
export interface OwnEntriesWatch {
  ready(): Promise<void>
  /** Throws while nothing may be recorded here. */
  check(): void
  written?(sequence: number): void
}

export interface WriteEntriesDeps extends AppendDeps {
  db: Db
  ownEntries?: OwnEntriesWatch
  engine: ProjectionEngine
  /** Looks at every entry that joins the log, before it is projected. */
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
        // A change tells what its maker had seen or what it replaces, the same command's earlier entries included.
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
