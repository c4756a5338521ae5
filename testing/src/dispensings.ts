import type { PharmacyPc } from './pharmacy-pc.ts'

export interface Dispensed {
  patientId: string
  controlled?: boolean
}

/** A record of medicines handed out, without the sale that it came from. */
export const recordDispensing = async (pc: PharmacyPc, { patientId, controlled = false }: Dispensed): Promise<void> => {
  const id = `${patientId} ${pc.clock.now}`
  const { staffMemberId } = (await pc.core.query({ type: 'session' }))!
  const product = { stockItemId: 's', productId: 'p', name: 'Amoxicillin', strength: '500mg', packLevel: 'strip' }
  await pc.write((_, add) =>
    add('dispensing', {
      ...{ dispensingId: id, saleId: id, receiptNumber: 'AX-000001', patientId, patientName: 'As it was' },
      lines: [{ ...product, line: 0, quantity: 1, baseUnitQuantity: 10, medicineClass: 'A', controlled }],
      ...{ prescriber: 'Dr Ɔkyere, Ridge Hospital', prescriptionReference: null, noPrescription: false },
      ...{ pharmacist: null, authorisedBy: null, superintendent: null, by: staffMemberId },
    }),
  )
}
