import type { PharmacyPc } from './pharmacy-pc.ts'

export interface Dispensing {
  patientId: string
  at: number
  controlled?: boolean
  pharmacyId?: string
}

/** A record of medicines handed out, straight into its table until sales write it. */
export const recordDispensing = async (
  { core: { device }, db }: PharmacyPc,
  { patientId, at, controlled = false, pharmacyId = device.pharmacyId }: Dispensing,
): Promise<void> => {
  const id = `${pharmacyId} ${patientId} ${at}`
  await db
    .insertInto('dispensings')
    .values({
      ...{ id, entry_id: id, position: id, pharmacy_id: pharmacyId, device_id: device.id, sale_id: id, at },
      ...{ receipt_number: 'R', patient_id: patientId, patient_name: null, prescriber: null, reference: null },
      ...{ no_prescription: 0, controlled: Number(controlled), pharmacist_id: null, registration_number: null },
      ...{ authorised_by: null, superintendent_id: null, superintendent_number: null, by: 'x' },
      ...{ lines: '[]', line_count: 0, search: '' },
    })
    .execute()
}
