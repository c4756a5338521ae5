/**
 * PCs that no longer belong to the pharmacy: replaced, lost, stolen or unused. The cloud decides it and signs it. The PCs
 * record its statement and pass it on, so that PCs which never reach the cloud learn of it too.
 *
 * Only a statement that the cloud signed retires a PC, and of several the earliest by position stands. A statement whose key
 * this PC does not hold yet waits in the log. A retirement never ends.
 */
import { prepared } from '../database/prepared.ts'
import { remembered } from '../database/remembered.ts'
import { bigint, index, integer, orNull, type Row, table, text } from '../database/table.ts'
import type { Db, Transaction } from '../database/tables.ts'
import type { Entry } from '../log/entry.ts'
import { replayPosition } from '../log/position.ts'
import type { WriteEntries } from '../log/write-entries.ts'
import { entryType } from '../projections/entry-type.ts'
import type { TimeProofs, Unchecked } from '../vocabulary/checks.ts'
import { sequenceRead } from './clock-skew.ts'
import { flagDerived, unflagDerived } from './exceptions.ts'
import { type DeviceRetirement, isRetirementStatement, retirementText } from './retirement-statement.ts'

/** Whether each retirement held is signed by the cloud, as far as this PC can tell. */
export const retirementChecks = table('retirement_checks', { entry_id: text, signed: integer }, ['entry_id'])

/** The earliest signed retirement of a PC by position stands. */
export const retiredDevices = table(
  'retired_devices',
  {
    device_id: text,
    retired_at: bigint,
    /** "replaced", "lost", "stolen" or "unused". */
    reason: text,
    replaced_by: orNull(text),
    /** The newest of its entries that the cloud held. */
    held_sequence: orNull(bigint),
    held_at: orNull(bigint),
    data_loss: integer,
    by: orNull(text),
    position: text,
    entry_id: text,
    /** The earliest time that any signed retirement of it tells, also one that doesn't stand. */
    earliest_at: bigint,
  },
  ['device_id'],
  { indexes: [index('retired_devices_replaced_by', ['replaced_by'])] },
)

/** How many replacements are followed at most, in case PCs were replaced in a circle. */
export const REPLACEMENTS_FOLLOWED = 64

export interface DeviceRetired {
  retirement: DeviceRetirement
}

export type RetirementOutcome = 'invalid' | 'held' | 'recorded'

export interface RetiredDevice {
  deviceId: string
  retiredAt: number
  reason: string
  replacedBy: string | null
  dataLoss: boolean
}

export const openRetirements = (deps: { db: Db; pharmacyId: string; writeEntries: WriteEntries }) => {
  const { db, pharmacyId, writeEntries } = deps
  return {
    /** The caller has checked the cloud's signatures. */
    recordRetirements: async (statements: readonly unknown[]): Promise<RetirementOutcome[]> => {
      const outcomes: RetirementOutcome[] = []
      for (const retirement of statements) {
        outcomes.push(
          isRetirementStatement(retirement) && retirement.pharmacyId === pharmacyId
            ? await writeEntries(async (trx, add) => {
                if (await holdsRetirement(trx, retirement.deviceId)) return 'held'
                await add('deviceRetired', { retirement })
                return 'recorded'
              })
            : 'invalid',
        )
      }
      return outcomes
    },

    retiredDevices: async (): Promise<RetiredDevice[]> => {
      const rows = await db
        .selectFrom('retired_devices')
        .selectAll()
        .orderBy('retired_at')
        .orderBy('device_id')
        .execute()
      return rows.map(row => ({
        deviceId: row.device_id,
        retiredAt: row.retired_at,
        reason: row.reason,
        replacedBy: row.replaced_by,
        dataLoss: row.data_loss === 1,
      }))
    },

    /** The statement that retired the PC. */
    retirementOf: async (deviceId: string): Promise<DeviceRetirement | null> => {
      const entry = await db
        .selectFrom('retired_devices')
        .innerJoin('entries', 'entries.id', 'retired_devices.entry_id')
        .select('entries.payload')
        .where('retired_devices.device_id', '=', deviceId)
        .executeTakeFirst()
      return entry ? (JSON.parse(entry.payload) as DeviceRetired).retirement : null
    },
  }
}

