/**
 * The people whom a pharmacy dispenses to, found by name or phone. Each belongs to the pharmacy that added them.
 */
import { prepared } from '../database/prepared.ts'
import { bigint, index, orNull, type Row, table, text } from '../database/table.ts'
import type { Db } from '../database/tables.ts'
import { asAdded } from '../log/position.ts'
import { formId } from '../log/sent-again.ts'
import type { WriteAs } from '../people/actor.ts'
import { contactsOf } from '../people/contacts.ts'
import { cleanName, nameColumns } from '../people/names.ts'
import { entryType } from '../projections/entry-type.ts'
import { fields, isText, maybe, orNone } from '../projections/payload-fields.ts'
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
    phone: orNull(text),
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
      // Has every column that lists are searched and sorted by, so that a search reads nothing but this index.
      index('patients_listed', ['home_pharmacy_id', 'sort_name', 'id', 'search', 'phone_digits', 'position']),
    ],
  },
)

/** The value that counts for each detail. A change may come from another PC before the entry that adds the patient. */
export const patientSettings = table('patient_settings', { patient_id: text, field: text, value: text, set_at: text }, [
  'patient_id',
  'field',
])

interface Details {
  name: string
  phone: string | null
}

export interface PatientAdded extends Details {
  patientId: string
  businessId: string
  homePharmacyId: string
  by: string
}

/** Has only the changed fields. */
export interface PatientChanged extends Partial<Details> {
  patientId: string
  by: string
}

/** The permission for adding and changing patients. */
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
      addPatient: async (patient: {
        /** Made by the form: sent again under the same id, they are added once. */
        patientId?: string
        name: string
        phone?: string | null
      }) => {
        const details = contacts.checked(patient)
        const patientId = formId(patient.patientId, ids)
        await writeAs(PATIENT_PERMISSION, async (trx, add, { staff }) => {
          if (await contacts.isAddedAlready(trx, patientId, details)) return
          const by = staff.staffMemberId
          await add('patientAdded', { patientId, businessId, homePharmacyId: pharmacyId, ...details, by })
        })
        return { patientId }
      },

      /** Fields that are left out keep their value; a phone that is null or blank is cleared. */
      changePatient: async (change: { patientId: string; name?: string | null; phone?: string | null }) => {
        const given = contacts.checkedChange({ ...change, name: change.name ?? undefined })
        await writeAs(PATIENT_PERMISSION, async (trx, add, { staff }) => {
          const held = await findPatient(trx, pharmacyId, change.patientId)
          const changed = contacts.changed(held, given)
          if (Object.keys(changed).length === 0) return
          await add('patientChanged', { patientId: held.patientId, ...changed, by: staff.staffMemberId })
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

const columnsOf = ({ name, phone }: Details) => ({ ...nameColumns(name), phone, phone_digits: digitsOf(phone) })

const contacts = contactsOf<Details>({
  rows: patients,
  settings: patientSettings,
  checks: { name: patientName, phone: patientPhone },
  columns: columnsOf,
})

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
      const { patientId: id, businessId: business_id, homePharmacyId: home_pharmacy_id } = payload
      const added = { business_id, home_pharmacy_id, added_at: correctedTime, position }
      await insertPatient(trx, { id, ...columnsOf(payload), ...added })
      await contacts.setDetails(trx, id, payload, asAdded(position))
    },
    copies: {
      takenAt: async (trx, { payload: { patientId: id } }) => (await addedAt.first(trx, { id }))?.position ?? null,
      takeBack: async (trx, { payload: { patientId: id } }, position) => {
        await deletePatient(trx, { id })
        await deleteDetails(trx, { id, at: asAdded(position) })
      },
    },
  }),

  patientChanged: entryType<PatientChanged>({
    version: 2,
    carries: fields<PatientChanged>({
      patientId: isText,
      name: maybe(isText),
      phone: maybe(orNone(isText)),
      by: isText,
    }),
    needs: PATIENT_PERMISSION,
    settings: { kind: 'patient', id: ({ patientId }) => patientId },
    activity: ({ by, name }) => ({ activityType: 'dispensing', staffMemberId: by, subject: name }),
    apply: (trx, { payload }, position) => contacts.setDetails(trx, payload.patientId, payload, position),
  }),
}

const insertPatient = prepared((db, row: Row<typeof patients>) => db.insertInto('patients').values(row))

const addedAt = prepared((db, p: { id: string }) => db.selectFrom('patients').select('position').where('id', '=', p.id))

const deletePatient = prepared((db, p: { id: string }) => db.deleteFrom('patients').where('id', '=', p.id))

/** Those that the patient was added with. */
const deleteDetails = prepared((db, p: { id: string; at: string }) =>
  db.deleteFrom('patient_settings').where('patient_id', '=', p.id).where('set_at', '=', p.at),
)

export const patientSettingKind = contacts.settingKind
