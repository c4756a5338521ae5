/**
 * A till session is a cash drawer from its opening float to the counting of its cash.
 */
import { sql } from 'kysely'
import { prepared } from '../../database/prepared.ts'
import { bigint, index, orNull, table, text } from '../../database/table.ts'
import type { Db } from '../../database/tables.ts'
import type { Actor } from '../../people/actor.ts'
import { readPharmacySettings } from '../../people/pharmacy-settings.ts'
import { refuse } from '../../vocabulary/refusal.ts'

/** A till is known by its id and its PC together: what another PC calls by the same id is another till. */
export const tillSessions = table(
  'till_sessions',
  {
    id: text,
    pharmacy_id: text,
    device_id: text,
    opened_by: text,
    opened_at: bigint,
    opening_float: bigint,
    opened_position: text,
    /** Null while the till is open, as are the columns below. */
    closed_by: orNull(text),
    closed_at: orNull(bigint),
    expected_cash: orNull(bigint),
    counted_cash: orNull(bigint),
    /** Counted less expected. */
    variance: orNull(bigint),
  },
  ['id', 'device_id'],
  {
    indexes: [
      index('till_sessions_device', ['device_id', 'opened_position']),
      // Every sale looks for its PC's open till.
      index('till_sessions_open', ['device_id', 'opened_at'], 'closed_at is null'),
      index('till_sessions_opened', ['opened_at', 'id']),
    ],
  },
)

/** Each close is kept, also one that is heard before its opening, or that counts for no till. */
export const tillCloses = table(
  'till_closes',
  {
    entry_id: text,
    till_session_id: text,
    /** The PC that made it. */
    device_id: text,
    position: text,
    closed_by: text,
    closed_at: bigint,
    expected_cash: bigint,
    counted_cash: bigint,
    variance: bigint,
  },
  ['entry_id'],
  { indexes: [index('till_closes_session', ['till_session_id', 'position'])] },
)

export interface OpenTill {
  tillSessionId: string
  openedBy: string
  openedAt: number
  openingFloat: number
}

/** A PC's open till; each PC has one at most. */
export const readOpenTillSession = async (db: Db, deviceId: string): Promise<OpenTill | null> => {
  const till = await openTillOf.first(db, { deviceId })
  if (!till) return null
  const { id: tillSessionId, opened_by: openedBy, opened_at: openedAt, opening_float: openingFloat } = till
  return { tillSessionId, openedBy, openedAt, openingFloat }
}

/**
 * Answers whether the open till must be closed before this person works. Where a pharmacy splits tills at handovers, only the
 * person who opened a till works in it.
 */
export const handoverDue = async (
  db: Db,
  pharmacyId: string,
  { openedBy }: OpenTill,
  { staff }: Actor,
): Promise<boolean> =>
  openedBy !== staff.staffMemberId && (await readPharmacySettings(db, pharmacyId)).splitTillAtHandover

/** The open till that money goes into or comes out of. To be called inside the transaction that moves the money. */
export const tillSessionForSale = async (
  db: Db,
  { pharmacyId, deviceId }: { pharmacyId: string; deviceId: string },
  seller: Actor,
): Promise<OpenTill> => {
  const till = await readOpenTillSession(db, deviceId)
  if (!till) return refuse('noOpenTillSession', 'Open the till with its float before selling.')
  if (await handoverDue(db, pharmacyId, till, seller)) {
    refuse(
      'tillHandoverDue',
      'This Pharmacy splits Till Sessions at handovers: count and close the open one, then open your own.',
    )
  }
  return till
}

const openTillOf = prepared((db, p: { deviceId: string }) =>
  db
    .selectFrom('till_sessions')
    .select(['id', 'opened_by', 'opened_at', 'opening_float'])
    .where('device_id', '=', p.deviceId)
    .where('closed_at', 'is', null)
    .orderBy('opened_at', 'desc')
    .limit(sql.lit(1)),
)
