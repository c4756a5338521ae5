import { sql } from 'kysely'
import { least } from '../database/dialect.ts'
import { isDatabaseFailure } from '../database/failure.ts'
import { underSavepoint } from '../database/savepoint.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { markRetirementsSigned, newlySignedRetirements } from '../oversight/retirements.ts'
import type { ProjectionEngine } from '../projections/engine.ts'
import { replayLog } from '../projections/rebuild.ts'
import { ATTEST_TOLERANCE_MS, NO_TIME_PROOF, type TimeProofs } from '../vocabulary/checks.ts'
import { readEntry } from './reads.ts'

/** Written exactly as in the condition of the index, which is used only then. */
const isUnproven = sql<boolean>`attested_time is null and time_proof <> ${sql.lit(NO_TIME_PROOF)}`

export interface ReattestDeps {
  db: Db
  pharmacyId: string
  timeProofs: TimeProofs | null
  engine: ProjectionEngine
}

/**
 * Entries, and the cloud's statements on retired PCs, carry signed times. This PC may get the cloud's key for them only
 * later. Then more times are proven, and some rows must change. Only those are worked out anew, since people may be selling,
 * and doing so for the whole log takes minutes after years of trade.
 */
export const openReattest = ({ db, pharmacyId, timeProofs, engine }: ReattestDeps) => {
  const orReplay = async (trx: Transaction, work: () => Promise<void>): Promise<void> => {
    try {
      await underSavepoint(trx, 'proven', work)
    } catch (error) {
      if (isDatabaseFailure(error)) throw error
      await replayLog(trx, engine)
    }
  }

  return {
    /** Answers how many entries have a proven time now and had none before. */
    reattest: async (): Promise<number> => {
      if (!timeProofs) return 0
      const signed = await newlySignedRetirements(db, timeProofs)
      if (signed.length > 0) {
        await db.transaction().execute(async trx => {
          await markRetirementsSigned(trx, signed)
          await orReplay(trx, async () => {
            for (const id of signed) await engine.projectAgain(trx, (await readEntry(trx, id))!)
          })
        })
      }
      const unproven = await db.selectFrom('entries').select('time_proof').distinct().where(isUnproven).execute()
      const proven = unproven.flatMap(({ time_proof: proof }) => {
        const at = timeProofs.provenTime(proof)
        return at === null ? [] : [{ proof, at }]
      })
      if (proven.length === 0) return 0
      return db.transaction().execute(async trx => {
        let attested = 0
        for (const { proof, at } of proven) {
          const latest = sql.val(at + ATTEST_TOLERANCE_MS)
          const { numUpdatedRows } = await trx
            .updateTable('entries')
            .set({ attested_time: least(trx, sql.ref('corrected_time'), latest) })
            .where('time_proof', '=', proof)
            .where(isUnproven)
            .executeTakeFirst()
          attested += Number(numUpdatedRows)
        }
        if (attested > 0) await orReplay(trx, () => engine.matchWaitingReceipts(trx, pharmacyId))
        return attested
      })
    },
  }
}
