/**
 * Entries that so far stand on this PC alone: a stolen or broken PC would take them with it.
 */
import { sql } from 'kysely'
import type { Db } from '../database/tables.ts'
import type { WriteEntries } from '../log/write-entries.ts'
import { appliesNothing, entryType } from '../projections/entry-type.ts'
import { isWholeNumber } from '../vocabulary/checks.ts'
import { refuse } from '../vocabulary/refusal.ts'

export interface UnsentOverdue {
  oldestSequence: number
  oldestAt: number
  entries: number
  sales: number
}

export interface Unsent {
  entries: number
  sales: number
  oldest: { sequence: number; at: number } | null
}

export const unsentEntries = {
  unsentOverdue: entryType<UnsentOverdue>({
    version: 1,
    needs: null,
    exception: ({ payload: { sales, entries } }) => ({
      kind: 'unsentEntries',
      count: Number.isSafeInteger(sales) ? sales : null,
      detail: Number.isSafeInteger(entries) ? String(entries) : '',
    }),
    activity: null,
    apply: appliesNothing,
  }),
}

export const openUnsent = ({
  db,
  deviceId,
  writeEntries,
}: {
  db: Db
  deviceId: string
  writeEntries: WriteEntries
}) => ({
  /** What this PC recorded after the sequence up to which its chain is backed up. */
  unsent: async (backedUpTo: unknown): Promise<Unsent> => {
    const after = typeof backedUpTo === 'number' && Number.isSafeInteger(backedUpTo) ? backedUpTo : 0
    const own = db.selectFrom('entries').where('device_id', '=', deviceId).where('sequence', '>', after)
    const { entries, sales } = await own
      .select(({ fn, eb }) => [
        fn.countAll<number>().as('entries'),
        fn.count<number>(eb.case().when('type', '=', 'sale').then(1).end()).as('sales'),
      ])
      .executeTakeFirstOrThrow()
    const oldest = await own
      .select(['sequence', 'corrected_time as at'])
      .orderBy('sequence')
      .limit(1)
      .executeTakeFirst()
    return { entries: Number(entries), sales: Number(sales), oldest: oldest ?? null }
  },

  /** Up to where a backlog was told already. */
  unsentFlaggedAt: async (): Promise<number | null> => {
    const newest = await db
      .selectFrom('entries')
      .select('sequence')
      .where('device_id', '=', deviceId)
      .where('type', '=', sql.lit('unsentOverdue')) // as written in the index of just these
      .orderBy('sequence', 'desc')
      .limit(1)
      .executeTakeFirst()
    return newest?.sequence ?? null
  },

  noteUnsentOverdue: async ({ oldestSequence, oldestAt, entries, sales }: UnsentOverdue): Promise<void> => {
    if (![oldestSequence, oldestAt, entries, sales].every(count => isWholeNumber(count, 0))) {
      refuse('invalidSetting', 'Not Unsent Entries.')
    }
    await writeEntries((_, add) => add('unsentOverdue', { oldestSequence, oldestAt, entries, sales }))
  },
})
