/**
 * The people whom a pharmacy dispenses to, found by name or phone. Each belongs to the pharmacy that added them.
 *
 * The first addition stands, and what it says only until the name or the phone is changed: of each, the latest change by
 * position holds, also when it is heard of before the patient.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import { latestStands } from '../database/standing.ts'
import { bigint, index, orNull, type Row, table, text } from '../database/table.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { asAdded } from '../log/position.ts'
import type { WriteAs } from '../people/actor.ts'
import { cleanName, nameColumns } from '../people/names.ts'
import { entryType } from '../projections/entry-type.ts'
import { fields, isText, maybe, orNone } from '../projections/payload-fields.ts'
import type { SettingKind, Standing } from '../projections/setting-kind.ts'
import { refuse } from '../vocabulary/refusal.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { PATIENT_NAME_MAX, PATIENT_PHONE_MAX } from './medicine-rules.ts'

export const patients = table(
  'patients',
  {
    id: text,
    business_id: text,
    home_pharmacy_id: text,
    name: text,
    name_set_at: text,
    phone: orNull(text),
    phone_set_at: text,
    sort_name: text,
    search: text,
    /** Empty when there is no phone. */
    phone_digits: text,
    added_at: bigint,
    position: text,
  },
  ['id'],
  {
    indexes: [
      index('patients_home_name', ['home_pharmacy_id', 'sort_name']),
      // All that a list is narrowed and ordered by, so that looking for someone reads no more than this.
      index('patients_listed', ['home_pharmacy_id', 'sort_name', 'id', 'search', 'phone_digits', 'position']),
    ],
  },
)

/** The standing change of each field, kept also while the patient's own entry is still on its way. */
export const patientSettings = table('patient_settings', { patient_id: text, field: text, value: text, set_at: text }, [
  'patient_id',
  'field',
])

export interface PatientAdded {
  patientId: string
  businessId: string
  homePharmacyId: string
  name: string
  phone: string | null
  by: string
}

export interface PatientChanged {
  patientId: string
  name?: string
  /** Null clears it. */
  phone?: string | null
  by: string
}

/** Of whoever adds or changes a patient. */
export const PATIENT_PERMISSION = 'sellOnCredit'

export interface PatientsDeps {
  scope: Scope
  ids: { next(): string }
  writeAs: WriteAs
}

export const openPatients = ({ scope, ids, writeAs }: PatientsDeps) => {
  const { businessId, pharmacyId } = scope

  return {
    commands: {
      addPatient: async (patient: { name: string; phone?: string | null }) => {
        const name = patientName(patient.name)
        const phone = patientPhone(patient.phone)
        const patientId = ids.next()
        await writeAs(PATIENT_PERMISSION, async (_trx, add, { staff }) => {
          const by = staff.staffMemberId
          await add('patientAdded', { patientId, businessId, homePharmacyId: pharmacyId, name, phone, by })
        })
        return { patientId }
      },

      /** What is left out stays; a phone that is null or blank is cleared. */
      changePatient: async (change: { patientId: string; name?: string | null; phone?: string | null }) => {
        const name = change.name === undefined || change.name === null ? undefined : patientName(change.name)
        const phone = change.phone === undefined ? undefined : patientPhone(change.phone)
        await writeAs(PATIENT_PERMISSION, async (trx, add, { staff }) => {
          const held = await findPatient(trx, pharmacyId, change.patientId)
          const renamed = name !== undefined && name !== held.name
          const rung = phone !== undefined && phone !== held.phone
          if (!renamed && !rung) return
          await add('patientChanged', {
            patientId: held.patientId,
            ...(renamed ? { name } : {}),
            ...(rung ? { phone } : {}),
            by: staff.staffMemberId,
          })
        })
        return {}
      },
    },
  }
}

export const patientName = (value: unknown): string => cleanName(value, 'invalidPatient', 'A Patient', PATIENT_NAME_MAX)

export const patientPhone = (value: unknown): string | null => {
  if (value === undefined || value === null) return null
  if (typeof value !== 'string') return refuse('invalidPatient', 'A phone number is text.')
  const phone = value.trim()
  if (phone.length > PATIENT_PHONE_MAX) {
    refuse('invalidPatient', `A phone number is at most ${PATIENT_PHONE_MAX} characters.`)
  }
  return phone || null
}

const patientOf = prepared((db, p: { id: string; pharmacy: string }) =>
  db
    .selectFrom('patients')
    .select(['id', 'name', 'phone'])
    .where('id', '=', p.id)
    .where('home_pharmacy_id', '=', p.pharmacy),
)

/** A patient of this pharmacy as they stand now. */
export const findPatient = async (
  db: Db,
  pharmacyId: string,
  patientId: unknown,
): Promise<{ patientId: string; name: string; phone: string | null }> => {
  const row = typeof patientId === 'string' && (await patientOf.first(db, { id: patientId, pharmacy: pharmacyId }))
  if (!row) return refuse('unknownPatient', `No Patient ${patientId} here.`)
  return { patientId: row.id, name: row.name, phone: row.phone }
}

