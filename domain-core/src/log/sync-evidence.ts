/*
 * Gathers sync findings into counted rows, so that a repeated finding raises a number instead of
 * adding a row. Each finding first tries to join its row; failing that it gets a new one, or, for
 * a peer once the limit is reached, goes into one shared overflow row. A batch is written in one
 * transaction, so it is kept whole or not at all.
 */
import { bigint, integer, orNull, table, text } from '../database/table.ts'
import type { Db, Transaction } from '../database/tables.ts'

/** What sync found wrong with a PC's entries or with what a peer sent: a row for each kind of finding, with a count. */
export const syncEvidence = table(
  'sync_evidence',
  {
    against: text,
    subject: text,
    device_id: orNull(text),
    reason: text,
    entry_id: orNull(text),
    sequence: orNull(bigint),
    other_device_id: orNull(text),
    from_node: text,
    first_at: bigint,
    last_at: bigint,
    count: integer,
  },
  ['against', 'subject', 'reason', 'from_node'],
)

/** A peer could send wrong entries without end. Beyond this many rows they are only counted. */
const PEER_EVIDENCE_KEPT = 1000

export interface Evidence {
  /** The PC that signed the bad entry, or the peer that passed it on. */
  against: 'device' | 'peer'
  deviceId: string | null
  reason: 'badHash' | 'badSignature' | 'brokenChain' | 'conflict' | 'badId' | 'malformed' | 'forgedReport' | 'overflow'
  entryId: string | null
  sequence: number | null
  otherDeviceId: string | null
  /** The node that sent the entry. */
  from: string
  /**
   * Becomes both the first and the last time of a new row; a repeat moves only the last.
   */
  at: number
}

export interface EvidenceRow extends Evidence {
  lastAt: number
  count: number
}

export const openSyncEvidence = ({ db }: { db: Db }) => ({
  noteEvidence: async (items: readonly Evidence[]): Promise<void> => {
    if (items.length === 0) return
    await db.transaction().execute(async trx => {
      for (const item of items) {
        // Comes before the limit is looked at, so kinds that already have a row go on being
        // counted when the table is full.
        if (await addToRow(trx, item)) continue
        // Findings against a device have no limit, and for them the rows are not even counted.
        // With 999 peer rows one more is added; with 1000 the finding goes to overflow.
        if (item.against === 'device' || (await peerFindings(trx)) < PEER_EVIDENCE_KEPT) await addRow(trx, item)
        else {
          const overflow = overflowAt(item.at)
          if (!(await addToRow(trx, overflow))) await addRow(trx, overflow)
        }
      }
    })
  },

  evidence: async (): Promise<EvidenceRow[]> => {
    const rows = await db
      .selectFrom('sync_evidence')
      .selectAll()
      .orderBy('against')
      .orderBy('subject')
      .orderBy('reason')
      .orderBy('from_node')
      .execute()
    return rows.map(row => ({
      against: row.against as Evidence['against'],
      deviceId: row.device_id,
      reason: row.reason as Evidence['reason'],
      entryId: row.entry_id,
      sequence: row.sequence,
      otherDeviceId: row.other_device_id,
      from: row.from_node,
      at: row.first_at,
      lastAt: row.last_at,
      count: row.count,
    }))
  },
})

/**
 * Stands in the place of a node, so that the overflow of all peers shares one key and one row.
 */
const EVERYONE = '*'

const overflowAt = (at: number): Evidence => ({
  against: 'peer',
  deviceId: null,
  reason: 'overflow',
  entryId: null,
  sequence: null,
  otherDeviceId: null,
  from: EVERYONE,
  at,
})

/**
 * The subject is part of the key and cannot be null, so a missing device becomes an empty text.
 * For a peer it equals the sending node.
 */
const subjectOf = ({ against, deviceId, from }: Evidence): string => (against === 'device' ? (deviceId ?? '') : from)

/** Counts the finding in its row. Answers false when there is none yet. */
const addToRow = async (trx: Transaction, item: Evidence): Promise<boolean> => {
  // The where clauses match the whole primary key, so at most one row changes. Entry, sequence and
  // other device stay those of the first finding.
  const { numUpdatedRows } = await trx
    .updateTable('sync_evidence')
    .set(({ eb }) => ({ last_at: item.at, count: eb('count', '+', 1) }))
    .where('against', '=', item.against)
    .where('subject', '=', subjectOf(item))
    .where('reason', '=', item.reason)
    .where('from_node', '=', item.from)
    .executeTakeFirst()
  return numUpdatedRows > 0n
}

const addRow = async (trx: Transaction, item: Evidence): Promise<void> => {
  await trx
    .insertInto('sync_evidence')
    .values({
      against: item.against,
      subject: subjectOf(item),
      device_id: item.deviceId,
      reason: item.reason,
      entry_id: item.entryId,
      sequence: item.sequence,
      other_device_id: item.otherDeviceId,
      from_node: item.from,
      first_at: item.at,
      last_at: item.at,
      count: 1,
    })
    .execute()
}

/**
 * The overflow row is left out, so it takes no place from real findings.
 */
const peerFindings = async (trx: Transaction): Promise<number> => {
  const { rows } = await trx
    .selectFrom('sync_evidence')
    .select(({ fn }) => fn.countAll<number>().as('rows'))
    .where('against', '=', 'peer')
    .where('reason', '!=', 'overflow')
    .executeTakeFirstOrThrow()
  return Number(rows)
}
