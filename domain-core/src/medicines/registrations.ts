/**
 * A pharmacist is a staff member who holds a registration: a number and, usually, the last day on which it holds.
 */
import { sql } from 'kysely'
import { textsIn } from '../database/dialect.ts'
import { prepared } from '../database/prepared.ts'
import { put } from '../database/standing.ts'
import { orNull, table, text } from '../database/table.ts'
import type { Db, Transaction } from '../database/tables.ts'
import type { StaffMember, WriteAs } from '../people/actor.ts'
import { findStaffHere } from '../people/staff-members.ts'
import { appliesNothing, entryType } from '../projections/entry-type.ts'
import { fields, isText, orNone } from '../projections/payload-fields.ts'
import { daysBetween, isCalendarDate } from '../vocabulary/calendar.ts'
import { refuse } from '../vocabulary/refusal.ts'
import type { Scope } from '../vocabulary/scope.ts'
import type { PharmacistStamp } from './dispensing.ts'
import { REGISTRATION_NUMBER_MAX, REGISTRATION_WARNING_DAYS } from './medicine-rules.ts'

/** The registration that counts now. A cleared one keeps its row, without a number. */
export const pharmacistRegistrations = table(
  'pharmacist_registrations',
  { staff_member_id: text, number: orNull(text), expiry: orNull(text), set_at: text },
  ['staff_member_id'],
)

export interface PharmacistRegistrationSet {
  staffMemberId: string
  number: string | null
  expiry: string | null
  /** Null when it came with the sign-up. */
  by: string | null
}

export interface Registration {
  number: string
  /** The last day on which it holds; it never ends without one. */
  expiry: string | null
}

/** A registration as people see it, with its state on that day. */
export interface RegistrationView extends Registration {
  state: 'valid' | 'expiring' | 'expired'
  /** Zero on its last day, and below zero after it; null when it never ends. */
  daysLeft: number | null
}

export interface RegistrationsDeps {
  scope: Scope
  writeAs: WriteAs
}

export const openRegistrations = ({ scope, writeAs }: RegistrationsDeps) => ({
  commands: {
    /** A number that is null clears the registration, and only that does. */
    setPharmacistRegistration: async (set: {
      staffMemberId: string
      number: string | null
      expiry?: string | null
    }) => {
      const { staffMemberId } = set
      const number = registrationNumber(set.number)
      if (number === null && set.number !== null) {
        refuse('invalidRegistration', 'A Pharmacist Registration needs its number (or clear it).')
      }
      refuseLongNumber(number)
      const expiry = number === null ? null : (set.expiry ?? null)
      if (expiry !== null && !isCalendarDate(expiry)) {
        refuse('invalidRegistration', 'An expiry is a real date, written YYYY-MM-DD.')
      }
      await writeAs('owner', async (trx, add, actor) => {
        await findStaffHere(trx, scope, staffMemberId)
        const held = await readRegistration(trx, staffMemberId)
        if ((held?.number ?? null) === number && (held?.expiry ?? null) === expiry) return
        if (number !== null) await refuseTakenNumber(trx, scope.businessId, staffMemberId, number)
        await add('pharmacistRegistrationSet', { staffMemberId, number, expiry, by: actor.staff.staffMemberId })
      })
      return {}
    },
  },
})

/**
 * Finds a pharmacist who may authorise a sale or go on duty: someone who works here, with a registration that holds today and
 * a PIN of their own. Refuses anybody else.
 */
export const findPharmacist = async (
  trx: Transaction,
  scope: Scope,
  today: string,
  staffMemberId: unknown,
): Promise<{ staff: StaffMember; stamp: PharmacistStamp }> => {
  const staff = await findStaffHere(trx, scope, staffMemberId)
  const { name } = staff
  const registration = await readRegistration(trx, staff.staffMemberId)
  if (!registration) return refuse('notAPharmacist', `${name} holds no Pharmacist Registration.`)
  const { number, expiry } = registration
  if (!isValidOn(registration, today)) {
    refuse('registrationExpired', `${name}'s Pharmacist Registration expired on ${expiry}, so they can't authorise.`)
  }
  if (staff.mustChangePin) refuse('mustChangePin', `${name} must choose their own PIN first.`)
  return { staff, stamp: { staffMemberId: staff.staffMemberId, registrationNumber: number } }
}

