/**
 * What the law wants recorded when medicines are handed out: to whom, on whose prescription, under which pharmacist.
 */
import { greatest } from '../database/dialect.ts'
import { prepared } from '../database/prepared.ts'
import { bigint, index, integer, orNull, type Row, table, text } from '../database/table.ts'
import type { Transaction } from '../database/tables.ts'
import type { Entry } from '../log/entry.ts'
import { appliesNothing, entryType } from '../projections/entry-type.ts'
import {
  fields,
  isCount,
  isFlag,
  isOne,
  isText,
  isWhole,
  listOf,
  maybe,
  orNone,
} from '../projections/payload-fields.ts'
import type { Sale } from '../selling/sales/sales.ts'
import { textWords } from '../vocabulary/lists.ts'
import { addToStretch, measureStretch, spanKey } from './medicine-flags.ts'
import type { MedicineRecord } from './medicine-rules.ts'

/** The record as it was made at the sale: later changes of the patient, product or pharmacist leave it alone. */
export const dispensings = table(
  'dispensings',
  {
    id: text,
    entry_id: text,
    pharmacy_id: text,
    device_id: text,
    sale_id: text,
    receipt_number: text,
    at: bigint,
    position: text,
    patient_id: orNull(text),
    patient_name: orNull(text),
    prescriber: orNull(text),
    reference: orNull(text),
    no_prescription: integer,
    controlled: integer,
    pharmacist_id: orNull(text),
    registration_number: orNull(text),
    /** How the pharmacist vouched: "pin" or "onDuty". */
    authorised_by: orNull(text),
    superintendent_id: orNull(text),
    superintendent_number: orNull(text),
    by: text,
    /** JSON list of the lines that needed the record. */
    lines: text,
    line_count: integer,
    search: text,
  },
  ['id'],
  {
    indexes: [
      index('dispensings_position', ['pharmacy_id', 'position']),
      index('dispensings_listed', ['pharmacy_id', 'position', 'patient_id', 'pharmacist_id', 'search']),
      index('dispensings_sale', ['sale_id']),
      index('dispensings_patient', ['patient_id', 'position']),
      // For lists of patients: when each got medicine last, and whether any of it was controlled.
      index('dispensings_of_patients', ['pharmacy_id', 'patient_id', 'at', 'controlled']),
      index('dispensings_no_prescription', ['pharmacy_id', 'no_prescription', 'at']),
    ],
  },
)

/** How often each doctor or clinic was named, as written: the counter picks from them at every prescription. */
export const prescribers = table(
  'prescribers',
  { pharmacy_id: text, prescriber: text, records: integer, last_position: text },
  ['pharmacy_id', 'prescriber'],
)

/** Sale lines that needed a record, or have a controlled medicine or a precursor. */
export const medicineLines = table(
  'medicine_lines',
  {
    sale_id: text,
    line: integer,
    pharmacy_id: text,
    at: bigint,
    medicine_class: orNull(text),
    controlled: integer,
    precursor: integer,
    /** The record that the line needed: "dispensing" or "signOff". */
    record: orNull(text),
    pharmacist_id: orNull(text),
    /** Set only when a line that needed a record was sold without a pharmacist: the pharmacy, "|" and the stretch. */
    stretch_id: orNull(text),
  },
  ['sale_id', 'line'],
  {
    indexes: [
      index('medicine_lines_stretch', ['stretch_id', 'at']),
      index('medicine_lines_unsupervised', ['pharmacy_id', 'at'], 'stretch_id is not null'),
    ],
  },
)

/** A pharmacist as a sale names them, with the registration number they had that day. */
export interface PharmacistStamp {
  staffMemberId: string
  registrationNumber: string
}

/** What a sale line keeps of its medicine, by the rules of that day. */
export interface LineMedicine {
  medicineClass: string | null
  controlled: boolean
  precursor: boolean
  /** Only where it is not the country's usual kind of product. */
  kind?: string
  record: MedicineRecord | null
  pharmacist: PharmacistStamp | null
}

/** A line of a sale as the records of its medicines name it. */
export interface DispensedLine {
  /** Its place in the sale, from 0. */
  line: number
  stockItemId: string
  productId: string
  name: string
  strength: string | null
  packLevel: string
  quantity: number
  baseUnitQuantity: number
  medicineClass: string | null
  controlled: boolean
}

export interface Dispensing {
  dispensingId: string
  saleId: string
  receiptNumber: string
  /** The lines that needed the record. */
  lines: DispensedLine[]
  patientId: string | null
  patientName: string | null
  prescriber: string | null
  prescriptionReference: string | null
  noPrescription: boolean
  pharmacist: PharmacistStamp | null
  /** How the pharmacist vouched for it. */
  authorisedBy: 'pin' | 'onDuty' | null
  superintendent: PharmacistStamp | null
  by: string
}

