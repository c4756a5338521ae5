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

/** Opening and close may be heard in any order: each fills its own columns and leaves the rest. */
export const tillSessions = table(
  'till_sessions',
  {
    id: text,
    pharmacy_id: text,
    device_id: text,
    opened_by: orNull(text),
    opened_at: orNull(bigint),
    opening_float: orNull(bigint),
    /** Null while only a close has been heard of; such a session is shown nowhere. */
    opened_position: orNull(text),
    closed_by: orNull(text),
    closed_at: orNull(bigint),
    expected_cash: orNull(bigint),
    counted_cash: orNull(bigint),
    /** Counted less expected. */
    variance: orNull(bigint),
  },
  ['id'],
  {
    indexes: [
      index('till_sessions_device', ['device_id', 'opened_position']),
      // Every sale asks for the one that is open.
      index('till_sessions_open', ['device_id', 'opened_at'], 'closed_at is null'),
      index('till_sessions_opened', ['opened_at', 'id']),
    ],
  },
)

/** A till closed twice keeps both closes: the first by position stands. */
export const tillCloses = table(
  'till_closes',
  {
    entry_id: text,
    till_session_id: text,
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
  if (!till || till.opened_at === null || till.opened_by === null) return null
  return {
    tillSessionId: till.id,
    openedBy: till.opened_by,
    openedAt: till.opened_at,
    openingFloat: till.opening_float ?? 0,
  }
}

/** Where a pharmacy splits tills at handovers, only who opened one works in it. */
export const handoverDue = async (
  db: Db,
  pharmacyId: string,
  { openedBy }: OpenTill,
  { staff }: Actor,
): Promise<boolean> =>
  openedBy !== staff.staffMemberId && (await readPharmacySettings(db, pharmacyId)).splitTillAtHandover

/** The till that money goes into or comes out of, whoever moves it. Asked inside the transaction that moves it. */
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
    .where('opened_at', 'is not', null)
    .orderBy('opened_at', 'desc')
    .limit(sql.lit(1)),
)