const isSigned = (payload: unknown, pharmacyId: string, timeProofs: TimeProofs | null): boolean => {
  const { retirement }: Unchecked<DeviceRetired> = payload ?? {}
  return (
    isRetirementStatement(retirement) &&
    retirement.pharmacyId === pharmacyId &&
    timeProofs?.signedByCloud?.(retirement.kid, retirementText(retirement), retirement.sig) === true
  )
}

const putCheck = prepared((db, row: Row<typeof retirementChecks>) =>
  db
    .insertInto('retirement_checks')
    .values(row)
    .onConflict(conflict => conflict.column('entry_id').doUpdateSet({ signed: row.signed })),
)

/** Notes for each retirement that joins the log whether the cloud signed it. To be called for every entry, whoever made it. */
export const checkRetirement = async (trx: Transaction, entry: Entry, timeProofs: TimeProofs | null): Promise<void> => {
  if (entry.type !== 'deviceRetired') return
  await putCheck(trx, { entry_id: entry.id, signed: Number(isSigned(entry.payload, entry.pharmacyId, timeProofs)) })
}

/** The retirements whose signature couldn't be checked when they came, and can be now that this PC has the key. */
export const newlySignedRetirements = async (db: Db, timeProofs: TimeProofs): Promise<string[]> => {
  const unsigned = await db
    .selectFrom('retirement_checks')
    .innerJoin('entries', 'entries.id', 'retirement_checks.entry_id')
    .select(['entries.id', 'entries.pharmacy_id', 'entries.payload'])
    .where('retirement_checks.signed', '=', 0)
    .execute()
  return unsigned.filter(row => isSigned(JSON.parse(row.payload), row.pharmacy_id, timeProofs)).map(({ id }) => id)
}

export const markRetirementsSigned = async (trx: Transaction, entryIds: readonly string[]): Promise<void> => {
  for (const entry_id of entryIds) await putCheck(trx, { entry_id, signed: 1 })
}

const checkOf = prepared((db, p: { entry: string }) =>
  db.selectFrom('retirement_checks').select('signed').where('entry_id', '=', p.entry),
)

const retirementHeld = prepared((db, p: { device: string }) =>
  db
    .selectFrom('retired_devices')
    .select(['retired_at', 'replaced_by', 'position', 'earliest_at'])
    .where('device_id', '=', p.device),
)

/** Remembered, since it is needed for every entry. */
const retirementOf = remembered(
  (device: string) => device,
  async (trx, device) => (await retirementHeld.first(trx, { device })) ?? null,
)

const setEarliest = prepared((db, p: { device: string; at: number }) =>
  db.updateTable('retired_devices').set({ earliest_at: p.at }).where('device_id', '=', p.device),
)

const putRetirement = prepared((db, row: Row<typeof retiredDevices>) =>
  db
    .insertInto('retired_devices')
    .values(row)
    .onConflict(conflict => conflict.column('device_id').doUpdateSet(row)),
)

export const retirementEntries = {
  deviceRetired: entryType<DeviceRetired>({
    version: 1,
    needs: null,
    activity: ({ retirement: { by, deviceId, reason } }) => ({
      activityType: 'settings',
      staffMemberId: by,
      subject: deviceId,
      note: reason,
    }),
    apply: async (trx, { id, pharmacyId, payload: { retirement } }, position) => {
      if (!isRetirementStatement(retirement) || retirement.pharmacyId !== pharmacyId)
        throw new Error('Not a retirement.')
      if ((await checkOf.first(trx, { entry: id }))?.signed !== 1)
        throw new Error("A retirement the cloud didn't sign.")
      const { deviceId, retiredAt, reason, replacedBy, held, dataLoss, by } = retirement
      const standing = await retirementHeld.first(trx, { device: deviceId })
      retirementOf.forget(trx)
      const earliestAt = Math.min(retiredAt, standing?.earliest_at ?? retiredAt)
      if (standing && standing.position <= position) {
        await setEarliest(trx, { device: deviceId, at: earliestAt })
        return
      }
      await putRetirement(trx, {
        device_id: deviceId,
        retired_at: retiredAt,
        reason,
        replaced_by: replacedBy,
        held_sequence: held?.[0] ?? null,
        held_at: held?.[1] ?? null,
        data_loss: Number(dataLoss),
        by,
        position,
        entry_id: id,
        earliest_at: earliestAt,
      })
      await unflagDerived(trx, `dataLoss:${deviceId}`)
      if (dataLoss) {
        const raiser = { correctedTime: retiredAt, deviceId }
        const facts = { kind: 'dataLoss', by, subject: deviceId, detail: reason } as const
        await flagDerived(trx, `dataLoss:${deviceId}`, raiser, position, facts)
      }
      await countAfterRetirement(trx, deviceId, retiredAt)
    },
  }),
}

