/**
 * A pharmacist is a staff member who holds a registration: a number and, usually, the last day on which it holds.
 */
import { prepared } from '../database/prepared.ts'
import { orNull, type Row, table, text } from '../database/table.ts'
import type { Db } from '../database/tables.ts'
import { entryType } from '../projections/entry-type.ts'

/** The latest by position stands; a cleared registration keeps its row without a number. */
export const pharmacistRegistrations = table(
  'pharmacist_registrations',
  { staff_member_id: text, number: orNull(text), expiry: orNull(text), set_at: text },
  ['staff_member_id'],
)

export interface PharmacistRegistrationSet {
  staffMemberId: string
  number: string | null
  expiry: string | null
  /** Nobody, for what came with the sign-up. */
  by: string | null
}

export interface Registration {
  number: string
  /** The last day on which it holds; it never ends without one. */
  expiry: string | null
}

export const registrationEntries = {
  pharmacistRegistrationSet: entryType<PharmacistRegistrationSet>({
    version: 1,
    needs: 'owner',
    exception: ({ payload: { staffMemberId, by } }) =>
      by === null ? null : { kind: 'staffChange', staffMemberId, by },
    apply: async (trx, { payload: { staffMemberId, number, expiry } }, position) => {
      await setRegistration(trx, { staff_member_id: staffMemberId, number, expiry, set_at: position })
    },
  }),
}

const setRegistration = prepared((db, row: Row<typeof pharmacistRegistrations>) =>
  db
    .insertInto('pharmacist_registrations')
    .values(row)
    .onConflict(conflict =>
      conflict
        .column('staff_member_id')
        .doUpdateSet(({ ref }) => ({
          number: ref('excluded.number'),
          expiry: ref('excluded.expiry'),
          set_at: ref('excluded.set_at'),
        }))
        .whereRef('pharmacist_registrations.set_at', '<', 'excluded.set_at'),
    ),
)

const registrationOf = prepared((db, p: { id: string }) =>
  db.selectFrom('pharmacist_registrations').select(['number', 'expiry']).where('staff_member_id', '=', p.id),
)

export const readRegistration = async (db: Db, staffMemberId: string): Promise<Registration | null> => {
  const row = await registrationOf.first(db, { id: staffMemberId })
  return row?.number ? { number: row.number, expiry: row.expiry } : null
}

/** Through its last day. */
export const isValidOn = ({ expiry }: Registration, day: string): boolean => expiry === null || expiry >= day