/** Null for what is no text, and for blanks alone. */
export const registrationNumber = (value: unknown): string | null =>
  (typeof value === 'string' && value.trim().replace(/\s+/g, ' ')) || null

export const refuseLongNumber = (number: string | null): void => {
  if (number !== null && number.length > REGISTRATION_NUMBER_MAX) {
    refuse('invalidRegistration', `A registration number is at most ${REGISTRATION_NUMBER_MAX} characters.`)
  }
}

/**
 * Refuses a number that somebody else has. People who were removed everywhere don't count, so that they can be added again as
 * someone new.
 */
const refuseTakenNumber = async (
  trx: Transaction,
  businessId: string,
  staffMemberId: string,
  number: string,
): Promise<void> => {
  const holder = await trx
    .selectFrom('pharmacist_registrations')
    .innerJoin('staff_members', 'staff_members.id', 'pharmacist_registrations.staff_member_id')
    .select('name')
    .where('business_id', '=', businessId)
    .where('staff_members.id', '!=', staffMemberId)
    .where(sql`lower(number)`, '=', number.toLowerCase())
    .where(({ or, eb, exists, selectFrom }) =>
      or([
        eb('owner', '=', 1),
        exists(
          selectFrom('staff_roles')
            .select('pharmacy_id')
            .whereRef('staff_roles.staff_member_id', '=', 'staff_members.id')
            .where('removed', '=', 0)
            .where('role_ids', '!=', '[]'),
        ),
      ]),
    )
    .executeTakeFirst()
  if (holder) refuse('registrationNumberTaken', `${holder.name} already holds registration ${number}.`)
}

export const registrationEntries = {
  pharmacistRegistrationSet: entryType<PharmacistRegistrationSet>({
    version: 1,
    carries: fields<PharmacistRegistrationSet>({
      staffMemberId: isText,
      number: orNone(isText),
      expiry: orNone(isText),
      by: orNone(isText),
    }),
    needs: 'owner',
    exception: ({ payload: { staffMemberId, by } }) =>
      by === null ? null : { kind: 'staffChange', staffMemberId, by },
    changes: {
      subject: ({ staffMemberId }) => ({ kind: 'registration', id: staffMemberId }),
      stand: async (trx, { payload: { staffMemberId, number, expiry } }, position) => {
        await putRegistration(trx, { staff_member_id: staffMemberId, number, expiry, set_at: position })
      },
    },
    activity: ({ by, staffMemberId, number }) => ({
      activityType: 'staff',
      staffMemberId: by,
      about: staffMemberId,
      subject: number,
    }),
    apply: appliesNothing,
  }),
}

const putRegistration = put(pharmacistRegistrations)

const registrationOf = prepared((db, p: { id: string }) =>
  db.selectFrom('pharmacist_registrations').select(['number', 'expiry']).where('staff_member_id', '=', p.id),
)

export const readRegistration = async (db: Db, staffMemberId: string): Promise<Registration | null> => {
  const row = await registrationOf.first(db, { id: staffMemberId })
  return row?.number ? { number: row.number, expiry: row.expiry } : null
}

const registrationsOf = prepared((db, p: { ids: string }) =>
  db
    .selectFrom('pharmacist_registrations')
    .select(['staff_member_id', 'number', 'expiry'])
    .where(sql<boolean>`staff_member_id in ${textsIn(db, p.ids)}`),
)

/** The registrations of many people at once, by person. */
export const readRegistrations = async (
  db: Db,
  staffMemberIds: readonly string[],
): Promise<Map<string, Registration>> => {
  const rows = await registrationsOf(db, { ids: JSON.stringify(staffMemberIds) })
  return new Map(
    rows.flatMap(({ staff_member_id: id, number, expiry }) => (number ? [[id, { number, expiry }] as const] : [])),
  )
}

export const registrationView = ({ number, expiry }: Registration, today: string): RegistrationView => {
  if (expiry === null) return { number, expiry, daysLeft: null, state: 'valid' }
  const daysLeft = daysBetween(today, expiry)
  const state = daysLeft < 0 ? 'expired' : daysLeft <= REGISTRATION_WARNING_DAYS ? 'expiring' : 'valid'
  return { number, expiry, daysLeft, state }
}

/** Answers whether the registration holds on the day. It does on its last day. */
export const isValidOn = ({ expiry }: Registration, day: string): boolean => expiry === null || expiry >= day