const afterRetirementId = (deviceId: string): string => `afterRetirement:${deviceId}`

const flagFirstAfter = (
  trx: Transaction,
  first: Parameters<typeof replayPosition>[0] & { correctedTime: number },
  count: number,
) =>
  flagDerived(trx, afterRetirementId(first.deviceId), first, replayPosition(first), {
    kind: 'afterRetirement',
    subject: first.deviceId,
    count,
  })

const countOneMore = prepared((db, p: { id: string }) =>
  db
    .updateTable('exceptions')
    .set(({ eb }) => ({ count: eb('count', '+', 1) }))
    .where('entry_id', '=', p.id),
)

const flagHeld = prepared((db, p: { id: string }) =>
  db.selectFrom('exceptions').select('entry_id').where('entry_id', '=', p.id),
)

/**
 * Flags what a PC still records after its retirement: one flag at the first such entry, with their number. They are told by
 * their corrected time, since the order runs ahead of all clocks once any PC's was fast. Each PC's entries come here one by one
 * in the order of their chain, so each is counted as it comes.
 */
export const noteRetiredDevice = async (trx: Transaction, entry: Entry): Promise<void> => {
  const retirement = await retirementOf(trx, entry.deviceId)
  if (!retirement || entry.correctedTime < retirement.retired_at) return
  const id = afterRetirementId(entry.deviceId)
  if (await flagHeld.first(trx, { id })) await countOneMore(trx, { id })
  else await flagFirstAfter(trx, entry, 1)
}

/**
 * Counts the entries that came here before the retirement did. Later ones of a batch just received are counted when they are
 * looked at.
 */
const countAfterRetirement = async (trx: Transaction, deviceId: string, retiredAt: number): Promise<void> => {
  await unflagDerived(trx, afterRetirementId(deviceId))
  const after = trx
    .selectFrom('entries')
    .where('device_id', '=', deviceId)
    .where('sequence', '<=', await sequenceRead(trx, deviceId))
    .where('corrected_time', '>=', retiredAt)
  const first = await after
    .select(['sequence', 'order_key as order', 'corrected_time as correctedTime'])
    .orderBy('sequence')
    .limit(1)
    .executeTakeFirst()
  if (!first) return
  const { count } = await after.select(({ fn }) => fn.countAll<number>().as('count')).executeTakeFirstOrThrow()
  await flagFirstAfter(trx, { deviceId, ...first }, Number(count))
}

export const holdsRetirement = async (db: Db, deviceId: string): Promise<boolean> =>
  (await retirementHeld.first(db, { device: deviceId })) !== undefined

export const retiredDeviceIds = async (db: Db): Promise<Set<string>> =>
  new Set((await db.selectFrom('retired_devices').select('device_id').execute()).map(row => row.device_id))

/**
 * The PC that stands in for the Main PC by now, or that PC itself. Null when the last one was retired without a replacement.
 */
export const mainPcOf = async (db: Db, mainPc: string | null): Promise<string | null> => {
  let pc = mainPc
  for (let steps = 0; pc !== null && steps < REPLACEMENTS_FOLLOWED; steps++) {
    const retirement = await retirementHeld.first(db, { device: pc })
    if (!retirement) return pc
    pc = retirement.replaced_by
  }
  return pc
}
