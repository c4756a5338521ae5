/**
 * What the law wants recorded when medicines are handed out: to whom, on whose prescription, under which pharmacist.
 */
import { bigint, index, integer, orNull, table, text } from '../database/table.ts'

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
      index('dispensings_sale', ['sale_id']),
      index('dispensings_patient', ['patient_id', 'position']),
      // What lists of patients tell of their records.
      index('dispensings_of_patients', ['pharmacy_id', 'patient_id', 'at', 'controlled']),
      index('dispensings_no_prescription', ['pharmacy_id', 'no_prescription', 'at']),
    ],
  },
)

/** Only the sale lines that needed a record, or hold a controlled medicine or a precursor. */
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

/** Every warning about a stretch without a pharmacist or a day's sales without prescription: the first of a key counts. */
export const medicineFlags = table(
  'medicine_flags',
  { entry_id: text, kind: text, key: text, position: text },
  ['entry_id'],
  { indexes: [index('medicine_flags_key', ['kind', 'key', 'position'])] },
)

/** A pharmacist as a sale names them, with the registration number they had that day. */
export interface PharmacistStamp {
  staffMemberId: string
  registrationNumber: string
}

/** What a sale line keeps of its medicine, as it was ruled that day. */
export interface LineMedicine {
  medicineClass: string | null
  controlled: boolean
  precursor: boolean
  /** Only where it is not the country's usual kind of product. */
  kind?: string
  record: 'dispensing' | 'signOff' | null
  pharmacist: PharmacistStamp | null
}
