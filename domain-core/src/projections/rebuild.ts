import { ANALYTICS_TIME_ZONE_META } from '../analytics/analytics-day.ts'
import { reapplyContributionPages } from '../catalogue/contribution-pages.ts'
import { whileFilling } from '../database/filling.ts'
import { inTransaction } from '../database/in-transaction.ts'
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
import { readMeta, writeMeta } from '../log/core-meta.ts'
import type { Entry } from '../log/entry.ts'
import { runsInOrder } from '../log/reads.ts'
import { leaveNoCosts } from './costs-later.ts'
import { nothingDeferred } from './deferred.ts'
import type { ProjectionEngine } from './engine.ts'
import { leaveNoLines } from './lines-later.ts'
import { holdsNewlyKnownEntries } from './newer-versions.ts'

/**
 * The projections can be dropped and filled again from the log at any time, with the same result. Whoever changes what a
 * replay writes raises the version: the next start then rebuilds. So it does by itself where a table has another shape. An
 * index is only made anew, which takes a moment instead of minutes.
 */
const PROJECTIONS_VERSION = '82'

const VERSION_META = 'projectionsVersion'
const INDEXES_META = 'projectionIndexes'

/** Has the next start work everything out anew. */
export const rebuildAtNextStart = (trx: Transaction): Promise<void> => writeMeta(trx, VERSION_META, 'due')

/**
 * How many entries are projected before the stock that they moved is worked out. After all of them the rows it rests on would
 * be read from the disk again, and after each there would be more to work out.
 */
const WORKED_OUT_AFTER = 20_000

/** Drops every projection and fills it again, inside the caller's transaction. */
export const replayLog = async (trx: Transaction, engine: ProjectionEngine): Promise<void> => {
  await dropProjections(trx)
  await fillProjections(trx, engine)
}

const fillProjections = async (trx: Transaction, engine: ProjectionEngine): Promise<void> => {
  await createUnindexedProjections(trx)
  const deferred = nothingDeferred(true)
  let last: Entry | undefined
  let waiting = 0
  for await (const run of runsInOrder(trx)) {
    await engine.projectLogged(trx, run, deferred)
    last = run.at(-1)!
    waiting += run.length
    if (waiting < WORKED_OUT_AFTER) continue
    await engine.recomputeDeferred(trx, deferred, last)
    waiting = 0
  }
  if (last) await engine.recomputeDeferred(trx, deferred, last)
  await leaveNoLines(trx)
  await leaveNoCosts(trx)
  await reapplyContributionPages(trx)
  await createFilledWordIndexes(trx)
}

export const rebuildProjections = (db: Db, engine: ProjectionEngine): Promise<void> =>
  db.transaction().execute(trx => replayLog(trx, engine))

/** At the core's opening: rebuilds what an earlier program, another time zone or a newer entry left behind. */
export const openProjections = async (
  db: Db,
  engine: ProjectionEngine,
  timeZone: string,
  hash: (text: string) => string,
): Promise<void> => {
  const shapes = projectionTables.flatMap(made => ('of' in made ? [] : tableDdl(made, 'sqlite')))
  const version = `${PROJECTIONS_VERSION} ${hash(shapes.join())}`
  const upToDate =
    (await readMeta(db, VERSION_META)) === version && (await readMeta(db, ANALYTICS_TIME_ZONE_META)) === timeZone
  const indexes = JSON.stringify(projectionIndexes(db))
  if (upToDate) {
    await updateIndexes(db, indexes)
    if (!(await holdsNewlyKnownEntries(db, engine.knownVersion))) return engine.workInLeft(db)
  }
  // Apart on SQLite, so that their room is free to be filled. Nobody reads them meanwhile, and what breaks off the next start
  // does. On PostgreSQL others may read them, and the whole opening is one transaction.
  await inTransaction(db, async trx => {
    await rebuildAtNextStart(trx)
    await dropProjections(trx)
  })
  await whileFilling(db, () =>
    // The zone stands with the days that were counted in it: both are there after a crash, or neither.
    inTransaction(db, async trx => {
      await writeMeta(trx, ANALYTICS_TIME_ZONE_META, timeZone)
      await fillProjections(trx, engine)
      await writeMeta(trx, INDEXES_META, indexes)
      await writeMeta(trx, VERSION_META, version)
    }),
  )
}

const updateIndexes = async (db: Db, wanted: string): Promise<void> => {
  const made = await readMeta(db, INDEXES_META)
  if (made === wanted) return createProjections(db)
  await inTransaction(db, async trx => {
    await renewIndexes(trx, JSON.parse(made ?? '{}') as MadeIndexes)
    await writeMeta(trx, INDEXES_META, wanted)
  })
}
