import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { nextTurn } from '../database/turns.ts'
import { nothingDeferred } from '../projections/deferred.ts'
import type { ProjectionEngine } from '../projections/engine.ts'
import { keepsOnly } from '../projections/joining.ts'
import { attestedTimeOf, malformedText, type TimeProofs } from '../vocabulary/checks.ts'
import { refuse } from '../vocabulary/refusal.ts'
import { insertEntry } from './append.ts'
import { type EntryRow, entryRow, loggedEntryOf } from './entries.ts'
import { type Entry, entryIdOf } from './entry.ts'
import { isEnvelope, isTimeProof, malformedMember } from './envelope.ts'
import { byCodeUnits } from './position.ts'
import { type Head, readTops, topOf } from './reads.ts'
import { openSignedReports, type Report } from './signed-reports.ts'
import { type Evidence, type EvidenceRow, openSyncEvidence } from './sync-evidence.ts'

/**
 * How everything outside the core reads the log, and hands in the entries of other PCs.
 *
 * The caller has checked hashes and signatures. The log itself refuses what the database must never hold: entries of another
 * pharmacy, an id that doesn't match its place, two entries at one place, an entry that doesn't follow the one before. If
 * one entry is refused, none of its batch is kept. Entries that come too early wait for those before them.
 */
export interface EntryLog {
  heads(): Promise<Head[]>
  read(deviceId: string, after: number, limit: number): Promise<Entry[]>
  reports(): Promise<Report[]>
  noteReports(reports: readonly Report[]): Promise<boolean>
  receive(received: readonly Entry[]): Promise<void>
  noteEvidence(items: readonly Evidence[]): Promise<void>
  evidence(): Promise<EvidenceRow[]>
}

/** For taking in many entries part by part, so that people can sell between the parts. */
export interface PartedLog extends EntryLog {
  /** As `receive`, but leaves long work for `workInLeft`, which does it once for all parts. */
  takeIn(received: readonly Entry[]): Promise<void>
  workInLeft(): Promise<void>
  /** While nobody can sign in on this PC: only keeps the entries, and answers true. See projections/joining.ts. */
  keep(received: readonly Entry[]): Promise<boolean>
  /** At the start: the program may have ended while entries that had waited were joining the log, and nobody sends them again. */
  takeUpLeft(): Promise<void>
  /** The newest entry of a PC that waits for others before it. */
  newestWaiting(deviceId: string): Promise<Entry | null>
}

export interface EntryLogDeps {
  db: Db
  pharmacyId: string
  /** The corrected time. */
  now: () => number
  timeProofs: TimeProofs | null
  engine: ProjectionEngine
  /** Looks at every entry that joins the log, before it is projected. */
  noteJoined: (trx: Transaction, entry: Entry) => Promise<void>
}

const chainAfter = prepared((db, p: { device: string; after: number; limit: number }) =>
  db
    .selectFrom('entries')
    .selectAll()
    .where('device_id', '=', p.device)
    .where('sequence', '>', p.after)
    .orderBy('sequence')
    .limit(p.limit),
)

const hashAt = prepared((db, p: { device: string; sequence: number }) =>
  db.selectFrom('entries').select('hash').where('device_id', '=', p.device).where('sequence', '=', p.sequence),
)

const firstWaiting = prepared((db, p: { device: string }) =>
  db.selectFrom('entries_waiting').selectAll().where('device_id', '=', p.device).orderBy('sequence').limit(sql.lit(1)),
)

const lastWaiting = prepared((db, p: { device: string }) =>
  db
    .selectFrom('entries_waiting')
    .selectAll()
    .where('device_id', '=', p.device)
    .orderBy('sequence', 'desc')
    .limit(sql.lit(1)),
)

const devicesWaiting = prepared((db, _: object) => db.selectFrom('entries_waiting').select('device_id').distinct())

const park = prepared((db, row: EntryRow) =>
  db
    .insertInto('entries_waiting')
    .values(row)
    .onConflict(conflict => conflict.doNothing()),
)

/** Years of entries may have waited for a single one. */
const TAKEN_UP_AT_ONCE = 1000

const unpark = prepared((db, p: { id: string }) => db.deleteFrom('entries_waiting').where('id', '=', p.id))

interface Top {
  sequence: number
  hash: string | null
  order: number
}

