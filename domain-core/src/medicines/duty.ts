/**
 * When a pharmacist was on duty to supervise the sale of medicines. A duty belongs to the till session in which it started,
 * and ends with it at the latest; nothing ends it by time.
 *
 * Its start, confirmations and end may come to a PC in any order. Of several starts or ends the earliest by position stands,
 * of confirmations the latest. PCs that were apart may each have started a duty: the latest by position is in force.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import { bigint, index, orNull, type Row, table, text } from '../database/table.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { CLOCK_TOLERANCE_MS } from '../log/append.ts'
import type { Add } from '../log/write-entries.ts'
import type { WriteAs } from '../people/actor.ts'
import type { PinChecks } from '../people/sign-in.ts'
import { entryType } from '../projections/entry-type.ts'
import { fields, isOne, isText } from '../projections/payload-fields.ts'
import { readOpenTillSession } from '../selling/tills/tills.ts'
import { refuse } from '../vocabulary/refusal.ts'
import type { Scope } from '../vocabulary/scope.ts'
import type { PharmacistStamp } from './dispensing.ts'
import { findPharmacist, isValidOn, readRegistration } from './registrations.ts'

/** Each entry fills its own columns. Without a start a row belongs to no pharmacy yet, and counts nowhere. */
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
    end_reason: orNull(text),
    ended_by: orNull(text),
  },
  ['id'],
  {
    indexes: [
      index('duty_periods_start', ['pharmacy_id', 'start_position']),
      // Every sale looks for the duty that is open, or else for the one that ended last.
      index('duty_periods_open', ['pharmacy_id', 'start_position'], 'ended_at is null'),
      index('duty_periods_end', ['pharmacy_id', 'end_position']),
    ],
  },
)

export type DutyEndReason = 'handover' | 'markedOff' | 'tillClosed'

export interface DutyStarted {
  dutyId: string
  staffMemberId: string
  registrationNumber: string
  tillSessionId: string
  by: string
}

export interface DutyConfirmed {
  dutyId: string
  staffMemberId: string
  by: string
}

export interface DutyEnded extends DutyConfirmed {
  reason: DutyEndReason
}

/** The pharmacist who supervises a sale. */
export interface PharmacistOnDuty extends PharmacistStamp {
  dutyId: string
}

/**
 * The pharmacist on duty, if their registration is valid. Otherwise the stretch of time without a pharmacist: all its sales,
 * on every PC, name the same one.
 */
export type DutyAtSale = { onDuty: PharmacistOnDuty; stretchId: null } | { onDuty: null; stretchId: string }

/** Without one it is whoever is on duty. */
interface MeantPharmacist {
  staffMemberId?: string
}

export interface DutyDeps extends PinChecks {
  scope: Scope
  ids: { next(): string }
  device: { id: string }
  clock: { correctedNow(): number }
  db: Db
  today: () => string
  writeAs: WriteAs
}

