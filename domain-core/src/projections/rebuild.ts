import { ANALYTICS_TIME_ZONE_META } from '../analytics/analytics-day.ts'
import { reapplyContributionPages } from '../catalogue/contribution-pages.ts'
import { dialectOf } from '../database/dialect.ts'
import { whileFilling } from '../database/filling.ts'
import { inTransaction } from '../database/in-transaction.ts'
import { planAnew } from '../database/prepared.ts'
import {
  createFilledWordIndexes,
  createProjections,
  createUnindexedProjections,
  dropProjections,
  type MadeIndexes,
  projectionIndexes,
  renewIndexes,
} from '../database/schema.ts'
import { tableDdl } from '../database/table.ts'
import { type Db, projectionTables, type Transaction } from '../database/tables.ts'
import { nextTurn } from '../database/turns.ts'
import { readMeta, writeMeta } from '../log/core-meta.ts'
import type { Entry } from '../log/entry.ts'
import { type LogPlace, readTops, runsInOrder } from '../log/reads.ts'
import { leaveNoCosts } from './costs-later.ts'
import { nothingDeferred } from './deferred.ts'
import type { ProjectionEngine } from './engine.ts'
import { awaitNoMore, awaitsEntries, leaveNoneKept } from './joining.ts'
import { leaveNoLines } from './lines-later.ts'
import { holdsNewlyKnownEntries } from './newer-versions.ts'

/**
 * Raise it whenever the same entries would now become other rows: the next start then works all rows out anew from the log.
 * It does so by itself when a table has another shape. A changed index alone is made anew, which takes a moment instead of
 * minutes.
 */
const PROJECTIONS_VERSION = '59'

export const VERSION_META = 'projectionsVersion'
const INDEXES_META = 'projectionIndexes'

/** Has the next start work everything out anew. */
export const rebuildAtNextStart = (trx: Transaction): Promise<void> => writeMeta(trx, VERSION_META, 'due')

/**
 * Told how many of how many steps are done. Answers true to have that much saved soon: if the program ends, the next start
 * goes on from there. Saving takes time, so not always.
 */
export type NoteWorkedOut = (done: number, of: number) => boolean

/**
 * Dropping the old tables takes about as long as working out this part of the entries, and so does making the word indexes.
 */
const BESIDE_ENTRIES = 1 / 20

/**
 * How many entries are projected before the stock that they moved is worked out. With more, its rows would have to be read
 * from the disk again; with fewer, the same stock items would be worked out more often.
 */
const PART = 20_000

/** How many entries are projected, and the last of them. */
interface Filled {
  done: number
  upTo: LogPlace | null
}

const NOTHING_FILLED: Filled = { done: 0, upTo: null }

/** Drops every projection and fills it again, inside the caller's transaction. */
export const replayLog = async (trx: Transaction, engine: ProjectionEngine): Promise<void> => {
  await dropProjections(trx)
  await createUnindexedProjections(trx)
  for (let filled: Filled | null = NOTHING_FILLED; filled; ) filled = await fillPart(trx, engine, filled, () => {})
}

/** Projects the next part of the log. Answers how far it has come; null at the end. */
const fillPart = async (
  trx: Transaction,
  engine: ProjectionEngine,
  { done: before, upTo }: Filled,
  note: (done: number) => void,
): Promise<Filled | null> => {
  const deferred = nothingDeferred(true)
  const isAwaitingMore = await awaitsEntries(trx)
  let last: Entry | undefined
  let done = before
  for await (const run of isAwaitingMore ? [] : runsInOrder(trx, upTo)) {
    await planAnew(trx)
    await engine.projectLogged(trx, run, deferred)
    last = run.at(-1)!
    done += run.length
    note(done)
    // A message that asks the program to end is read here.
    await nextTurn()
    if (done - before >= PART) break
  }
  if (last) {
    await engine.recomputeDeferred(trx, deferred, last)
    const { order, deviceId, sequence } = last
    if (done - before >= PART) return { done, upTo: { order, deviceId, sequence } }
  }
  await leaveNoLines(trx)
  await leaveNoCosts(trx)
  if (!isAwaitingMore) await leaveNoneKept(trx)
  await reapplyContributionPages(trx)
  await createFilledWordIndexes(trx)
  return null
}

export const rebuildProjections = (db: Db, engine: ProjectionEngine): Promise<void> =>
  db.transaction().execute(trx => replayLog(trx, engine))

