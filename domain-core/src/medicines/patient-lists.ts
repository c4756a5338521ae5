/**
 * Patients as the counter looks them up. What was dispensed to them is shown to, and sorted for, only those who may read it.
 */
import { type RawBuilder, sql } from 'kysely'
import { nullsAsOnSqlite, textsIn, unindexed } from '../database/dialect.ts'
import { prepared } from '../database/prepared.ts'
import type { Row } from '../database/table.ts'
import type { Db } from '../database/tables.ts'
import type { Actor, RequireActor } from '../people/actor.ts'
import {
  type ListPage,
  PATIENT_FILTERS,
  PATIENT_SORTS,
  pageSize,
  readChoice,
  searchWords,
} from '../vocabulary/lists.ts'
import { countRows, likePattern, offsetPage, readOffset } from '../vocabulary/paging.ts'
import { refuse } from '../vocabulary/refusal.ts'
import { digitsOf, findPatient, type patients } from './patients.ts'

export interface PatientView {
  patientId: string
  name: string
  phone: string | null
  addedAt: number
  /** What was dispensed is shown only to those who may read it; null for all others. */
  lastDispensedAt: number | null
  dispensings: number | null
}

export interface PatientsQuestion {
  text?: string
  filter?: (typeof PATIENT_FILTERS)[number] | null
  sort?: (typeof PATIENT_SORTS)[number] | null
  limit?: number
  after?: string | null
}

export interface PatientListsDeps {
  db: Db
  pharmacyId: string
  requireActor: RequireActor
  mayReadDispensing: (db: Db, actor: Actor) => Promise<boolean>
}

export const openPatientLists = ({ db, pharmacyId, requireActor, mayReadDispensing }: PatientListsDeps) => ({
  queries: {
    patients: async (question: PatientsQuestion): Promise<ListPage<PatientView>> => {
      const actor = await requireActor(db, 'sell')
      const filter = readChoice(PATIENT_FILTERS, question.filter, 'all', 'filter of Patients')
      const sort = readChoice(PATIENT_SORTS, question.sort, 'name', 'order of Patients')
      const readsDispensing = await mayReadDispensing(db, actor)
      if (!readsDispensing && (filter !== 'all' || sort === 'recent')) {
        refuse(
          'notPermitted',
          "A Patient's dispensing history is for Owners, pharmacists and those who may see Reports.",
        )
      }
      const offset = readOffset(question.after)
      const limit = pageSize(question.limit)

      const matching = matchingPatients(db, pharmacyId, question.text, filter)
      const inOrder = {
        name: matching,
        recent: matching.orderBy(sql`${lastDispensedAt(db)} ${nullsAsOnSqlite(db, 'desc')}`),
        newest: matching.orderBy('position', 'desc'),
      }[sort]
      const rows = await inOrder
        .orderBy('sort_name')
        .orderBy('id')
        .limit(limit + 1)
        .offset(offset)
        .execute()
      const { rows: shown, ...page } = offsetPage(rows, offset, limit, await countRows(matching))
      return { ...page, rows: await patientViews(db, pharmacyId, shown, readsDispensing) }
    },

    patient: async ({ patientId }: { patientId: string }): Promise<PatientView> => {
      const actor = await requireActor(db, 'sell')
      const found = await findPatient(db, pharmacyId, patientId)
      const rows = await patientsHere(db, pharmacyId).where('id', '=', found.patientId).execute()
      const [patient] = await patientViews(db, pharmacyId, rows, await mayReadDispensing(db, actor))
      return patient!
    },
  },
})

const patientsHere = (db: Db, pharmacyId: string) =>
  db.selectFrom('patients').select(['id', 'name', 'phone', 'added_at']).where('home_pharmacy_id', '=', pharmacyId)

/** In SQL, for a list in the order of it. */
const lastDispensedAt = (db: Db): RawBuilder<number | null> =>
  sql`(select max(at) from dispensings where dispensings.patient_id = patients.id
    and ${unindexed(db, sql.ref('dispensings.pharmacy_id'))} = patients.home_pharmacy_id)`

/** What is typed may hold part of a name, of a phone number, or both. */
const matchingPatients = (db: Db, pharmacyId: string, typed: unknown, filter: (typeof PATIENT_FILTERS)[number]) => {
  let found = patientsHere(db, pharmacyId)
  for (const word of searchWords(typed)) {
    if (/\D/.test(word)) found = found.where('search', 'like', likePattern('% ', word))
  }
  const digits = digitsOf(typeof typed === 'string' ? typed : null)
  if (digits !== '') found = found.where('phone_digits', 'like', likePattern('%', digits))
  if (filter === 'all') return found
  const records = db
    .selectFrom('dispensings')
    .select('patient_id')
    .where('pharmacy_id', '=', pharmacyId)
    .where('patient_id', 'is not', null)
  return found.where('id', 'in', filter === 'controlled' ? records.where('controlled', '=', 1) : records)
}

const recordsOf = prepared((db, p: { ids: string; pharmacy: string }) =>
  db
    .selectFrom('dispensings')
    .select(({ fn }) => ['patient_id', fn.max('at').as('latest'), fn.countAll<number>().as('count')])
    .where(sql<boolean>`patient_id in ${textsIn(db, p.ids)}`)
    .where(unindexed(db, sql.ref<string>('pharmacy_id')), '=', p.pharmacy)
    .groupBy('patient_id'),
)

/** The records of those shown are found by patient, however many the pharmacy holds. */
const patientViews = async (
  db: Db,
  pharmacyId: string,
  shown: readonly Pick<Row<typeof patients>, 'id' | 'name' | 'phone' | 'added_at'>[],
  readsDispensing: boolean,
): Promise<PatientView[]> => {
  const ids = JSON.stringify(shown.map(({ id }) => id))
  const records = readsDispensing ? await recordsOf(db, { ids, pharmacy: pharmacyId }) : []
  return shown.map(({ id, name, phone, added_at: addedAt }) => {
    const theirs = records.find(row => row.patient_id === id)
    return {
      patientId: id,
      name,
      phone,
      addedAt,
      lastDispensedAt: theirs?.latest ?? null,
      dispensings: readsDispensing ? (theirs?.count ?? 0) : null,
    }
  })
}