export const openDuty = (deps: DutyDeps) => {
  const { db, scope, ids, device, clock, today, writeAs, checkPinFirst, checkPin } = deps
  const { pharmacyId } = scope

  /** The duty in force. Who names a pharmacist means nobody else, who may have taken over on another PC. */
  const requireCurrent = async (trx: Transaction, { staffMemberId }: MeantPharmacist) => {
    const duty = (await readCurrentDuty(trx, pharmacyId)) ?? refuse('notOnDuty', 'No pharmacist is on duty.')
    if (staffMemberId !== undefined && staffMemberId !== duty.staff_member_id) {
      refuse('otherOnDuty', 'Another pharmacist is on duty by now.')
    }
    return duty
  }

  return {
    commands: {
      /** Needs the pharmacist's own PIN, whoever is signed in. If another was on duty, this is the handover. */
      goOnDuty: async ({ staffMemberId, pin }: { staffMemberId: string; pin: string }) => {
        const dutyId = ids.next()
        const attempt = await checkPinFirst(staffMemberId, pin)
        return writeAs(null, async (trx, add, actor) => {
          const by = actor.staff.staffMemberId
          const { staff, stamp } = await findPharmacist(trx, scope, today(), staffMemberId)
          const till = await readOpenTillSession(trx, device.id)
          if (!till) {
            return refuse('noOpenTillSession', 'Open the till first: a Duty Period ends when its till closes.')
          }
          // There are several if PCs that were apart each started one. Left open, one of them could still be the latest.
          const open = await openDuties(trx, { pharmacy: pharmacyId })
          if (open[0]?.staff_member_id === staff.staffMemberId) {
            refuse('alreadyOnDuty', `${staff.name} is already on duty.`)
          }
          const refusal = await checkPin(trx, add, staff, attempt)
          if (refusal) return refusal
          for (const duty of open) await endDuty(add, duty, 'handover', by)
          await add('dutyStarted', { dutyId, ...stamp, tillSessionId: till.tillSessionId, by })
          return { outcome: 'onDuty' as const, dutyId }
        })
      },

      /** The pharmacist on duty says with their PIN that they are still there. */
      confirmOnDuty: async ({ pin, ...meant }: { pin: string } & MeantPharmacist) => {
        const attempt = await checkPinFirst((await readCurrentDuty(db, pharmacyId))?.staff_member_id, pin)
        return writeAs(null, async (trx, add, actor) => {
          const { id: dutyId, staff_member_id: staffMemberId } = await requireCurrent(trx, meant)
          const { staff } = await findPharmacist(trx, scope, today(), staffMemberId)
          const refusal = await checkPin(trx, add, staff, attempt)
          if (refusal) return refusal
          await add('dutyConfirmed', { dutyId, staffMemberId, by: actor.staff.staffMemberId })
          return { outcome: 'confirmed' as const }
        })
      },

      /**
       * Ends every open duty of the pharmacist who is on duty. There are two if they went on duty again on a PC that had not
       * heard of the first time.
       */
      goOffDuty: async (meant: MeantPharmacist) => {
        await writeAs(null, async (trx, add, { staff }) => {
          const { staff_member_id: pharmacist } = await requireCurrent(trx, meant)
          const open = await openDuties(trx, { pharmacy: pharmacyId })
          for (const duty of open.filter(({ staff_member_id }) => staff_member_id === pharmacist)) {
            await endDuty(add, duty, 'markedOff', staff.staffMemberId)
          }
        })
        return {}
      },
    },

    /** Ends the duties that were started in a till session. To be called inside the transaction that closes the till. */
    endDutyForTill: async (trx: Transaction, add: Add, tillSessionId: string, by: string): Promise<void> => {
      const open = await openDuties(trx, { pharmacy: pharmacyId })
      for (const duty of open.filter(({ till_session_id }) => till_session_id === tillSessionId)) {
        await endDuty(add, duty, 'tillClosed', by)
      }
    },

    dutyAtSale: async (trx: Transaction): Promise<DutyAtSale> => {
      const duty = await readCurrentDuty(trx, pharmacyId)
      if (!duty) {
        const now = clock.correctedNow() + CLOCK_TOLERANCE_MS
        const last = await lastEnded.first(trx, { pharmacy: pharmacyId, now })
        return { onDuty: null, stretchId: last?.id ?? 'none' }
      }
      const { id: dutyId, staff_member_id: staffMemberId } = duty
      const registration = await readRegistration(trx, staffMemberId)
      return registration && isValidOn(registration, today())
        ? { onDuty: { dutyId, staffMemberId, registrationNumber: registration.number }, stretchId: null }
        : { onDuty: null, stretchId: `${dutyId}:expired` }
    },
  }
}

const endDuty = (add: Add, duty: Row<typeof dutyPeriods>, reason: DutyEndReason, by: string): Promise<void> =>
  add('dutyEnded', { dutyId: duty.id, staffMemberId: duty.staff_member_id, reason, by })

const openDutiesOf = (db: Db, pharmacyId: string) =>
  db
    .selectFrom('duty_periods')
    .selectAll()
    .where('pharmacy_id', '=', pharmacyId)
    .where('start_position', 'is not', null)
    .where('ended_at', 'is', null)
    .orderBy('start_position', 'desc')

const openDuties = prepared((db, p: { pharmacy: string }) => openDutiesOf(db, p.pharmacy))

const currentDuty = prepared((db, p: { pharmacy: string }) => openDutiesOf(db, p.pharmacy).limit(sql.lit(1)))

export const readCurrentDuty = (db: Db, pharmacyId: string) => currentDuty.first(db, { pharmacy: pharmacyId })

