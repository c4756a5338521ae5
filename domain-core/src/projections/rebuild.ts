import { ANALYTICS_TIME_ZONE_META } from '../analytics/analytics-day.ts'
import { reapplyContributionPages } from '../catalogue/contribution-pages.ts'
import {
  createFilledWordIndexes,
  createProjections,
  createUnindexedProjections,
  dropProjections,
} from '../database/schema.ts'
import { ddlOf } from '../database/table.ts'
import { type Db, projectionTables, type Transaction } from '../database/tables.ts'
import { readMeta, writeMeta } from '../log/core-meta.ts'
import type { Entry } from '../log/entry.ts'
import { entriesInOrder } from '../log/reads.ts'
import type { Deferred, ProjectionEngine } from './engine.ts'
import { holdsNewlyKnownEntries } from './newer-versions.ts'

/**
 * The projections can be dropped and filled again from the log at any time, with the same result.
 * Whoever changes what a replay writes, or a projection table's shape, raises the version: the next start then rebuilds.
 */
export const PROJECTIONS_VERSION = '78'

const VERSION_META = 'projectionsVersion'

/** Has the next start work everything out anew. */
export const rebuildAtNextStart = (trx: Transaction): Promise<void> => writeMeta(trx, VERSION_META, 'due')

/** Drops every projection and fills it again, inside the caller's transaction. */
export const replayLog = async (trx: Transaction, engine: ProjectionEngine): Promise<void> => {
  await dropProjections(trx)
  await createUnindexedProjections(trx)
  // What a stock item's history comes to is worked out once, when all of it is there.
  const deferred: Deferred = new Map()
  let last: Entry | null = null
  for await (const entry of entriesInOrder(trx)) {
    await engine.projectLogged(trx, entry, deferred)
    last = entry
  }
  if (last) await engine.recomputeDeferred(trx, deferred, last)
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
  const shapes = projectionTables.flatMap(made => ('of' in made ? [] : ddlOf(made, 'sqlite')))
  const version = `${PROJECTIONS_VERSION} ${hash(shapes.join())}`
  const upToDate =
    (await readMeta(db, VERSION_META)) === version && (await readMeta(db, ANALYTICS_TIME_ZONE_META)) === timeZone
  if (upToDate) {
    await createProjections(db)
    if (!(await holdsNewlyKnownEntries(db, engine.knownVersion))) return
  }
  // The zone stands with the days that were counted in it: both are there after a crash, or neither.
  await db.transaction().execute(async trx => {
    await writeMeta(trx, ANALYTICS_TIME_ZONE_META, timeZone)
    await replayLog(trx, engine)
    await writeMeta(trx, VERSION_META, version)
  })
}
