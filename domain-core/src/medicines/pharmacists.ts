/**
 * The pharmacists of a pharmacy, as the counter picks them, and when each was on duty.
 */
import { expressionBuilder, sql } from 'kysely'
import { textsOf } from '../database/dialect.ts'
import type { Db, Schema } from '../database/tables.ts'
import type { Actor, RequireActor } from '../people/actor.ts'
import { idsWithWordFrom } from '../people/names.ts'
import { readPharmacySettings } from '../people/pharmacy-settings.ts'
import type { StaffView } from '../people/staff-lists.ts'
import { readStaffNames } from '../people/staff-members.ts'
import {
  DUTY_FILTERS,
  dayRange,
  HISTORY_ORDERS,
  type ListPage,
  optionalText,
  pageSize,
  readChoice,
  textWords,
  wordsToFind,
} from '../vocabulary/lists.ts'
import { countRows, keysetPage, keysetSelect, likePattern, textKey } from '../vocabulary/paging.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { type DutyEndReason, isEndReason, readCurrentDuty } from './duty.ts'
import { DUTY_CONFIRM_AFTER_MS } from './medicine-rules.ts'
import { readRegistration, registrationView } from './registrations.ts'

export interface DutyPeriodView {
  dutyId: string
  staffMemberId: string
  name: string
  /** As it was when the duty started. */
  registrationNumber: string
  startedAt: number
  startedByName: string
  confirmedAt: number | null
  endedAt: number | null
  endReason: DutyEndReason | null
  /** Empty while the duty goes on. */
  endedByName: string
  deviceId: string
  thisDevice: boolean
}

export interface DutyPeriodsQuestion {
  text?: string
  filter?: (typeof DUTY_FILTERS)[number] | null
  order?: (typeof HISTORY_ORDERS)[number] | null
  staffMemberId?: string | null
  from?: string | null
  to?: string | null
  limit?: number
  after?: string | null
}

export interface PharmacistsDeps {
  db: Db
  scope: Scope
  device: { id: string }
  clock: { correctedNow(): number }
  countryPack: { timeZone: string }
  today: () => string
  requireActor: RequireActor
  requireDispensingReader: (db: Db) => Promise<Actor>
  staffHere: () => Promise<StaffView[]>
}

export const openPharmacists = (deps: PharmacistsDeps) => {
  const { db, scope, device, clock, countryPack, today, requireActor, requireDispensingReader, staffHere } = deps
  const { businessId, pharmacyId } = scope

  return {
    queries: {
      /** Everyone who works here and holds a registration, valid or not. */
      pharmacists: async () => {
        await requireActor(db)
        const { superintendentPharmacistId } = await readPharmacySettings(db, pharmacyId)
        const duty = await readCurrentDuty(db, pharmacyId)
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

      pharmacistOnDuty: async () => {
        await requireActor(db)
        const duty = await readCurrentDuty(db, pharmacyId)
        if (!duty) return null
        const { staff_member_id: staffMemberId, started_at, confirmed_at: confirmedAt } = duty
        const startedAt = started_at ?? 0
        const registration = await readRegistration(db, staffMemberId)
        return {
          dutyId: duty.id,
          staffMemberId,
          name: (await readStaffNames(db, businessId)).get(staffMemberId) ?? '',
          registrationNumber: duty.registration_number ?? '',
          /** As it is now. */
          registration: registration && registrationView(registration, today()),
          startedAt,
          confirmedAt,
          confirmDue: clock.correctedNow() - (confirmedAt ?? startedAt) >= DUTY_CONFIRM_AFTER_MS,
          deviceId: duty.device_id ?? '',
          thisDevice: duty.device_id === device.id,
        }
      },

      dutyPeriods: async (question: DutyPeriodsQuestion): Promise<ListPage<DutyPeriodView>> => {
        await requireDispensingReader(db)
        const filter = readChoice(DUTY_FILTERS, question.filter, 'all', 'filter of Duty Periods')
        const order = readChoice(HISTORY_ORDERS, question.order, 'newest', 'order of Duty Periods')
        const { from, before } = dayRange(question, countryPack.timeZone)
        const staffMemberId = optionalText(question.staffMemberId, 'A Staff Member')
        const limit = pageSize(question.limit)
        const names = await readStaffNames(db, businessId)

        let found = db
          .selectFrom('duty_periods')
          .selectAll()
          .where('pharmacy_id', '=', pharmacyId)
          .where('start_position', 'is not', null)
        if (filter === 'ongoing') found = found.where('ended_at', 'is', null)
        else if (filter !== 'all') found = found.where('end_reason', '=', filter)
        if (staffMemberId !== null) found = found.where('staff_member_id', '=', staffMemberId)
        if (from !== null) found = found.where('started_at', '>=', from)
        if (before !== null) found = found.where('started_at', '<', before)
        for (const word of wordsToFind(textWords(question.text))) {
          found = found.where(({ eb, or }) =>
            or([
              eb('staff_member_id', 'in', textsOf(db, idsWithWordFrom(names, word))),
              eb(sql`lower(registration_number)`, 'like', likePattern('%', word)),
            ]),
          )
        }

        const rows = await keysetSelect(found, BY_START[order], question.after, limit).execute()
        const nameOf = (id: string | null) => names.get(id ?? '') ?? ''
        return keysetPage(
          rows,
          limit,
          row => [row.start_position ?? ''],
          row => ({
            dutyId: row.id,
            staffMemberId: row.staff_member_id,
            name: nameOf(row.staff_member_id),
            registrationNumber: row.registration_number ?? '',
            startedAt: row.started_at ?? 0,
            startedByName: nameOf(row.started_by),
            confirmedAt: row.confirmed_at,
            endedAt: row.ended_at,
            endReason: isEndReason(row.end_reason) ? row.end_reason : null,
            endedByName: nameOf(row.ended_by),
            deviceId: row.device_id ?? '',
            thisDevice: row.device_id === device.id,
          }),
          await countRows(found),
        )
      },
    },
  }
}

const start = textKey(expressionBuilder<Schema, 'duty_periods'>().ref('start_position').$castTo<string>())

const BY_START = {
  newest: { direction: 'desc', keys: [start] },
  oldest: { direction: 'asc', keys: [start] },
} as const
