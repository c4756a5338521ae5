/**
 * Decides which PIN of a person counts, in whatever order their PINs come to a PC.
 *
 * 1. The PIN that a person was added with counts until a PIN is set for them, or by them. Of several addings the earliest
 *    counts.
 * 2. Of the PINs set since, the one that nobody has replaced stands: see standing-changes.ts.
 * 3. A PIN that was hashed anew is the same PIN in another form. It clears no wrong tries, and says nothing of a PIN set
 *    since. Of several such forms of one hash the earliest by position counts.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import { index, integer, orNull, type Row, table, text } from '../database/table.ts'
import type { Transaction } from '../database/tables.ts'
import { type ChangesOf, entryType, type Subject } from '../projections/entry-type.ts'
import { fields, isText } from '../projections/payload-fields.ts'
import { standingPosition } from '../projections/standing-changes.ts'

export const pinHistory = table(
  'pin_history',
  {
    staff_member_id: text,
    position: text,
    /** "added", "reset", "changed" or "rehashed". */
    kind: text,
    pin_hash: text,
    one_time: orNull(integer),
    /** For a PIN that was hashed anew: the hash that it replaces. */
    replaces: orNull(text),
  },
  ['staff_member_id', 'position'],
  { indexes: [index('pin_history_rehashed', ['staff_member_id', 'replaces', 'position'], 'replaces is not null')] },
)

export interface PinReset {
  staffMemberId: string
  /** The hash of the one-time PIN. */
  pinHash: string
  by: string
}

export interface PinChanged {
  staffMemberId: string
  pinHash: string
}

export interface PinRehashed {
  staffMemberId: string
  replaces: string
  pinHash: string
}

type PinRow = Row<typeof pinHistory>

const pinOf = (staffMemberId: string): Subject => ({ kind: 'pin', id: staffMemberId })

const setsPin: ChangesOf<PinChanged> = {
  subject: ({ staffMemberId }) => pinOf(staffMemberId),
  stand: (trx, { payload: { staffMemberId } }) => settlePin(trx, staffMemberId),
}

export const standingPinEntries = {
  pinReset: entryType<PinReset>({
    version: 1,
    carries: fields<PinReset>({ staffMemberId: isText, pinHash: isText, by: isText }),
    needs: 'manageStaff',
    exception: ({ payload: { staffMemberId, by } }) => ({ kind: 'pinReset', staffMemberId, by }),
    changes: setsPin,
    activity: ({ by, staffMemberId }) => ({ activityType: 'staff', staffMemberId: by, about: staffMemberId }),
    apply: async (trx, { payload: { staffMemberId: staff_member_id, pinHash: pin_hash } }, position) => {
      await addPin(trx, { staff_member_id, position, kind: 'reset', pin_hash, one_time: 1, replaces: null })
    },
  }),

  pinChanged: entryType<PinChanged>({
    version: 1,
    carries: fields<PinChanged>({ staffMemberId: isText, pinHash: isText }),
    needs: null,
    changes: setsPin,
    activity: ({ staffMemberId }) => ({ activityType: 'staff', staffMemberId }),
    apply: async (trx, { payload: { staffMemberId: staff_member_id, pinHash: pin_hash } }, position) => {
      await addPin(trx, { staff_member_id, position, kind: 'changed', pin_hash, one_time: 0, replaces: null })
    },
  }),

  pinRehashed: entryType<PinRehashed>({
    version: 1,
    carries: fields<PinRehashed>({ staffMemberId: isText, replaces: isText, pinHash: isText }),
    needs: null,
    activity: ({ staffMemberId }) => ({ activityType: 'signIn', staffMemberId }),
    apply: async (trx, { payload: { staffMemberId, replaces, pinHash: pin_hash } }, position) => {
      const anew = { position, kind: 'rehashed', pin_hash, one_time: null, replaces }
      await addPin(trx, { staff_member_id: staffMemberId, ...anew })
      await settlePin(trx, staffMemberId)
    },
  }),
}

/** Writes the PIN that a person was added with. */
export const keepFirstPin = async (
  trx: Transaction,
  pin: Pick<PinRow, 'staff_member_id' | 'position' | 'pin_hash' | 'one_time'>,
): Promise<void> => {
  await addPin(trx, { ...pin, kind: 'added', replaces: null })
  await settlePin(trx, pin.staff_member_id)
}

const addPin = prepared((db, row: PinRow) =>
  db
    .insertInto('pin_history')
    .values(row)
    .onConflict(conflict => conflict.doNothing()),
)

/** Writes the PIN that counts to the person's row. If the person hasn't been added here yet, that is done when they are. */
const settlePin = async (trx: Transaction, id: string): Promise<void> => {
  const position = await standingPosition(trx, pinOf(id))
  const pin = position === null ? await firstPin.first(trx, { id }) : await pinAt.first(trx, { id, position })
  if (!pin) return
  const hash = await formNow(trx, id, pin.pin_hash)
  await standPin(trx, { id, hash, oneTime: pin.one_time === 1 ? 1 : 0, at: pin.position })
}

/** No PIN is hashed anew so often. Only forged entries go on longer, or in a circle. */
const FORMS_MAX = 20

const formNow = async (trx: Transaction, id: string, set: string): Promise<string> => {
  let hash = set
  for (let forms = 0; forms < FORMS_MAX; forms++) {
    const anew = await hashedAnew.first(trx, { id, hash })
    if (!anew) break
    hash = anew.pin_hash
  }
  return hash
}

const pinAt = prepared((db, p: { id: string; position: string }) =>
  db.selectFrom('pin_history').selectAll().where('staff_member_id', '=', p.id).where('position', '=', p.position),
)

const firstPin = prepared((db, p: { id: string }) =>
  db
    .selectFrom('pin_history')
    .selectAll()
    .where('staff_member_id', '=', p.id)
    .where('kind', '=', 'added')
    .orderBy('position')
    .limit(sql.lit(1)),
)

const hashedAnew = prepared((db, p: { id: string; hash: string }) =>
  db
    .selectFrom('pin_history')
    .select('pin_hash')
    .where('staff_member_id', '=', p.id)
    .where('replaces', '=', p.hash)
    .orderBy('position')
    .limit(sql.lit(1)),
)

const standPin = prepared((db, p: { id: string; hash: string; oneTime: number; at: string }) =>
  db
    .updateTable('staff_members')
    .set({ pin_hash: p.hash, pin_one_time: p.oneTime, pin_set_at: p.at })
    .where('id', '=', p.id),
)
