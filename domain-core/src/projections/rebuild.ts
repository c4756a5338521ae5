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
 * The projections can be dropped and filled again from the log at any time, with the same result. Whoever changes what a
 * replay writes raises the version: the next start then rebuilds. So it does by itself where a table has another shape. An
 * index is only made anew, which takes a moment instead of minutes.
 */
const PROJECTIONS_VERSION = '83'

const VERSION_META = 'projectionsVersion'
const INDEXES_META = 'projectionIndexes'

/** Has the next start work everything out anew. */
export const rebuildAtNextStart = (trx: Transaction): Promise<void> => writeMeta(trx, VERSION_META, 'due')

/**
 * Hears how much of the way is done, and answers whether that is to be kept soon: should the program be ended, the next start
 * goes on from there. Whoever keeps it too often waits longer for the whole.
 */
export type NoteWorkedOut = (done: number, of: number) => boolean

/** To let the old tables go takes about as long as so many of the entries, and so does making the word indexes in the end. */
const BESIDE_ENTRIES = 1 / 20

/**
 * How many entries are projected before the stock that they moved is worked out. After all of them the rows it rests on would
 * be read from the disk again, and after each there would be more to work out.
 */
const PART = 20_000

/** How far the projections are filled: so many entries, the last of them this one. */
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

/** Answers how far it has come, and null once all is filled. */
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
    // Whoever wants the program to end is heard.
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
 * At the core's opening: rebuilds what an earlier program, another time zone or a newer entry left behind. After years of
 * trade that takes minutes, and the program may be ended meanwhile: the next start goes on from what was kept.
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
  // No program's version begins like this: one that would fill them otherwise begins anew, or that knows more of the entries.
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
    // Apart on SQLite, so that their room is free to be filled, and nobody reads them meanwhile. On PostgreSQL others may read
    // them, and the whole opening is one transaction.
    await inTransaction(db, async trx => {
      await dropProjections(trx, part => {
        noteWay(Math.floor(part * beside))
        return nextTurn()
      })
      await createUnindexedProjections(trx)
      await writeMeta(trx, ANALYTICS_TIME_ZONE_META, timeZone)
      // Not a place to go on from: where filling fails in the middle of a run, what is recorded next is written into them.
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
 * Does the same in the middle of a run, for a PC that has only kept what came in. Whoever asks for records waits for all of it;
 * everything else has its turn. It is all done in the end, or nothing.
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
  // On PostgreSQL others read meanwhile, and see all of it or nothing.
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
