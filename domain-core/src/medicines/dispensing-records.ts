/**
 * The dispensing register as its readers search it, and the prescribers that the counter has typed before.
 */
import { expressionBuilder } from 'kysely'
import { textsOf } from '../database/dialect.ts'
import { prepared } from '../database/prepared.ts'
import type { Db, Schema } from '../database/tables.ts'
import type { Actor, RequireActor } from '../people/actor.ts'
import { hasWordFrom, idsWithWordFrom } from '../people/names.ts'
import { readStaffNames } from '../people/staff-members.ts'
import { readVoided } from '../selling/sales/voided-sales.ts'
import {
  DISPENSING_FILTERS,
  dayRange,
  HISTORY_ORDERS,
  type ListPage,
  optionalText,
  pageSize,
  readChoice,
  textWords,
  wordsToFind,
} from '../vocabulary/lists.ts'
import { countRows, keysetPage, keysetSelect, likePattern, textKey } from '../vocabulary/paging.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { type DispensedLine, type Dispensing, isVouching, type PharmacistStamp } from './dispensing.ts'

/**
 * The registration number is the one stored with the record, while the name is looked up when the
 * register is read, so a renamed pharmacist shows a new name beside the old number.
 */
interface NamedPharmacist extends PharmacistStamp {
  /** The name that they have now. */
  name: string
}

export interface DispensingRecordView {
  dispensingId: string
  saleId: string
  receiptNumber: string
  at: number
  lines: DispensedLine[]
  patientId: string | null
  /** As it was at the sale. */
  patientName: string | null
  prescriber: string | null
  prescriptionReference: string | null
  noPrescription: boolean
  controlled: boolean
  pharmacist: NamedPharmacist | null
  authorisedBy: Dispensing['authorisedBy']
  superintendent: NamedPharmacist | null
  /** The person who sold it. */
  staffName: string
  /**
   * Does not come from the record's own row: it is set when `readVoided` returns this record's
   * sale.
   */
  voided: boolean
}

export interface DispensingRecordsQuestion {
  text?: string
  filter?: (typeof DISPENSING_FILTERS)[number] | null
  order?: (typeof HISTORY_ORDERS)[number] | null
  patientId?: string | null
  from?: string | null
  to?: string | null
  limit?: number
  after?: string | null
}

export interface DispensingRecordsDeps {
  db: Db
  scope: Scope
  countryPack: { timeZone: string }
  requireActor: RequireActor
  requireDispensingReader: (db: Db) => Promise<Actor>
}

const PRESCRIBERS_SHOWN = 8

/**
 * The pharmacy is taken from `scope` once, and both queries below filter on it, so a caller can't
 * ask for another pharmacy's records.
 */
