import type { Kysely, Transaction as KyselyTransaction } from 'kysely'
import { coreMeta } from '../log/core-meta.ts'
import { entries, entriesWaiting } from '../log/entries.ts'
import { signedReports } from '../log/signed-reports.ts'
import { syncEvidence } from '../log/sync-evidence.ts'
import type { SchemaOf } from './table.ts'

/**
 * Every table, in the order of their making. Each is defined in the file of the capability that owns it.
 * Files of capabilities take types from here and nothing else, so that this list can be made from them.
 */

/** The entry log, and what was heard from other PCs about it. */
export const logTables = [entries, entriesWaiting] as const

/** What cannot be worked out again from the log. */
export const keptTables = [coreMeta, signedReports, syncEvidence] as const

/** What is derived from the log: dropped and filled again whenever its shape or its rules change. */
export const projectionTables = [] as const

export type Schema = SchemaOf<
  (typeof logTables)[number] | (typeof keptTables)[number] | (typeof projectionTables)[number]
>

export type Db = Kysely<Schema>
export type Transaction = KyselyTransaction<Schema>
