/**
 * Staff sign in with a PIN. Five wrong ones in a row lock a person out of this PC for five minutes.
 *
 * A wrong PIN is an answer, not a refusal: its entry is kept, so the count outlives a restart. Each PC counts for itself.
 * Checking a PIN takes long on purpose. So it is done before the transaction, and inside it the result counts only if the
 * person still has the PIN that was checked against.
 */
import { sql } from 'kysely'
import { unindexed } from '../database/dialect.ts'
import { prepared } from '../database/prepared.ts'
import { bigint, integer, orNull, type Row, table, text } from '../database/table.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { CLOCK_TOLERANCE_MS } from '../log/append.ts'
import type { Entry } from '../log/entry.ts'
import { deviceAt } from '../log/position.ts'
import type { Add, WriteEntries } from '../log/write-entries.ts'
import { entryType } from '../projections/entry-type.ts'
import { fields, isFlag, isText, isWhole } from '../projections/payload-fields.ts'
import { unchecked } from '../vocabulary/checks.ts'
import { refuse } from '../vocabulary/refusal.ts'
import type { Scope } from '../vocabulary/scope.ts'
import type { StaffMember } from './actor.ts'
import { isLockedOut, LOCKOUT_MS } from './lockout.ts'
import { checkNewPin, type PinHasher } from './pins.ts'
import type { ActingSession } from './session.ts'
import { findStaffHere, readStaffMember } from './staff-members.ts'

export const signInAttempts = table(
  'sign_in_attempts',
  {
    device_id: text,
    staff_member_id: text,
    failures_in_a_row: integer,
    locked_until: orNull(bigint),
    /** The sequence of the entry that set the row. Only a later entry of the same PC replaces it. */
    sequence: bigint,
    set_at: text,
  },
  ['device_id', 'staff_member_id'],
)

const WRONG_PINS_BEFORE_LOCKOUT = 5
const REPEATED_LOCKOUTS = 3
const REPEATED_LOCKOUT_WINDOW_MS = 86_400_000

export interface StaffSignedIn {
  staffMemberId: string
}

export interface PinRefused {
  staffMemberId: string
  /** Including this one. */
  failuresInARow: number
}

export interface StaffLockedOut {
  staffMemberId: string
  lockedUntil: number
  /** The lockouts on this PC, including this one. */
  lockoutsInLastDay: number
  repeated: boolean
}

/** The answer to a wrong PIN. */
export type PinRefusal = { outcome: 'wrongPin'; triesLeft: number } | { outcome: 'lockedOut'; lockedUntil: number }

/** A PIN as it was given, and what a first check found before anything was written. */
export interface PinAttempt {
  pin: string
  checked: { staffMemberId: string; pinHash: string; right: boolean } | null
}

/** The two steps in which a command checks somebody's PIN: before its transaction, and inside it. */
export type PinChecks = Pick<ReturnType<typeof openSignIn>, 'checkPinFirst' | 'checkPin'>

export interface SignInDeps {
  db: Db
  scope: Scope
  device: { id: string }
  clock: { correctedNow(): number }
  pins: PinHasher
  writeEntries: WriteEntries
  session: ActingSession
}