/** Recorded for every sale of precursors, whatever else the sale needed, since they are reported. */
export interface PrecursorSold {
  saleId: string
  receiptNumber: string
  lines: DispensedLine[]
  by: string
}

export const isVouching = isOne('pin', 'onDuty')

const isStamp = fields<PharmacistStamp>({ staffMemberId: isText, registrationNumber: isText })

/** Checks the medicine of a line in a sale's entry. */
export const isLineMedicine = fields<LineMedicine>({
  medicineClass: orNone(isText),
  controlled: isFlag,
  precursor: isFlag,
  kind: maybe(isText),
  record: orNone(isOne('dispensing', 'signOff')),
  pharmacist: orNone(isStamp),
})

const isDispensedLine = fields<DispensedLine>({
  line: isWhole,
  stockItemId: isText,
  productId: isText,
  name: isText,
  strength: orNone(isText),
  packLevel: isText,
  quantity: isCount,
  baseUnitQuantity: isCount,
  medicineClass: orNone(isText),
  controlled: isFlag,
})

export const dispensingEntries = {
  dispensing: entryType<Dispensing>({
    version: 1,
    carries: fields<Dispensing>({
      dispensingId: isText,
      saleId: isText,
      receiptNumber: isText,
      lines: listOf(isDispensedLine),
      patientId: orNone(isText),
      patientName: orNone(isText),
      prescriber: orNone(isText),
      prescriptionReference: orNone(isText),
      noPrescription: isFlag,
      pharmacist: orNone(isStamp),
      authorisedBy: orNone(isVouching),
      superintendent: orNone(isStamp),
      by: isText,
    }),
    needs: 'sell',
    // A record without a prescription raises none: there is one warning a day for all of them.
    exception: ({ payload: { noPrescription, lines, pharmacist, receiptNumber, by } }) =>
      noPrescription
        ? null
        : {
            kind: 'dispensing',
            staffMemberId: by,
            by: pharmacist?.staffMemberId ?? null,
            receiptNumber,
            subject: namesOf(lines),
            count: lines.length,
            detail: lines.some(({ controlled }) => controlled) ? 'controlled' : 'prescription',
          },
    activity: ({ by, pharmacist, receiptNumber, patientName, prescriber }) => ({
      activityType: 'dispensing',
      staffMemberId: by,
      about: pharmacist?.staffMemberId,
      receiptNumber,
      subject: patientName,
      note: prescriber,
    }),
    apply: async (trx, { id, pharmacyId, deviceId, correctedTime, payload }, position) => {
      const { lines, prescriber, pharmacist, superintendent } = payload
      await insertRecord(trx, {
        id: payload.dispensingId,
        entry_id: id,
        pharmacy_id: pharmacyId,
        device_id: deviceId,
        sale_id: payload.saleId,
        receipt_number: payload.receiptNumber,
        at: correctedTime,
        position,
        patient_id: payload.patientId,
        patient_name: payload.patientName,
        prescriber,
        reference: payload.prescriptionReference,
        no_prescription: Number(payload.noPrescription),
        controlled: Number(lines.some(({ controlled }) => controlled)),
        pharmacist_id: pharmacist?.staffMemberId ?? null,
        registration_number: pharmacist?.registrationNumber ?? null,
        authorised_by: payload.authorisedBy,
        superintendent_id: superintendent?.staffMemberId ?? null,
        superintendent_number: superintendent?.registrationNumber ?? null,
        by: payload.by,
        lines: JSON.stringify(lines),
        line_count: lines.length,
        search: searchOf(payload),
      })
      if (prescriber === null) return
      await countPrescriber(trx, { pharmacy_id: pharmacyId, prescriber, records: 1, last_position: position })
    },
    copies: {
      takenAt: async (trx, { payload: { dispensingId: id } }) =>
        (await recordWithId.first(trx, { id }))?.position ?? null,
      takeBack: async (trx, { pharmacyId, payload: { dispensingId: id, prescriber } }) => {
        await deleteRecord(trx, { id })
        if (prescriber === null) return
        await forgetPrescriber(trx, { pharmacyId, prescriber })
        await countRecordsOf(trx, { pharmacyId, prescriber })
      },
    },
  }),

  precursorSold: entryType<PrecursorSold>({
    version: 1,
    carries: fields<PrecursorSold>({
      saleId: isText,
      receiptNumber: isText,
      lines: listOf(isDispensedLine),
      by: isText,
    }),
    needs: 'sell',
    exception: ({ payload: { lines, receiptNumber, by } }) => ({
      kind: 'precursorSale',
      staffMemberId: by,
      receiptNumber,
      subject: namesOf(lines),
      count: lines.reduce((sum, { baseUnitQuantity }) => sum + baseUnitQuantity, 0),
    }),
    activity: ({ by, receiptNumber }) => ({ activityType: 'dispensing', staffMemberId: by, receiptNumber }),
    apply: appliesNothing,
  }),
}

