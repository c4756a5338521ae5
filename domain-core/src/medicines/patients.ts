/**
 * The patients whom the business dispenses to, found by name or phone.
 */
import { bigint, index, orNull, table, text } from '../database/table.ts'

/** The first addition stands; name and phone each take their latest value by position. */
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
  { indexes: [index('patients_home_name', ['home_pharmacy_id', 'sort_name'])] },
)

/** The latest change of each field, kept also while the patient's own entry is still on its way. */
export const patientSettings = table('patient_settings', { patient_id: text, field: text, value: text, set_at: text }, [
  'patient_id',
  'field',
])
