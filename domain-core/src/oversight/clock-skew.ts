/**
 * Finds PCs whose clock ran ahead and was then put back. Entries made after that have earlier times than some before them,
 * whose times prove nothing. The first entry behind those times is flagged.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import { remembered } from '../database/remembered.ts'
import { bigint, integer, type Row, table, text } from '../database/table.ts'
import type { Transaction } from '../database/tables.ts'
import { CLOCK_TOLERANCE_MS } from '../log/append.ts'
import type { Entry } from '../log/entry.ts'
import { flagDerived } from './exceptions.ts'

const MINUTE_MS = 60_000

/** How far each PC's chain has been read, so that every entry is looked at once and in its order. */
export const deviceClocks = table(
  'device_clocks',
  {
    device_id: text,
    sequence: bigint,
    max_time: bigint,
    /** 1 while its newest entry read lies well behind `max_time`. */
    behind: integer,
  },
  ['device_id'],
)

/**
 * The entries that show that a PC's clock was put back: each has an earlier time than the entry before it, and is well behind
 * the latest time of its PC. Any other entry would show nothing that these don't.
 */
export const clockSetbacks = table('clock_setbacks', { device_id: text, sequence: bigint, corrected_time: bigint }, [
  'device_id',
  'sequence',
])

const addSetback = prepared((db, row: Row<typeof clockSetbacks>) => db.insertInto('clock_setbacks').values(row))

const clockOf = prepared((db, p: { device: string }) =>
  db.selectFrom('device_clocks').select(['sequence', 'max_time', 'behind']).where('device_id', '=', p.device),
)

const clockHeld = remembered(
  (device: string) => device,
  async (trx, device) => (await clockOf.first(trx, { device })) ?? null,
)

const putClock = prepared((db, row: Row<typeof deviceClocks>) =>
  db
    .insertInto('device_clocks')
    .values(row)
    .onConflict(conflict =>
      conflict.column('device_id').doUpdateSet({ sequence: row.sequence, max_time: row.max_time, behind: row.behind }),
    ),
)

/** Up to where a PC's chain has been read. */
export const sequenceRead = async (trx: Transaction, deviceId: string): Promise<number> =>
  (await clockHeld(trx, deviceId))?.sequence ?? 0

/**
 * Answers whether the clock was put back just before the entry. Each PC's entries come here in the order of their chain. While
 * more of them follow at once, what was read is only remembered: PostgreSQL keeps every state that a row ever had in a
 * transaction, and goes through all of them to find the last.
 */
export const noteClock = async (
  trx: Transaction,
  entry: Entry,
  position: string,
  moreFollow: boolean,
): Promise<boolean> => {
  const { id, deviceId, sequence, correctedTime } = entry
  const read = await clockHeld(trx, deviceId)
  const before =
    read?.sequence === sequence - 1
      ? { latest: read.max_time, behind: read.behind === 1 }
      : await clockBefore(trx, deviceId, sequence)
  const back = before === null ? 0 : before.latest - correctedTime
  const behind = back > CLOCK_TOLERANCE_MS
  if (!read || read.sequence < sequence) {
    const latest = Math.max(before?.latest ?? correctedTime, correctedTime)
    const clock = { sequence, max_time: latest, behind: Number(behind) }
    if (!moreFollow) await putClock(trx, { device_id: deviceId, ...clock })
    clockHeld.know(trx, deviceId, clock)
  }
  if (behind && !before?.behind) {
    const count = Math.round(back / MINUTE_MS)
    await flagDerived(trx, `clockSkew:${id}`, entry, position, { kind: 'clockSkew', count })
  }
  if (!behind) return false
  const last = await timeAt.first(trx, { device: deviceId, sequence: sequence - 1 })
  if (!last || last.corrected_time <= correctedTime) return false
  await addSetback(trx, { device_id: deviceId, sequence, corrected_time: correctedTime })
  return true
}

const latestBefore = prepared((db, p: { device: string; sequence: number }) =>
  db
    .selectFrom('entries')
    .select(({ fn }) => fn.max('corrected_time').as('latest'))
    .where('device_id', '=', p.device)
    .where('sequence', '<', p.sequence),
)

const timeAt = prepared((db, p: { device: string; sequence: number }) =>
  db
    .selectFrom('entries')
    .select('corrected_time')
    .where('device_id', '=', p.device)
    .where('sequence', '=', p.sequence),
)

/** The latest time among a PC's entries before the sequence, and whether the last of them lay behind; null for none. */
const clockBefore = async (
  trx: Transaction,
  device: string,
  sequence: number,
): Promise<{ latest: number; behind: boolean } | null> => {
  if (sequence <= 1) return null
  const last = await timeAt.first(trx, { device, sequence: sequence - 1 })
  if (!last) return null
  const earlier = (await latestBefore.first(trx, { device, sequence: sequence - 1 }))?.latest ?? last.corrected_time
  return {
    latest: Math.max(earlier, last.corrected_time),
    behind: earlier - last.corrected_time > CLOCK_TOLERANCE_MS,
  }
}

/** For queries of `entries`: leaves out those that a later entry of the same PC shows to have been timed ahead. */
export const notTimedAhead = sql<boolean>`not exists (
  select 1 from clock_setbacks as back
  where back.device_id = entries.device_id and back.sequence > entries.sequence
    and back.corrected_time < entries.corrected_time - ${sql.lit(CLOCK_TOLERANCE_MS)})`
