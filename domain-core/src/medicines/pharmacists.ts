/**
 * The pharmacists of a pharmacy, and when one was on duty to supervise the sale of medicines.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import { bigint, index, orNull, table, text } from '../database/table.ts'
import type { Db } from '../database/tables.ts'
import type { RequireActor } from '../people/actor.ts'
import { readPharmacySettings } from '../people/pharmacy-settings.ts'
import type { StaffView } from '../people/staff-lists.ts'
import type { Scope } from '../vocabulary/scope.ts'

/** A period's start, confirmations and end may be heard in any order: each fills its own columns and leaves the rest. */
export const dutyPeriods = table(
  'duty_periods',
  {
    id: text,
    pharmacy_id: text,
    staff_member_id: text,
    device_id: orNull(text),
    till_session_id: orNull(text),
    registration_number: orNull(text),
    started_at: orNull(bigint),
    start_position: orNull(text),
    started_by: orNull(text),
    confirmed_at: orNull(bigint),
    ended_at: orNull(bigint),
    end_position: orNull(text),
    /** "handover", "markedOff" or "tillClosed". */
    end_reason: orNull(text),
    ended_by: orNull(text),
  },
  ['id'],
  { indexes: [index('duty_periods_start', ['pharmacy_id', 'start_position'])] },
)

export interface PharmacistsDeps {
  db: Db
  scope: Scope
  requireActor: RequireActor
  staffHere: () => Promise<StaffView[]>
}

export const openPharmacists = ({ db, scope, requireActor, staffHere }: PharmacistsDeps) => ({
  queries: {
    /** Everyone who works here and holds a registration, valid or not. */
    pharmacists: async () => {
      await requireActor(db)
      const { superintendentPharmacistId } = await readPharmacySettings(db, scope.pharmacyId)
      const duty = await readCurrentDuty(db, scope.pharmacyId)
      return (await staffHere()).flatMap(({ pharmacistRegistration: registration, ...person }) => {
        if (!registration) return []
        const { staffMemberId, name, lockedUntil, mustChangePin } = person
        return {
          staffMemberId,
          name,
          registration,
          lockedUntil,
          superintendent: superintendentPharmacistId === staffMemberId,
          onDuty: duty?.staff_member_id === staffMemberId,
          mustChangePin,
        }
      })
    },
  },
})

const currentDuty = prepared((db, p: { pharmacy: string }) =>
  db
    .selectFrom('duty_periods')
    .selectAll()
    .where('pharmacy_id', '=', p.pharmacy)
    .where('start_position', 'is not', null)
    .where('ended_at', 'is', null)
    .orderBy('start_position', 'desc')
    .limit(sql.lit(1)),
)

/** PCs that were apart may each have started one: the latest by position is the one in force. */
export const readCurrentDuty = (db: Db, pharmacyId: string) => currentDuty.first(db, { pharmacy: pharmacyId })