/**
 * The duty that ended last. Ends that lie in the future, since a PC's clock was fast, don't count. Until their time came, one
 * of them would be the last, and all stretches without a pharmacist would be one.
 */
const lastEnded = prepared((db, p: { pharmacy: string; now: number }) =>
  db
    .selectFrom('duty_periods')
    .select('id')
    .where('pharmacy_id', '=', p.pharmacy)
    .where('end_position', 'is not', null)
    .where('ended_at', '<=', p.now)
    .orderBy('end_position', 'desc')
    .limit(sql.lit(1)),
)

export const isEndReason = isOne('handover', 'markedOff', 'tillClosed')

const ofDuty = { dutyId: isText, staffMemberId: isText, by: isText }

export const dutyEntries = {
  dutyStarted: entryType<DutyStarted>({
    version: 1,
    carries: fields<DutyStarted>({ ...ofDuty, registrationNumber: isText, tillSessionId: isText }),
    needs: null,
    activity: ({ by, staffMemberId, registrationNumber }) => ({
      activityType: 'dispensing',
      staffMemberId: by,
      about: staffMemberId,
      subject: registrationNumber,
    }),
    apply: async (trx, { pharmacyId, deviceId, correctedTime, payload }, position) => {
      await noteStart(trx, {
        ...unheardOf(payload.dutyId),
        pharmacy_id: pharmacyId,
        staff_member_id: payload.staffMemberId,
        device_id: deviceId,
        till_session_id: payload.tillSessionId,
        registration_number: payload.registrationNumber,
        started_at: correctedTime,
        start_position: position,
        started_by: payload.by,
      })
    },
  }),

  dutyConfirmed: entryType<DutyConfirmed>({
    version: 1,
    carries: fields<DutyConfirmed>(ofDuty),
    needs: null,
    activity: ({ by, staffMemberId }) => ({ activityType: 'dispensing', staffMemberId: by, about: staffMemberId }),
    apply: async (trx, { correctedTime, payload: { dutyId } }) => {
      await noteConfirmation(trx, { ...unheardOf(dutyId), confirmed_at: correctedTime })
    },
  }),

  dutyEnded: entryType<DutyEnded>({
    version: 1,
    carries: fields<DutyEnded>({ ...ofDuty, reason: isEndReason }),
    needs: null,
    activity: ({ by, staffMemberId, reason }) => ({
      activityType: 'dispensing',
      staffMemberId: by,
      about: staffMemberId,
      note: reason,
    }),
    apply: async (trx, { correctedTime, payload: { dutyId, reason, by } }, position) => {
      const end = { ended_at: correctedTime, end_position: position, end_reason: reason, ended_by: by }
      await noteEnd(trx, { ...unheardOf(dutyId), ...end })
    },
  }),
}

const unheardOf = (id: string): Row<typeof dutyPeriods> => ({
  id,
  pharmacy_id: '',
  staff_member_id: '',
  device_id: null,
  till_session_id: null,
  registration_number: null,
  started_at: null,
  start_position: null,
  started_by: null,
  confirmed_at: null,
  ended_at: null,
  end_position: null,
  end_reason: null,
  ended_by: null,
})

type Column = keyof (typeof dutyPeriods)['columns']

/**
 * Fills the columns if `by` is empty in the row, or if the row's value there is lower (`<`) or higher (`>`) than the new one.
 */
const note = (by: Column, givesWay: '<' | '>', ...columns: Column[]) =>
  prepared((db, row: Row<typeof dutyPeriods>) =>
    db
      .insertInto('duty_periods')
      .values(row)
      .onConflict(conflict =>
        conflict
          .column('id')
          .doUpdateSet(({ ref }) =>
            Object.fromEntries([by, ...columns].map(column => [column, ref(`excluded.${column}`)])),
          )
          .where(({ eb, ref, or }) =>
            or([eb(`duty_periods.${by}`, 'is', null), eb(`duty_periods.${by}`, givesWay, ref(`excluded.${by}`))]),
          ),
      ),
  )

const noteStart = note(
  'start_position',
  '>',
  'pharmacy_id',
  'staff_member_id',
  'device_id',
  'till_session_id',
  'registration_number',
  'started_at',
  'started_by',
)
const noteConfirmation = note('confirmed_at', '<')
const noteEnd = note('end_position', '>', 'ended_at', 'end_reason', 'ended_by')
