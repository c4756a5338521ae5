/** Prescriptions of the busy demo: patients, pharmacists, and medicines sold while one of them is on duty and while none is. */
import { ghanaCatalogueFixture } from '@corvessa/country-pack-ghana'
import type { Core } from '@corvessa/domain-core'
import { mobileNumber, personName } from './busy-names.ts'
import { DEMO_STAFF } from './demo-people.ts'
import { dateIn } from './demo-stock.ts'

const PATIENTS = 45
const PRESCRIPTION_SALES = 70

const PRESCRIBERS = [
  'Dr. A. Sarpong, Ridge Hospital',
  'Dr. E. Lamptey, Korle Bu',
  'Dr. K. Antwi',
  'P.A. Grace Nyarko, Adabraka Polyclinic',
  'Dr. M. Alhassan, Tamale',
]

export const seedMedicines = async (core: Core, now: number, ownerId: string): Promise<void> => {
  const patients: string[] = []
  for (let at = 0; at < PATIENTS; at++) {
    const phone = at % 3 === 0 ? null : mobileNumber(at)
    patients.push((await core.execute({ type: 'addPatient', name: personName(at + 3), phone })).patientId)
  }
  await registerPharmacists(core, now)

  const [amoxicillin] = await core.query({ type: 'searchStockItems', text: 'amoxicillin 500' })
  const tramadol = ghanaCatalogueFixture.products.find(({ name }) => name === 'Tramadol')
  if (!amoxicillin || !tramadol) return
  const { productId } = tramadol
  const prices = [{ packLevel: 'strip', price: 1800 }]
  const controlled = await core.execute({ type: 'addStockItem', productId, prices })

  const { pin } = DEMO_STAFF.owner
  for (let at = 0; at < PRESCRIPTION_SALES; at++) {
    if (at % 7 === 0) await core.execute({ type: 'goOnDuty', staffMemberId: ownerId, pin })
    if (at % 7 === 5) await core.execute({ type: 'goOffDuty' })
    const isControlled = at % 9 === 4
    const authorised = isControlled
      ? await core.execute({ type: 'authoriseDispensing', pharmacistId: ownerId, pin })
      : null
    const line = isControlled
      ? { stockItemId: controlled.stockItemId, packLevel: 'strip', quantity: 1 }
      : { stockItemId: amoxicillin.stockItemId, packLevel: 'capsule', quantity: 1 + (at % 2) }
    const patientId = patients[at % PATIENTS]!
    const dispensing =
      !isControlled && at % 6 === 3
        ? { noPrescription: true, patientId: at % 12 === 3 ? patientId : null }
        : {
            patientId,
            prescriber: PRESCRIBERS[at % PRESCRIBERS.length]!,
            prescriptionReference: at % 2 === 0 ? `RX-${5000 + at}` : null,
            authorisationId: authorised?.outcome === 'authorised' ? authorised.authorisationId : null,
          }
    await core.execute({ type: 'recordSale', lines: [line], payments: [{ method: 'cash' }], dispensing })
  }
}

/** Registers two pharmacists: the registration of one expires soon, the other's has expired. */
const registerPharmacists = async (core: Core, now: number): Promise<void> => {
  const [soon, past] = (await core.query({ type: 'staff' })).filter(person => !person.owner)
  for (const [person, number, days] of [
    [soon, 'PC 3108', 20],
    [past, 'PC 2975', -10],
  ] as const) {
    if (!person) continue
    const { staffMemberId } = person
    await core.execute({ type: 'setPharmacistRegistration', staffMemberId, number, expiry: dateIn(now, days) })
  }
}
