/** Lists of patients. What was dispensed to them is shown only to people who may read it, and only they can sort by it. */
import { type RawBuilder, sql } from 'kysely'
import { nullsAsOnSqlite, textsIn } from '../database/dialect.ts'
import { prepared } from '../database/prepared.ts'
import type { Db } from '../database/tables.ts'
import type { Actor, RequireActor } from '../people/actor.ts'
import {
  type ListPage,
  PATIENT_FILTERS,
  PATIENT_SORTS,
  pageSize,
  readChoice,
  textWords,
  wordsToFind,
} from '../vocabulary/lists.ts'
import { countRows, likePattern, offsetPage, readOffset } from '../vocabulary/paging.ts'
import { refuse } from '../vocabulary/refusal.ts'
import { digitsOf, findPatient } from './patients.ts'

export interface PatientView {
  patientId: string
  name: string
  phone: string | null
  addedAt: number
  /** Null for people who may not read what was dispensed. */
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
        recent: matching.orderBy(sql`${lastDispensedAt} ${nullsAsOnSqlite(db, 'desc')}`),
        newest: matching.orderBy('position', 'desc'),
      }[sort]
      const rows = await inOrder
        .orderBy('sort_name')
        .orderBy('id')
        .limit(limit + 1)
        .offset(offset)
        .execute()
      const { rows: shown, ...page } = offsetPage(rows, offset, limit, await countRows(matching))
      return { ...page, rows: await patientViews(db, shown, readsDispensing) }
    },

    patient: async ({ patientId }: { patientId: string }): Promise<PatientView> => {
      const actor = await requireActor(db, 'sell')
      const { patientId: id } = await findPatient(db, pharmacyId, patientId)
      const [patient] = await patientViews(db, [{ id }], await mayReadDispensing(db, actor))
      return patient!
    },
  },
})

const ofTheirRecords = <T>(what: RawBuilder<T>): RawBuilder<T> =>
  sql<T>`(select ${what} from dispensings
    where dispensings.pharmacy_id = patients.home_pharmacy_id and dispensings.patient_id = patients.id)`

const lastDispensedAt = ofTheirRecords(sql<number | null>`max(dispensings.at)`)

/** What is typed may hold part of a name, of a phone number, or both. */
const matchingPatients = (db: Db, pharmacyId: string, typed: unknown, filter: (typeof PATIENT_FILTERS)[number]) => {
  let found = db.selectFrom('patients').select('id').where('home_pharmacy_id', '=', pharmacyId)
  for (const word of wordsToFind(textWords(typed))) {
    if (/\D/.test(word)) found = found.where('search', 'like', likePattern('% ', word))
  }
  const digits = digitsOf(typeof typed === 'string' ? typed : null)
  if (digits !== '') found = found.where('phone_digits', 'like', likePattern('%', digits))
  if (filter === 'dispensed') return found.where(lastDispensedAt, 'is not', null)
  return filter === 'controlled' ? found.where(ofTheirRecords(sql<number>`max(controlled)`), '=', 1) : found
}

const patientsShown = prepared((db, p: { ids: string }) =>
  db
    .selectFrom('patients')
    .select(['id', 'name', 'phone', 'added_at'])
    .select([lastDispensedAt.as('last_dispensed_at'), ofTheirRecords(sql<number>`count(*)`).as('dispensings')])
    .where(sql<boolean>`id in ${textsIn(db, p.ids)}`),
)

/** The patients in the order of `shown`. */
const patientViews = async (
  db: Db,
  shown: readonly { id: string }[],
  readsDispensing: boolean,
): Promise<PatientView[]> => {
  const ids = shown.map(({ id }) => id)
  const rows = await patientsShown(db, { ids: JSON.stringify(ids) })
  return rows
    .sort((a, b) => ids.indexOf(a.id) - ids.indexOf(b.id))
    .map(({ id, name, phone, added_at, last_dispensed_at, dispensings }) => ({
      patientId: id,
      name,
      phone,
      addedAt: added_at,
      lastDispensedAt: readsDispensing ? last_dispensed_at : null,
      dispensings: readsDispensing ? dispensings : null,
    }))
}
