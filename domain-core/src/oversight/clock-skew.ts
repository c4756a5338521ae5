/**
 * PCs whose clock ran ahead and was then put back: their later entries carry earlier times than the ones before, whose
 * times prove nothing. The first entry of each such run is flagged.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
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

const clockOf = prepared((db, p: { device: string }) =>
  db.selectFrom('device_clocks').select(['sequence', 'max_time', 'behind']).where('device_id', '=', p.device),
)

const putClock = prepared((db, row: Row<typeof deviceClocks>) =>
  db
    .insertInto('device_clocks')
    .values(row)
    .onConflict(conflict =>
      conflict.column('device_id').doUpdateSet({ sequence: row.sequence, max_time: row.max_time, behind: row.behind }),
    ),
)

/** Answers whether the entry's time went back. Each PC's entries come here in the order of their chain. */
export const noteClock = async (trx: Transaction, entry: Entry, position: string): Promise<boolean> => {
  const { id, deviceId, sequence, correctedTime } = entry
  const read = await clockOf.first(trx, { device: deviceId })
  const before =
    read?.sequence === sequence - 1
      ? { latest: read.max_time, behind: read.behind === 1 }
      : await clockBefore(trx, deviceId, sequence)
  const back = before === null ? 0 : before.latest - correctedTime
  const behind = back > CLOCK_TOLERANCE_MS
  if (!read || read.sequence < sequence) {
    const latest = Math.max(before?.latest ?? correctedTime, correctedTime)
    await putClock(trx, { device_id: deviceId, sequence, max_time: latest, behind: Number(behind) })
  }
  if (behind && !before?.behind) {
    const count = Math.round(back / MINUTE_MS)
    await flagDerived(trx, `clockSkew:${id}`, entry, position, { kind: 'clockSkew', count })
  }
  return behind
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

const laterAndEarlierTimed = prepared((db, p: { device: string; sequence: number; time: number }) =>
  db
    .selectFrom('entries')
    .select('sequence')
    .where('device_id', '=', p.device)
    .where('sequence', '>', p.sequence)
    .where('corrected_time', '<', p.time)
    .limit(sql.lit(1)),
)

/** Whether the entry was timed ahead: its PC's clock was put back after it. */
export const isSkewed = async (
  trx: Transaction,
  { deviceId, sequence, correctedTime }: Pick<Entry, 'deviceId' | 'sequence' | 'correctedTime'>,
): Promise<boolean> => {
  const time = correctedTime - CLOCK_TOLERANCE_MS
  return (await laterAndEarlierTimed.first(trx, { device: deviceId, sequence, time })) !== undefined
}
