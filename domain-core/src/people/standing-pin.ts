/**
 * Which PIN of a person stands. PINs are set, reset and hashed anew on any PC and heard of in any order: each is kept
 * with its position, and the standing one is told from all of them, so that it is the same everywhere.
 *
 * Each names the PIN that it took the place of and comes after it, whatever their positions: a PIN that was reset on a PC
 * whose clock runs ahead can still be changed on the others.
 */
import { prepared } from '../database/prepared.ts'
import { integer, orNull, type Row, table, text } from '../database/table.ts'
import type { Transaction } from '../database/tables.ts'
import { entryType } from '../projections/entry-type.ts'
import { fields, isText, maybe } from '../projections/payload-fields.ts'

export const pinHistory = table(
  'pin_history',
  {
    staff_member_id: text,
    position: text,
    /** "added", "reset", "changed" or "rehashed". */
    kind: text,
    pin_hash: text,
    one_time: orNull(integer),
    /** The hash of the PIN that it took the place of, where that was known. */
    replaces: orNull(text),
  },
  ['staff_member_id', 'position'],
)

export interface PinReset {
  staffMemberId: string
  /** Of the one-time PIN. */
  pinHash: string
  replaces?: string
  by: string
}

export interface PinChanged {
  staffMemberId: string
  pinHash: string
  replaces?: string
}

export interface PinRehashed {
  staffMemberId: string
  replaces: string
  pinHash: string
}

type PinRow = Row<typeof pinHistory>

export const standingPinEntries = {
  pinReset: entryType<PinReset>({
    version: 1,
    carries: fields<PinReset>({ staffMemberId: isText, pinHash: isText, replaces: maybe(isText), by: isText }),
    needs: 'manageStaff',
    exception: ({ payload: { staffMemberId, by } }) => ({ kind: 'pinReset', staffMemberId, by }),
    apply: (trx, { payload: { staffMemberId, pinHash, replaces = null } }, position) =>
      keepPin(trx, {
        staff_member_id: staffMemberId,
        position,
        kind: 'reset',
        pin_hash: pinHash,
        one_time: 1,
        replaces,
      }),
  }),

  pinChanged: entryType<PinChanged>({
    version: 1,
    carries: fields<PinChanged>({ staffMemberId: isText, pinHash: isText, replaces: maybe(isText) }),
    needs: null,
    apply: (trx, { payload: { staffMemberId, pinHash, replaces = null } }, position) =>
      keepPin(trx, {
        staff_member_id: staffMemberId,
        position,
        kind: 'changed',
        pin_hash: pinHash,
        one_time: 0,
        replaces,
      }),
  }),

  pinRehashed: entryType<PinRehashed>({
    version: 1,
    carries: fields<PinRehashed>({ staffMemberId: isText, replaces: isText, pinHash: isText }),
    needs: null,
    apply: (trx, { payload: { staffMemberId, replaces, pinHash } }, position) =>
      keepPin(trx, {
        staff_member_id: staffMemberId,
        position,
        kind: 'rehashed',
        pin_hash: pinHash,
        one_time: null,
        replaces,
      }),
  }),
}

const insertPin = prepared((db, row: PinRow) =>
  db
    .insertInto('pin_history')
    .values(row)
    .onConflict(conflict => conflict.doNothing()),
)

const pinsOf = prepared((db, p: { id: string }) =>
  db.selectFrom('pin_history').selectAll().where('staff_member_id', '=', p.id).orderBy('position'),
)

/** Changes nobody who is not added yet: their adding tells the standing PIN again. */
const standPin = prepared((db, p: { id: string; hash: string; oneTime: number; at: string }) =>
  db
    .updateTable('staff_members')
    .set({ pin_hash: p.hash, pin_one_time: p.oneTime, pin_set_at: p.at })
    .where('id', '=', p.id),
)

export const keepPin = async (trx: Transaction, row: PinRow): Promise<void> => {
  await insertPin(trx, row)
  const id = row.staff_member_id
  const standing = standingPin(await pinsOf(trx, { id }))
  if (standing) await standPin(trx, { id, ...standing })
}

interface StandingPin {
  hash: string
  oneTime: number
  at: string
}

/** Takes the PINs in the order of their positions. */
const standingPin = (pins: readonly PinRow[]): StandingPin | null =>
  inMadeOrder(pins).reduce<StandingPin | null>(
    (standing, { kind, pin_hash: hash, one_time: oneTime, replaces, position: at }) => {
      // The same PIN in another form: it clears no wrong tries, and says nothing of a PIN set since.
      if (kind === 'rehashed') {
        return standing?.hash === replaces ? { hash, oneTime: standing.oneTime, at: standing.at } : standing
      }
      // Only the earliest adding counts.
      if (kind === 'added' && standing) return standing
      return { hash, oneTime: oneTime === 1 ? 1 : 0, at }
    },
    null,
  )

/** By position, but none before the PIN that it took the place of. */
const inMadeOrder = (pins: readonly PinRow[]): PinRow[] => {
  const left = [...pins]
  return pins.flatMap(() => {
    const next = left.findIndex(pin => !left.some(other => other !== pin && other.pin_hash === pin.replaces))
    return left.splice(Math.max(next, 0), 1)
  })
}