export const openSignIn = ({ db, scope, device, clock, pins, writeEntries, session }: SignInDeps) => {
  const checkPinFirst = async (staffMemberId: unknown, given: unknown): Promise<PinAttempt> => {
    const pin = typeof given === 'string' ? given : ''
    const staff = typeof staffMemberId === 'string' ? await readStaffMember(db, scope, staffMemberId) : null
    if (!staff) return { pin, checked: null }
    const { lockedUntil } = await readSignInAttempts(db, device.id, staff.staffMemberId)
    if (isLockedOut(lockedUntil, clock.correctedNow())) return { pin, checked: null }
    const { pinHash } = staff
    return { pin, checked: { staffMemberId: staff.staffMemberId, pinHash, right: await pins.verify(pin, pinHash) } }
  }

  const isRight = async ({ staffMemberId, pinHash }: StaffMember, { pin, checked }: PinAttempt): Promise<boolean> =>
    checked?.staffMemberId === staffMemberId && checked.pinHash === pinHash ? checked.right : pins.verify(pin, pinHash)

  /**
   * Null when the PIN is right. Otherwise it records the wrong try, so the caller must answer the refusal: if it throws, the
   * entry is lost.
   */
  const checkPin = async (
    trx: Transaction,
    add: Add,
    staff: StaffMember,
    attempt: PinAttempt,
  ): Promise<PinRefusal | null> => {
    const { staffMemberId } = staff
    const now = clock.correctedNow()
    const attempts = await readSignInAttempts(trx, device.id, staffMemberId)
    if (isLockedOut(attempts.lockedUntil, now)) return { outcome: 'lockedOut', lockedUntil: attempts.lockedUntil }
    if (await isRight(staff, attempt)) return null

    const failuresInARow = attempts.failuresInARow + 1
    await add('pinRefused', { staffMemberId, failuresInARow })
    if (failuresInARow < WRONG_PINS_BEFORE_LOCKOUT) {
      return { outcome: 'wrongPin', triesLeft: WRONG_PINS_BEFORE_LOCKOUT - failuresInARow }
    }
    const lockedUntil = now + LOCKOUT_MS
    const lockoutsInLastDay =
      1 + (await countLockoutsSince(trx, device.id, staffMemberId, now - REPEATED_LOCKOUT_WINDOW_MS))
    const repeated = lockoutsInLastDay >= REPEATED_LOCKOUTS
    await add('staffLockedOut', { staffMemberId, lockedUntil, lockoutsInLastDay, repeated })
    return { outcome: 'lockedOut', lockedUntil }
  }

  /**
   * Answers a function that refuses if there was a sign-out, another sign-in or a newly loaded page since: then nobody waits
   * any more for what began before.
   */
  const watchSession = () => {
    const begun = session.sessionNumber()
    return (): void => {
      if (session.sessionNumber() !== begun) refuse('notSignedIn', 'Nobody is signed in.')
    }
  }

  return {
    checkPinFirst,
    checkPin,
    commands: {
      signIn: async (command: { staffMemberId: string; pin: string }) => {
        // Before the first wait: while someone signs in, nothing is done in the name of the person who was signed in before.
        session.signOut()
        const refuseIfOvertaken = watchSession()
        const { staffMemberId } = command
        const attempt = await checkPinFirst(staffMemberId, command.pin)
        const { checked, pin } = attempt
        const anew =
          checked?.right && pins.needsRehash(checked.pinHash)
            ? { replaces: checked.pinHash, pinHash: await pins.hash(pin) }
            : null
        const outcome = await writeEntries(async (trx, add) => {
          const staff = await findStaffHere(trx, scope, staffMemberId)
          const refusal = await checkPin(trx, add, staff, attempt)
          if (refusal) return refusal
          const replaces = staff.pinHash
          if (pins.needsRehash(replaces)) {
            const pinHash = anew?.replaces === replaces ? anew.pinHash : await pins.hash(pin)
            await add('pinRehashed', { staffMemberId, replaces, pinHash })
          }
          refuseIfOvertaken()
          await add('staffSignedIn', { staffMemberId })
          return { outcome: 'signedIn' as const, mustChangePin: staff.mustChangePin }
        })
        if (outcome.outcome !== 'signedIn') return outcome
        refuseIfOvertaken()
        session.signIn({ staffMemberId, mustChangePin: outcome.mustChangePin })
        return outcome
      },

      signOut: async () => {
        session.signOut()
        return {}
      },

      /** For a person who signed in with a one-time PIN. */
      changePin: async (command: { newPin: string }) => {
        const person = session.person()
        if (!person?.mustChangePin) {
          return refuse('notPermitted', 'Ask someone who manages staff to reset your PIN.')
        }
        const refuseIfOvertaken = watchSession()
        const { staffMemberId } = person
        const pin = checkNewPin(unchecked(command).newPin)
        const pinHash = await pins.hash(pin)
        const asGiven = await checkPinFirst(staffMemberId, pin)
        await writeEntries(async (trx, add) => {
          const { staff } = await session.requireActor(trx, null, { duringPinChange: true })
          refuseIfOvertaken()
          if (await isRight(staff, asGiven)) {
            refuse('pinUnchanged', 'Choose a PIN different from the one you were given.')
          }
          await add('pinChanged', { staffMemberId, pinHash })
        })
        if (session.person()?.staffMemberId === staffMemberId) session.signIn({ staffMemberId, mustChangePin: false })
        return {}
      },
    },
  }
}

export const signInEntries = {
  staffSignedIn: entryType<StaffSignedIn>({
    version: 1,
    carries: fields<StaffSignedIn>({ staffMemberId: isText }),
    needs: null,
    doer: ({ staffMemberId }) => staffMemberId,
    activity: ({ staffMemberId }) => ({ activityType: 'signIn', staffMemberId }),
    apply: (trx, entry, position) => startAfresh(trx, entry, position, entry.payload.staffMemberId),
  }),

  pinRefused: entryType<PinRefused>({
    version: 1,
    carries: fields<PinRefused>({ staffMemberId: isText, failuresInARow: isWhole }),
    needs: null,
    activity: ({ staffMemberId }) => ({ activityType: 'signIn', staffMemberId }),
    apply: (trx, entry, position) => {
      const { staffMemberId, failuresInARow } = entry.payload
      return noteAttempt(trx, entry, position, { staffMemberId, failuresInARow, lockedUntil: null })
    },
  }),

  staffLockedOut: entryType<StaffLockedOut>({
    version: 1,
    carries: fields<StaffLockedOut>({
      staffMemberId: isText,
      lockedUntil: isWhole,
      lockoutsInLastDay: isWhole,
      repeated: isFlag,
    }),
    needs: null,
    exception: ({ payload: { repeated, staffMemberId } }) =>
      repeated ? { kind: 'repeatedLockouts', staffMemberId } : null,
    activity: ({ staffMemberId }) => ({ activityType: 'signIn', staffMemberId }),
    apply: (trx, entry, position) => {
      const { staffMemberId, lockedUntil } = entry.payload
      return noteAttempt(trx, entry, position, { staffMemberId, failuresInARow: 0, lockedUntil })
    },
  }),
}