export const openDispensingRecords = (deps: DispensingRecordsDeps) => {
  const { db, scope, countryPack, requireActor, requireDispensingReader } = deps
  const { businessId, pharmacyId } = scope

  return {
    queries: {
      dispensingRecords: async (question: DispensingRecordsQuestion): Promise<ListPage<DispensingRecordView>> => {
        // Comes before the question is read, so someone who may not read the register gets that
        // refusal and no hint about their filters.
        await requireDispensingReader(db)
        // 'all' matches none of the filter tests below, so it adds no condition.
        const filter = readChoice(DISPENSING_FILTERS, question.filter, 'all', 'filter of Dispensing records')
        const order = readChoice(HISTORY_ORDERS, question.order, 'newest', 'order of Dispensing records')
        // The range is half open: a record at exactly `from` is in, one at exactly `before` is
        // out.
        const { from, before } = dayRange(question, countryPack.timeZone)
        const patientId = optionalText(question.patientId, 'A Patient')
        const limit = pageSize(question.limit)
        // Serves twice: to find pharmacists by the words of the search, and to put names on the
        // rows.
        const names = await readStaffNames(db, businessId)

        // Each `where` returns a new query and leaves the old one alone, so the result must be
        // assigned back. The finished `found` is used for the page and again for the total.
        let found = db.selectFrom('dispensings').where('pharmacy_id', '=', pharmacyId)
        if (filter === 'prescription') found = found.where('no_prescription', '=', 0)
        if (filter === 'noPrescription') found = found.where('no_prescription', '=', 1)
        if (filter === 'controlled') found = found.where('controlled', '=', 1)
        if (filter === 'noPharmacist') found = found.where('pharmacist_id', 'is', null)
        if (patientId !== null) found = found.where('patient_id', '=', patientId)
        if (from !== null) found = found.where('at', '>=', from)
        if (before !== null) found = found.where('at', '<', before)
        // Every word must match, but each may match in a different place: one in the record's own
        // text, another in the patient's present name.
        for (const word of wordsToFind(textWords(question.text))) {
          // Words in `search` each have a blank before them, so a pattern with a leading blank
          // matches only where a word starts: "sarp" finds " sarpong", while "ntwi" does not find
          // " antwi".
          const startsWord = likePattern('% ', word)
          found = found.where(({ eb, or, selectFrom }) =>
            or([
              eb('search', 'like', startsWord),
              eb('pharmacist_id', 'in', textsOf(db, idsWithWordFrom(names, word))),
              // Patients are found by the names that they have now, too.
              eb(
                'patient_id',
                'in',
                selectFrom('patients')
                  .select('patients.id')
                  .where('home_pharmacy_id', '=', pharmacyId)
                  .where('patients.search', 'like', startsWord),
              ),
            ]),
          )
        }

        // Paging is added to this query only. `countRows` below gets `found` without it, so the
        // total covers all matches and not just those after `question.after`.
        const rows = await keysetSelect(found.selectAll(), BY_POSITION[order], question.after, limit).execute()
        // Asks about all sales of the page in one call instead of one for each row.
        const voided = await readVoided(
          db,
          rows.map(row => row.sale_id),
        )
        // A staff member who is not in the map gets an empty name, so the record is still listed.
        const nameOf = (id: string) => names.get(id) ?? ''
        // Without an id there is no pharmacist at all; with an id but no stored number, the number
        // becomes empty text.
        const named = (id: string | null, number: string | null): NamedPharmacist | null =>
          id === null ? null : { staffMemberId: id, name: nameOf(id), registrationNumber: number ?? '' }
        // The key taken from each row must be the column that `BY_POSITION` sorts on, or the next
        // page would start at the wrong place.
        return keysetPage(
          rows,
          limit,
          row => [row.position],
          (row): DispensingRecordView => ({
            dispensingId: row.id,
            saleId: row.sale_id,
            receiptNumber: row.receipt_number,
            at: row.at,
            lines: JSON.parse(row.lines),
            patientId: row.patient_id,
            patientName: row.patient_name,
            prescriber: row.prescriber,
            prescriptionReference: row.reference,
            noPrescription: row.no_prescription === 1,
            controlled: row.controlled === 1,
            pharmacist: named(row.pharmacist_id, row.registration_number),
            authorisedBy: isVouching(row.authorised_by) ? row.authorised_by : null,
            superintendent: named(row.superintendent_id, row.superintendent_number),
            staffName: nameOf(row.by),
            voided: voided.has(row.sale_id),
          }),
          await countRows(found.selectAll()),
        )
      },

      /** The prescribers who were named most often, and of equal ones the latest, come first. */
      prescribers: async ({ text, limit }: { text?: string; limit?: number }): Promise<string[]> => {
        // Asks for the right to sell, not to read the register, because the counter uses this
        // while selling.
        await requireActor(db, 'sell')
        const words = textWords(text)
        // Filtering and slicing keep the order of the query. The slice comes last, so the limit
        // counts matching prescribers, and with no words `every` is true and all of them match.
        const known = await prescribersByUse(db, { pharmacy: pharmacyId })
        return known
          .map(({ prescriber }) => prescriber)
          .filter(prescriber => words.every(word => hasWordFrom(prescriber, word)))
          .slice(0, pageSize(limit, PRESCRIBERS_SHOWN, PRESCRIBERS_SHOWN))
      },
    },
  }
}

const position = textKey(expressionBuilder<Schema, 'dispensings'>().ref('position'))

const BY_POSITION = {
  newest: { direction: 'desc', keys: [position] },
  oldest: { direction: 'asc', keys: [position] },
} as const

/**
 * Has no limit of its own, since the words are matched in code afterwards; a limit here could drop
 * a match that is seldom used.
 */
const prescribersByUse = prepared((db, p: { pharmacy: string }) =>
  db
    .selectFrom('prescribers')
    .select('prescriber')
    .where('pharmacy_id', '=', p.pharmacy)
    .orderBy('records', 'desc')
    .orderBy('last_position', 'desc'),
)
