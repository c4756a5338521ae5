/*
 * Keeps one row per device with its newest report, and beside it a time mark in the core meta.
 * Incoming reports are first sifted by shape and time, then compared one by one with the stored
 * row inside a single transaction. The mark can rise even when the row stays as it is.
 */
import { prepared } from '../database/prepared.ts'
import { bigint, type Row, table, text } from '../database/table.ts'
import type { Db } from '../database/tables.ts'
import { CLOCK_TOLERANCE_MS, reportedUpToOf, reportMarkKey } from './append.ts'
import { writeMeta } from './core-meta.ts'

/** For each PC, its newest signed report of how long its chain is. */
export const signedReports = table(
  'signed_reports',
  { device_id: text, sequence: bigint, at: bigint, signature: text },
  ['device_id'],
)

export interface Report {
  deviceId: string
  sequence: number
  at: number
  signature: string
}

const reportOf = prepared((db, p: { device: string }) =>
  db.selectFrom('signed_reports').select(['sequence', 'at']).where('device_id', '=', p.device),
)

const putReport = prepared((db, row: Row<typeof signedReports>) =>
  db
    .insertInto('signed_reports')
    .values(row)
    .onConflict(conflict =>
      conflict.column('device_id').doUpdateSet({ sequence: row.sequence, at: row.at, signature: row.signature }),
    ),
)

export const openSignedReports = ({ db, now }: { db: Db; now: () => number }) => ({
  reports: async (): Promise<Report[]> => {
    const rows = await db.selectFrom('signed_reports').selectAll().orderBy('device_id').execute()
    return rows.map(({ device_id: deviceId, ...report }) => ({ deviceId, ...report }))
  },

  /** Answers whether any report was new: then they are passed on. */
  noteReports: async (reports: readonly Report[]): Promise<boolean> => {
    const believable = now() + CLOCK_TOLERANCE_MS
    const usable = reports.filter(
      ({ sequence, at, signature }) =>
        typeof signature === 'string' &&
        signature !== '' &&
        Number.isSafeInteger(sequence) &&
        Number.isSafeInteger(at) &&
        at <= believable,
    )
    if (usable.length === 0) return false
    return db.transaction().execute(async trx => {
      let changed = false
      for (const { deviceId, sequence, at, signature } of usable) {
        // Read afresh in each round, so two reports for one device in the same batch are also
        // compared with each other.
        const kept = await reportOf.first(trx, { device: deviceId })
        // A longer chain wins, and at equal length the later time. A kept row dated beyond the
        // tolerance gives way to any usable report, even one with a lower sequence, or it could
        // block later ones.
        const later =
          !kept || kept.at > believable || sequence > kept.sequence || (sequence === kept.sequence && at > kept.at)
        const reached = await reportedUpToOf(trx, deviceId)
        // The latest time that a PC ever reported stays, even if this report is not its newest.
        if (later || (reached !== null && at > reached)) {
          // With a mark of 1500, a longer chain reported at 1200 replaces the row but leaves 1500
          // standing.
          await writeMeta(trx, reportMarkKey(deviceId), String(Math.max(at, reached ?? at)))
        }
        if (!later) continue
        await putReport(trx, { device_id: deviceId, sequence, at, signature })
        // A raised mark alone does not count as a change.
        changed = true
      }
      return changed
    })
  },
})