/** A right PIN, given to sign in, to approve or to authorise, ends the person's count of wrong ones on that PC. */
export const startAfresh = (
  trx: Transaction,
  entry: Pick<Entry, 'deviceId' | 'sequence'>,
  position: string,
  staffMemberId: string,
): Promise<void> => noteAttempt(trx, entry, position, { staffMemberId, failuresInARow: 0, lockedUntil: null })

interface Attempts {
  failuresInARow: number
  lockedUntil: number | null
}

const noteAttempt = async (
  trx: Transaction,
  { deviceId, sequence }: Pick<Entry, 'deviceId' | 'sequence'>,
  position: string,
  { staffMemberId, failuresInARow, lockedUntil }: Attempts & { staffMemberId: string },
): Promise<void> => {
  await setAttempts(trx, {
    device_id: deviceId,
    staff_member_id: staffMemberId,
    failures_in_a_row: failuresInARow,
    locked_until: lockedUntil,
    sequence,
    set_at: position,
  })
}

const setAttempts = prepared((db, row: Row<typeof signInAttempts>) =>
  db
    .insertInto('sign_in_attempts')
    .values(row)
    .onConflict(conflict =>
      conflict
        .columns(['device_id', 'staff_member_id'])
        .doUpdateSet(({ ref }) => ({
          failures_in_a_row: ref('excluded.failures_in_a_row'),
          locked_until: ref('excluded.locked_until'),
          sequence: ref('excluded.sequence'),
          set_at: ref('excluded.set_at'),
        }))
        .whereRef('sign_in_attempts.sequence', '<', 'excluded.sequence'),
    ),
)

const triesHere = (db: Db, deviceId: string) =>
  db
    .selectFrom('sign_in_attempts as tried')
    .innerJoin('staff_members as staff', 'staff.id', 'tried.staff_member_id')
    .innerJoin('entries as entry', join =>
      join.onRef('entry.device_id', '=', 'tried.device_id').onRef('entry.sequence', '=', 'tried.sequence'),
    )
    .select(['tried.device_id', 'tried.staff_member_id', 'tried.failures_in_a_row', 'tried.locked_until'])
    .select(['tried.set_at', 'staff.pin_set_at', 'entry.order_key', 'entry.corrected_time'])
    .where('tried.device_id', '=', deviceId)

type Tried = Awaited<ReturnType<ReturnType<typeof triesHere>['executeTakeFirstOrThrow']>>

/**
 * Answers whether a person's wrong tries still count. A PIN that was set after the last try clears them.
 *
 * But a PIN that was set on another PC, with a fast clock, may have a later position than tries that came after it. An entry
 * is put up to 5 minutes ahead of its own time, in order to follow what its PC has heard of. So if the last try was put that
 * far ahead, it counts as one that followed the PIN: or no wrong try ever would count.
 */
const stillCounts = ({ device_id: thisPc, set_at: triedAt, pin_set_at: pinSetAt, ...entry }: Tried): boolean =>
  pinSetAt <= triedAt || (entry.order_key - entry.corrected_time >= CLOCK_TOLERANCE_MS && deviceAt(pinSetAt) !== thisPc)

const triesOf = prepared((db, p: { device: string; id: string }) =>
  triesHere(db, p.device).where('tried.staff_member_id', '=', p.id),
)

const readSignInAttempts = async (db: Db, deviceId: string, staffMemberId: string): Promise<Attempts> => {
  const tried = await triesOf.first(db, { device: deviceId, id: staffMemberId })
  if (!tried || !stillCounts(tried)) return { failuresInARow: 0, lockedUntil: null }
  return { failuresInARow: tried.failures_in_a_row, lockedUntil: tried.locked_until }
}

const lockoutsHere = prepared((db, p: { device: string; now: number }) =>
  triesHere(db, p.device).where('tried.locked_until', '>', p.now),
)

/** The people who are locked out of the PC now, and until when. */
export const readLockouts = async (db: Db, deviceId: string, now: number): Promise<Map<string, number | null>> => {
  const lockouts = (await lockoutsHere(db, { device: deviceId, now })).filter(row => isLockedOut(row.locked_until, now))
  return new Map(lockouts.filter(stillCounts).map(row => [row.staff_member_id, row.locked_until]))
}

/** An entry's order is never before its own time. So only the log's last day is looked through, not the PC's whole chain. */
const lockoutsOf = prepared((db, p: { device: string; since: number }) =>
  db
    .selectFrom('entries')
    .select('payload')
    .where('order_key', '>', p.since)
    .where('corrected_time', '>', p.since)
    .where(unindexed(db, sql.ref<string>('device_id')), '=', p.device)
    .where('type', '=', 'staffLockedOut'),
)

const countLockoutsSince = async (db: Db, deviceId: string, staffMemberId: string, since: number): Promise<number> => {
  const lockouts = await lockoutsOf(db, { device: deviceId, since })
  return lockouts.filter(({ payload }) => (JSON.parse(payload) as StaffLockedOut).staffMemberId === staffMemberId)
    .length
}