export const openEntryLog = (deps: EntryLogDeps): PartedLog => {
  const { db, pharmacyId, now, timeProofs, engine, noteJoined } = deps

  const top = async (trx: Transaction, device: string): Promise<Top> => {
    const row = await topOf.first(trx, { device })
    return row
      ? { sequence: row.sequence, hash: row.hash, order: row.order_key }
      : { sequence: 0, hash: null, order: Number.MIN_SAFE_INTEGER }
  }

  const join = async (trx: Transaction, entry: Entry): Promise<void> => {
    await insertEntry(trx, entryRow(entry, attestedTimeOf(entry, timeProofs)))
    await noteJoined(trx, entry)
  }

  /** Adds the entry to its chain, or puts it aside until those before it come. Answers whether it was added. */
  const take = async (trx: Transaction, entry: Entry): Promise<boolean> => {
    const { id, deviceId, sequence } = entry
    const before = await top(trx, deviceId)
    if (sequence > before.sequence + 1) {
      await park(trx, entryRow(entry))
      return false
    }
    if (sequence <= before.sequence) {
      const held = await hashAt.first(trx, { device: deviceId, sequence })
      if (held?.hash === entry.hash) return false
      refuse('entryConflict', `Entry ${id} differs from the one held at ${deviceId} #${sequence}.`)
    }
    if (!follows(entry, before)) refuse('brokenChain', `Entry ${id} doesn't follow ${deviceId} #${before.sequence}.`)
    await join(trx, entry)
    return true
  }

  /** Adds the entries that were put aside and whose turn it is now. One that doesn't follow the last entry is dropped. */
  const takeUpWaiting = async (trx: Transaction, device: string): Promise<Entry[]> => {
    const taken: Entry[] = []
    while (taken.length < TAKEN_UP_AT_ONCE) {
      const before = await top(trx, device)
      const row = await firstWaiting.first(trx, { device })
      if (!row || row.sequence > before.sequence + 1) return taken
      await unpark(trx, { id: row.id })
      const entry = loggedEntryOf(row)
      if (entry.sequence <= before.sequence || !follows(entry, before)) continue
      await join(trx, entry)
      taken.push(entry)
    }
    return taken
  }

  /** Answers the entries that were added, also those that had been put aside. */
  const takeAll = async (trx: Transaction, received: readonly Entry[]): Promise<Entry[]> => {
    const added: Entry[] = []
    for (const entry of [...received].sort(inChainOrder)) if (await take(trx, entry)) added.push(entry)
    const devices = new Set(received.map(({ deviceId }) => deviceId))
    for (const device of [...devices].sort(byCodeUnits)) added.push(...(await takeUpWaiting(trx, device)))
    return added
  }

  /** Calls `take` again, with the same entries, for as long as many that had been put aside join the log after them. */
  const untilNoneWaits = async (take: () => Promise<readonly Entry[]>): Promise<void> => {
    while ((await take()).length >= TAKEN_UP_AT_ONCE) await nextTurn()
  }

  const takeIn = async (received: readonly Entry[]): Promise<void> => {
    if (received.length === 0) return
    checkBatch(received, pharmacyId)
    await untilNoneWaits(() =>
      db.transaction().execute(async trx => {
        const added = await takeAll(trx, received)
        const deferred = nothingDeferred()
        await engine.projectLogged(trx, added, deferred)
        const last = added.at(-1)
        if (last) await engine.recomputeDeferred(trx, deferred, last)
        return added
      }),
    )
  }

  const receive = async (received: readonly Entry[]): Promise<void> => {
    await takeIn(received)
    if (received.length > 0) await engine.laterWork.afterReceiving(db)
  }

  const keep = async (received: readonly Entry[]): Promise<boolean> => {
    let isKept = false
    await untilNoneWaits(() =>
      db.transaction().execute(async trx => {
        isKept = await keepsOnly(trx)
        if (!isKept) return []
        checkBatch(received, pharmacyId)
        return takeAll(trx, received)
      }),
    )
    return isKept
  }

  const read = async (device: string, after: number, limit: number): Promise<Entry[]> =>
    (await chainAfter(db, { device, after, limit })).map(loggedEntryOf)

  return {
    heads: async () => (await readTops(db)).map(({ deviceId, sequence, hash }) => ({ deviceId, sequence, hash })),
    read,
    receive,
    takeIn,
    workInLeft: () => engine.laterWork.afterReceiving(db),
    keep,

    takeUpLeft: async () => {
      for (const { device_id: device } of await devicesWaiting(db, {})) {
        // Those that wait join after the newest entry that is here, as if that one had just come.
        const newest = await topOf.first(db, { device })
        const last = newest ? await read(device, newest.sequence - 1, 1) : []
        if (last.length > 0 && !(await keep(last))) await receive(last)
      }
    },

    newestWaiting: async device => {
      const row = await lastWaiting.first(db, { device })
      return row ? loggedEntryOf(row) : null
    },

    ...openSignedReports({ db, now }),
    ...openSyncEvidence({ db }),
  }
}

const inChainOrder = (a: Entry, b: Entry): number => byCodeUnits(a.deviceId, b.deviceId) || a.sequence - b.sequence

const follows = (entry: Entry, before: Top): boolean =>
  entry.previousHash === before.hash && entry.order >= before.order

const checkBatch = (received: readonly Entry[], pharmacyId: string): void => {
  const stranger = received.find(entry => entry.pharmacyId !== pharmacyId)
  if (stranger) refuse('wrongPharmacy', `Entry ${stranger.id} belongs to another Pharmacy.`)
  if (!received.every(isEnvelope)) refuseMalformed(received)
  const misnamed = received.find(({ id, deviceId, sequence }) => id !== entryIdOf(deviceId, sequence))
  if (misnamed) {
    refuse('wrongEntryId', `Entry ${misnamed.id} isn't the id of ${misnamed.deviceId} #${misnamed.sequence}.`)
  }
}

const refuseMalformed = (received: readonly Entry[]): void => {
  const timeless = received.find(({ timeProof }) => !isTimeProof(timeProof))
  if (timeless) refuseEntry(timeless, 'carries no proof of the time, not even "none"')
  const unsafe = received.find(malformedText)
  if (unsafe) refuseEntry(unsafe, 'holds a control character')
  for (const entry of received) {
    const member = malformedMember({ ...entry })
    if (member) refuseEntry(entry, `has a malformed ${member}`)
  }
}

const refuseEntry = ({ id }: Entry, problem: string): never =>
  refuse('malformedEntry', `Entry ${printable(id)} ${problem}.`)

const printable = (id: unknown): string => String(id).replaceAll(/[^!-~]/g, '?')
