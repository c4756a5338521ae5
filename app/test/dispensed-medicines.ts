import type { Core } from '@corvessa/domain-core'
import type { RecordSale } from '@corvessa/domain-core/rules'
import { sell } from '@corvessa/testing'

interface Counter {
  core: Pick<Core, 'execute' | 'query'>
}

const PATIENTS = [
  ['Adwoa Sarpong', '024 555 0101'],
  ['Kojo Antwi', '020 666 0202'],
  ['Nana Akosua Frempomaa Owusu-Ansah Boakye', '+233 24 777 0303'],
  ['Abena Addo', null],
] as const

/**
 * Fills the register of a pharmacy whose till is open with every kind of record: 17, of which Adwoa has 12. The Owner is
 * the pharmacist, and the Superintendent, only since the first of them: then nobody was on duty yet.
 */
export const dispenseMedicines = async (pc: Counter): Promise<{ adwoa: string }> => {
  const { core } = pc
  const pharmacistId = (await core.query({ type: 'session' }))?.staffMemberId ?? ''
  const stock = async (name: string, strength: string, controlled = false) => {
    const packLevels = [{ name: 'strip', baseUnits: 10 }]
    const product = { name, strength, baseUnit: 'tablet', packLevels, medicineClass: 'A', controlled }
    const { productId } = await core.execute({ type: 'addLocalProduct', ...product })
    const prices = [{ packLevel: 'strip', price: 500 }]
    const { stockItemId } = await core.execute({ type: 'addStockItem', productId, prices })
    return { stockItemId, packLevel: 'strip' }
  }
  const amoxicillin = await stock('Amoxicillin', '500mg')
  const artemether = await stock('Artemether + Lumefantrine', '20/120mg')
  const morphine = await stock('Morphine sulfate', '10mg', true)
  const patients: string[] = []
  for (const [name, phone] of PATIENTS) {
    patients.push((await core.execute({ type: 'addPatient', name, phone })).patientId)
  }
  const [adwoa = '', kojo = '', nana = ''] = patients
  const dispense = (item: typeof morphine, dispensing: RecordSale['dispensing'], quantity = 1) =>
    sell(pc, [{ ...item, quantity }], { dispensing })

  await dispense(amoxicillin, { patientId: adwoa, prescriber: 'Dr Ofori' }, 2)
  await core.execute({ type: 'setPharmacistRegistration', staffMemberId: pharmacistId, number: 'PC-10342' })
  await core.execute({ type: 'setPharmacySettings', superintendentPharmacistId: pharmacistId })
  await core.execute({ type: 'goOnDuty', staffMemberId: pharmacistId, pin: '4071' })
  for (let sale = 0; sale < 11; sale++) await dispense(amoxicillin, { patientId: adwoa, prescriber: 'Dr Ofori' })
  await dispense(artemether, { noPrescription: true })
  await dispense(artemether, { noPrescription: true, patientName: 'Kwabena' }, 3)
  const { saleId } = await dispense(amoxicillin, { patientId: kojo, prescriber: 'Ridge Hospital' })
  const approval = {
    action: { kind: 'void', saleId },
    approverId: pharmacistId,
    pin: '4071',
    reason: 'wrongItem',
  } as const
  const approved = await core.execute({ type: 'approveProtectedAction', ...approval })
  if (approved.outcome !== 'approved') throw new Error(approved.outcome)
  await core.execute({ type: 'voidSale', saleId, approvalId: approved.approvalId })
  for (const patientId of [kojo, nana]) {
    const authorised = await core.execute({ type: 'authoriseDispensing', pharmacistId, pin: '4071' })
    if (authorised.outcome !== 'authorised') throw new Error(authorised.outcome)
    const { authorisationId } = authorised
    const prescription = { prescriber: 'Dr Owusu, Asafo Clinic', prescriptionReference: 'RX-20871' }
    const lines = [morphine, artemether, amoxicillin].map(item => ({ ...item, quantity: 1 }))
    await sell(pc, lines, { dispensing: { patientId, ...prescription, authorisationId } })
  }
  return { adwoa }
}