/**
 * At the start: works all rows out anew if an earlier version of the program, another time zone or entries that were unknown
 * then call for it. After years of trade that takes minutes. If the program ends meanwhile, the next start goes on from what
 * was saved.
 */
export const openProjections = async (
  db: Db,
  engine: ProjectionEngine,
  timeZone: string,
  hash: (text: string) => string,
  note: NoteWorkedOut = () => false,
): Promise<void> => {
  const shapes = projectionTables.flatMap(made => ('of' in made ? [] : tableDdl(made, 'sqlite')))
  const version = `${PROJECTIONS_VERSION} ${hash(shapes.join())}`
  const held = await readMeta(db, VERSION_META)
  const upToDate = held === version && (await readMeta(db, ANALYTICS_TIME_ZONE_META)) === timeZone
  const indexes = JSON.stringify(projectionIndexes(db))
  if (upToDate) {
    await updateIndexes(db, indexes)
    if (!(await holdsNewlyKnownEntries(db, engine.knownVersion))) return engine.laterWork.atOpening(db)
  }
  // Begins the version's text while the tables are being filled. Another version, time zone or set of indexes has another
  // hash, and so begins anew.
  const filling = `filling ${hash([version, timeZone, indexes].join())} `
  let filled: Filled | null = null
  if (held?.startsWith(filling) && !(await holdsNewlyKnownEntries(db, engine.knownVersion))) {
    filled = JSON.parse(held.slice(filling.length))
  }
  const entries = (await awaitsEntries(db)) ? 0 : (await readTops(db)).reduce((sum, { sequence }) => sum + sequence, 0)
  const beside = Math.ceil(entries * BESIDE_ENTRIES)
  const noteWay = (done: number) => note(done, beside + entries + beside)
  noteWay(filled ? beside + filled.done : 0)
  await nextTurn()
  if (!filled) {
    filled = NOTHING_FILLED
    // On SQLite this is a transaction of its own, so that the room of the old tables can be filled again; nobody reads them
    // meanwhile. On PostgreSQL others may read them, so the whole opening is one transaction.
    await inTransaction(db, async trx => {
      await dropProjections(trx, part => {
        noteWay(Math.floor(part * beside))
        return nextTurn()
      })
      await createUnindexedProjections(trx)
      await writeMeta(trx, ANALYTICS_TIME_ZONE_META, timeZone)
      // If filling fails and the program goes on, new entries are written into half-filled tables: then the next start must
      // begin anew, not go on from here.
      await rebuildAtNextStart(trx)
    })
  }
  const fillOn = (from: Filled) =>
    inTransaction(db, async trx => {
      let next: Filled | null = from
      let isDue = false
      const noteDone = (done: number) => {
        isDue = noteWay(beside + done) || isDue
      }
      while (next && !isDue) next = await fillPart(trx, engine, next, noteDone)
      if (!next) await writeMeta(trx, INDEXES_META, indexes)
      await writeMeta(trx, VERSION_META, next ? filling + JSON.stringify(next) : version)
      return next
    })
  await whileFilling(db, async () => {
    while (filled) filled = await fillOn(filled)
  })
}

/**
 * Works out the entries that a joining PC has only kept, while the program runs. Questions to the records wait until it is
 * done; everything else goes on. If it fails, nothing has changed.
 */
export const workOutKept = async (
  db: Db,
  engine: ProjectionEngine,
  timeZone: string,
  hash: (text: string) => string,
  worked: (done: number, of: number) => void,
): Promise<void> => {
  const workOut = async (db: Db): Promise<void> => {
    await inTransaction(db, async trx => {
      await awaitNoMore(trx)
      await rebuildAtNextStart(trx)
    })
    await openProjections(db, engine, timeZone, hash, (done, of) => {
      worked(done, of)
      return false
    })
  }
  // On PostgreSQL others read meanwhile: in one transaction they see nothing of it, or all.
  if (dialectOf(db) === 'sqlite') await db.connection().execute(workOut)
  else await db.transaction().execute(trx => workOut(trx))
}

const updateIndexes = async (db: Db, wanted: string): Promise<void> => {
  const made = await readMeta(db, INDEXES_META)
  if (made === wanted) return createProjections(db)
  await inTransaction(db, async trx => {
    await renewIndexes(trx, JSON.parse(made ?? '{}') as MadeIndexes)
    await writeMeta(trx, INDEXES_META, wanted)
  })
}
