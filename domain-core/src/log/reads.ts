import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import { remembered } from '../database/remembered.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { type LOOKED_UP, loggedEntryOf } from './entries.ts'
import type { Entry, SeenVector } from './entry.ts'

/** How many entries a long read takes at a time: the whole log wouldn't fit into memory. */
const RUN = 1000

export interface Head {
  deviceId: string
  sequence: number
  hash: string
}

const nextDevice = prepared((db, p: { after: string }) =>
  db.selectFrom('entries').select('device_id').where('device_id', '>', p.after).orderBy('device_id').limit(sql.lit(1)),
)

/** The newest entry of a PC that is here. */
export const topOf = prepared((db, p: { device: string }) =>
  db
    .selectFrom('entries')
    .select(['sequence', 'hash', 'order_key', 'corrected_time'])
    .where('device_id', '=', p.device)
    .orderBy('sequence', 'desc')
    .limit(sql.lit(1)),
)

/**
 * The payload of a PC's newest entry of a type, as for the next receipt number. It is read from the log itself, and so is
 * right also while all tables are being worked out anew.
 *
 *   const newestSale = newestOf<Sale>('sale')
 */
export const newestOf = <P>(type: (typeof LOOKED_UP)[number]) => {
  const newest = prepared((db, p: { device: string }) =>
    db
      .selectFrom('entries')
      .select('payload')
      // A literal, as in the condition of the index, which SQLite uses only then.
      .where('type', '=', sql.lit(type))
      .where('device_id', '=', p.device)
      .orderBy('sequence', 'desc')
      .limit(sql.lit(1)),
  )
  return async (db: Db, device: string): Promise<P | null> => {
    const row = await newest.first(db, { device })
    return row ? JSON.parse(row.payload) : null
  }
}

export interface Top extends Head {
  order: number
  correctedTime: number
}

/** The newest entry of every PC. It takes one look into an index for each, however long the log is. */
export const readTops = async (db: Db): Promise<Top[]> => {
  const tops: Top[] = []
  for (let device = await nextDevice.first(db, { after: '' }); device; ) {
    const deviceId = device.device_id
    const top = await topOf.first(db, { device: deviceId })
    if (top) {
      const { sequence, hash, order_key: order, corrected_time: correctedTime } = top
      tops.push({ deviceId, sequence, hash, order, correctedTime })
    }
    device = await nextDevice.first(db, { after: deviceId })
  }
  return tops
}

/** The same, in the form in which the change of a setting carries it. */
export const heldHeads = async (trx: Transaction): Promise<SeenVector> =>
  (await readTops(trx)).map(({ deviceId, sequence }) => [deviceId, sequence])

const runAfter = prepared((db, p: LogPlace) =>
  db
    .selectFrom('entries')
    .selectAll()
    .where(sql<boolean>`(order_key, device_id, sequence) > (${p.order}, ${p.deviceId}, ${p.sequence})`)
    .orderBy('order_key')
    .orderBy('device_id')
    .orderBy('sequence')
    .limit(sql.lit(RUN)),
)

/** What an entry's place in the order of all entries follows from. */
export type LogPlace = Pick<Entry, 'order' | 'deviceId' | 'sequence'>

/** An entry with its proven time, so that nobody has to look that up. */
export type ReadEntry = Entry & Readonly<{ attestedTime: number | null }>

/** All entries in the order of their positions, or those after one, in parts. Between two parts the reader may write. */
export async function* runsInOrder(db: Db, after: LogPlace | null = null): AsyncGenerator<ReadEntry[]> {
  let last = after ?? { order: Number.MIN_SAFE_INTEGER, deviceId: '', sequence: 0 }
  for (;;) {
    const run = (await runAfter(db, last)).map(row => ({ ...loggedEntryOf(row), attestedTime: row.attested_time }))
    if (run.length === 0) return
    last = run.at(-1)!
    yield run
  }
}

const entryWithId = prepared((db, p: { id: string }) => db.selectFrom('entries').selectAll().where('id', '=', p.id))

export const readEntry = async (db: Db, id: string): Promise<Entry | null> => {
  const row = await entryWithId.first(db, { id })
  return row ? loggedEntryOf(row) : null
}

/** The entry of a stock movement. It is remembered, since an approved count moves thousands of stock items. */
export const entryBehind = remembered<string, Entry | null>(
  () => 'last',
  readEntry,
  (entry, id) => entry?.id === id,
)

/** The entries of the log, or of some types, in the order of their positions. */
export const readLog = async (db: Db, types?: readonly string[]): Promise<Entry[]> => {
  if (types?.length === 0) return []
  const rows = await db
    .selectFrom('entries')
    .selectAll()
    .$if(types !== undefined, select => select.where('type', 'in', types ?? []))
    .orderBy('order_key')
    .orderBy('device_id')
    .orderBy('sequence')
    .execute()
  return rows.map(loggedEntryOf)
}