const insertRecord = prepared((db, row: Row<typeof dispensings>) => db.insertInto('dispensings').values(row))

const countPrescriber = prepared((db, row: Row<typeof prescribers>) =>
  db
    .insertInto('prescribers')
    .values(row)
    .onConflict(conflict =>
      conflict.columns(['pharmacy_id', 'prescriber']).doUpdateSet(({ eb, ref }) => ({
        records: eb('prescribers.records', '+', ref('excluded.records')),
        last_position: greatest(db, ref('prescribers.last_position'), ref('excluded.last_position')),
      })),
    ),
)

const recordWithId = prepared((db, p: { id: string }) =>
  db.selectFrom('dispensings').select('position').where('id', '=', p.id),
)

const deleteRecord = prepared((db, p: { id: string }) => db.deleteFrom('dispensings').where('id', '=', p.id))

interface Prescriber {
  pharmacyId: string
  prescriber: string
}

const forgetPrescriber = prepared((db, p: Prescriber) =>
  db.deleteFrom('prescribers').where('pharmacy_id', '=', p.pharmacyId).where('prescriber', '=', p.prescriber),
)

/** Counts the prescriber's records again. */
const countRecordsOf = prepared((db, p: Prescriber) =>
  db
    .insertInto('prescribers')
    .columns(['pharmacy_id', 'prescriber', 'records', 'last_position'])
    .expression(({ selectFrom }) =>
      selectFrom('dispensings')
        .select(['pharmacy_id', 'prescriber'])
        .select(({ fn }) => [fn.countAll<number>().as('records'), fn.max('position').as('last_position')])
        .where('pharmacy_id', '=', p.pharmacyId)
        .where('prescriber', '=', p.prescriber)
        .groupBy(['pharmacy_id', 'prescriber'])
        .$narrowType<{ prescriber: string }>(),
    ),
)

const namesOf = (lines: readonly DispensedLine[]): string => lines.map(nameOf).join(', ')

const nameOf = ({ name, strength }: DispensedLine): string => (strength ? `${name} ${strength}` : name)

/** The words by which a record is found, each once, with a blank before it. */
const searchOf = (record: Dispensing): string => {
  const { receiptNumber, patientName, prescriber, prescriptionReference, pharmacist, lines } = record
  const texts = [receiptNumber, patientName, prescriber, prescriptionReference, pharmacist?.registrationNumber]
  return [...new Set(textWords([...texts, ...lines.map(nameOf)].join(' ')))].map(word => ` ${word}`).join('')
}

const insertLine = prepared((db, row: Row<typeof medicineLines>) => db.insertInto('medicine_lines').values(row))

/** The part of a sale's entry that is read here. Lines of early sales have no `medicine`. */
type SoldMedicines = Pick<Sale, 'saleId' | 'stretchId'> & { lines: readonly Pick<Sale['lines'][number], 'medicine'>[] }

const forgetLines = prepared((db, p: { saleId: string }) =>
  db.deleteFrom('medicine_lines').where('sale_id', '=', p.saleId),
)

/** Deletes what `applySaleMedicine` wrote, for a sale that is taken back. */
export const takeBackSaleMedicine = async (
  trx: Transaction,
  { pharmacyId, payload: { saleId, stretchId } }: Pick<Entry<SoldMedicines>, 'pharmacyId' | 'payload'>,
): Promise<void> => {
  await forgetLines(trx, { saleId })
  if (typeof stretchId === 'string') await measureStretch(trx, spanKey(pharmacyId, stretchId))
}

/** Writes the rows about a sale's medicines, for the projection of the sale. */
export const applySaleMedicine = async (
  trx: Transaction,
  { pharmacyId, correctedTime: at, payload }: Pick<Entry<SoldMedicines>, 'pharmacyId' | 'correctedTime' | 'payload'>,
): Promise<void> => {
  const { saleId, lines, stretchId } = payload
  const stretch = typeof stretchId === 'string' ? spanKey(pharmacyId, stretchId) : null
  let unsupervised = 0
  for (const [line, { medicine }] of lines.entries()) {
    if (!medicine || !(medicine.record || medicine.controlled || medicine.precursor)) continue
    const lacksPharmacist = stretch !== null && medicine.record !== null && medicine.pharmacist === null
    if (lacksPharmacist) unsupervised++
    await insertLine(trx, {
      sale_id: saleId,
      line,
      pharmacy_id: pharmacyId,
      at,
      medicine_class: medicine.medicineClass,
      controlled: Number(medicine.controlled),
      precursor: Number(medicine.precursor),
      record: medicine.record,
      pharmacist_id: medicine.pharmacist?.staffMemberId ?? null,
      stretch_id: lacksPharmacist ? stretch : null,
    })
  }
  if (stretch !== null && unsupervised > 0) await addToStretch(trx, stretch, at, unsupervised)
}