export const digitsOf = (phone: string | null): string => phone?.replace(/\D/g, '') ?? ''

const phoneColumns = (phone: string | null) => ({ phone, phone_digits: digitsOf(phone) })

export const patientEntries = {
  patientAdded: entryType<PatientAdded>({
    version: 1,
    carries: fields<PatientAdded>({
      patientId: isText,
      businessId: isText,
      homePharmacyId: isText,
      name: isText,
      phone: orNone(isText),
      by: isText,
    }),
    needs: null,
    introduces: ({ payload: { patientId } }) => [{ kind: 'patient', id: patientId }],
    activity: ({ by, name }) => ({ activityType: 'dispensing', staffMemberId: by, subject: name }),
    apply: async (trx, { correctedTime, payload }, position) => {
      const { patientId, name, phone } = payload
      await insertPatient(trx, {
        id: patientId,
        business_id: payload.businessId,
        home_pharmacy_id: payload.homePharmacyId,
        ...nameColumns(name),
        name_set_at: asAdded(position),
        ...phoneColumns(phone),
        phone_set_at: asAdded(position),
        added_at: correctedTime,
        position,
      })
      await syncPatient(trx, patientId)
    },
  }),

  patientChanged: entryType<PatientChanged>({
    version: 2,
    carries: fields<Omit<PatientChanged, 'phone'>>({
      patientId: isText,
      name: maybe(isText),
      by: isText,
    }),
    needs: PATIENT_PERMISSION,
    settings: { kind: 'patient', id: ({ patientId }) => patientId },
    activity: ({ by, name }) => ({ activityType: 'dispensing', staffMemberId: by, subject: name }),
    apply: async (trx, { payload }, position) => {
      const { patientId } = payload
      for (const field of ['name', 'phone'] as const) {
        if (payload[field] === undefined) continue
        const value = JSON.stringify(payload[field])
        await setField(trx, { patient_id: patientId, field, value, set_at: position })
      }
      await syncPatient(trx, patientId)
    },
  }),
}

/** Only a broken PC adds someone under an id that is taken: the first by position stands. */
const insertPatient = prepared((db, row: Row<typeof patients>) =>
  db
    .insertInto('patients')
    .values(row)
    .onConflict(conflict => conflict.column('id').doUpdateSet(row).where('patients.position', '>', row.position)),
)

const setField = latestStands(patientSettings, 'set_at')

const settingsNotYetOn = prepared((db, p: { id: string }) =>
  db
    .selectFrom('patient_settings')
    .innerJoin('patients', 'patients.id', 'patient_settings.patient_id')
    .select(['field', 'value', 'set_at'])
    .where('patient_id', '=', p.id)
    .where(sql<boolean>`set_at > case field when 'name' then patients.name_set_at else patients.phone_set_at end`),
)

/** Puts what stands onto the patient's row, once there is one. */
const syncPatient = async (trx: Transaction, patientId: string): Promise<void> => {
  for (const { field, value, set_at: position } of await settingsNotYetOn(trx, { id: patientId })) {
    await putOnRow(trx, patientId, field, { value, position })
  }
}

interface Named extends ReturnType<typeof nameColumns> {
  id: string
  at: string
}

const setName = prepared((db, { id, at, ...columns }: Named) =>
  db
    .updateTable('patients')
    .set({ ...columns, name_set_at: at })
    .where('id', '=', id),
)

interface Rung extends ReturnType<typeof phoneColumns> {
  id: string
  at: string
}

const setPhone = prepared((db, { id, at, ...columns }: Rung) =>
  db
    .updateTable('patients')
    .set({ ...columns, phone_set_at: at })
    .where('id', '=', id),
)

/** A phone that is no text is none. */
const putOnRow = async (trx: Transaction, id: string, field: string, { value, position: at }: Standing) => {
  const parsed: unknown = JSON.parse(value)
  if (field === 'phone') await setPhone(trx, { id, ...phoneColumns(typeof parsed === 'string' ? parsed : null), at })
  else if (typeof parsed === 'string') await setName(trx, { id, ...nameColumns(parsed), at })
}

const standField = prepared((db, p: Row<typeof patientSettings>) =>
  db
    .updateTable('patient_settings')
    .set({ value: p.value, set_at: p.set_at })
    .where('patient_id', '=', p.patient_id)
    .where('field', '=', p.field),
)

const nameOf = prepared((db, p: { id: string }) => db.selectFrom('patients').select('name').where('id', '=', p.id))

export const patientSettingKind: SettingKind = {
  fields: ['name', 'phone'],
  stand: async (trx, id, field, standing) => {
    await standField(trx, { patient_id: id, field, value: standing.value, set_at: standing.position })
    await putOnRow(trx, id, field, standing)
  },
  known: { by: 'name', read: async (trx, id) => (await nameOf.first(trx, { id }))?.name ?? null },
}
