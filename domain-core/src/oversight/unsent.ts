/** Entries that are on this PC alone so far: if it is stolen or breaks, they are lost. */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import type { Db } from '../database/tables.ts'
import { topOf } from '../log/reads.ts'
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

const firstAfter = prepared((db, p: { device: string; after: number }) =>
  db
    .selectFrom('entries')
    .select(['sequence', 'corrected_time as at'])
    .where('device_id', '=', p.device)
    .where('sequence', '>', p.after)
    .orderBy('sequence')
    .limit(sql.lit(1)),
)

const salesBetween = prepared((db, p: { device: string; after: number; upTo: number }) =>
  db
    .selectFrom('entries')
    .select(({ fn }) => fn.countAll<number>().as('sales'))
    .where('device_id', '=', p.device)
    .where('type', '=', sql.lit('sale')) // as written in the condition of the index for these entries
    .where('sequence', '>', p.after)
    .where('sequence', '<=', p.upTo),
)

/**
 * Answers how many sales a PC's chain has up to a sequence. That is asked every few seconds, so only the entries since the last
 * answer are counted.
 */
const countSales = (db: Db, device: string) => {
  let counted = { upTo: 0, sales: 0 }
  return async (upTo: number): Promise<number> => {
    const from = counted
    const [first, last] = [from.upTo, upTo].sort((a, b) => a - b) as [number, number]
    const between =
      first === last ? 0 : Number((await salesBetween.first(db, { device, after: first, upTo: last }))!.sales)
    const sales = from.sales + (upTo < from.upTo ? -between : between)
    counted = { upTo, sales }
    return sales
  }
}

export const openUnsent = ({
  db,
  deviceId,
  writeEntries,
}: {
  db: Db
  deviceId: string
  writeEntries: WriteEntries
}) => {
  const [salesUpToHead, salesBackedUp] = [countSales(db, deviceId), countSales(db, deviceId)]
  return {
    /** What this PC recorded after the last entry that is backed up. */
    unsent: async (backedUpTo: unknown): Promise<Unsent> => {
      const head = (await topOf.first(db, { device: deviceId }))?.sequence ?? 0
      const after = Math.min(Number.isSafeInteger(backedUpTo) ? (backedUpTo as number) : 0, head)
      const oldest = await firstAfter.first(db, { device: deviceId, after })
      const sales = (await salesUpToHead(head)) - (await salesBackedUp(after))
      return { entries: head - after, sales, oldest: oldest ?? null }
    },

    /** The sequence of the last entry that reported a backlog; null without one. */
    unsentFlaggedAt: async (): Promise<number | null> => {
      const newest = await db
        .selectFrom('entries')
        .select('sequence')
        .where('device_id', '=', deviceId)
        .where('type', '=', sql.lit('unsentOverdue')) // as written in the condition of the index for these entries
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
  }
}
