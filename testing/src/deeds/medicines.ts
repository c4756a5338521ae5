import type { Chance } from '../chance.ts'
import { type Deed, someOf } from '../deed.ts'
import type { PharmacyPc } from '../pharmacy-pc.ts'
import { byWhoeverIsThere, OWN_PIN } from './people.ts'
import { someProduct } from './products.ts'
import { openTill } from './tills.ts'

/** Pharmacists go on duty, say so again, hand over and go off; medicines are sold on prescription, and without one. */
const deeds: Deed[] = [
  goOnDuty,
  goOnDuty,
  async ({ core }, chance) => {
    if (!(await core.query({ type: 'pharmacistOnDuty' }))) return
    await (chance.below(3) === 0
      ? core.execute({ type: 'goOffDuty' })
      : core.execute({ type: 'confirmOnDuty', pin: somePin(chance) }))
  },
  dispense,
  dispense,
  dispense,
]

export const medicineDeeds: Deed[] = deeds.map(byWhoeverIsThere)

async function goOnDuty(pc: PharmacyPc, chance: Chance) {
  const pharmacists = await pc.core.query({ type: 'pharmacists' })
  const off = pharmacists.filter(({ onDuty }) => !onDuty)
  if (off.length === 0) return
  await openTill(pc, chance)
  await pc.core.execute({ type: 'goOnDuty', staffMemberId: chance.pick(off).staffMemberId, pin: somePin(chance) })
}

async function dispense(pc: PharmacyPc, chance: Chance) {
  const { core } = pc
  await openTill(pc, chance)
  const { productId, source, medicineClass, stockItem } = await someProduct(pc, chance)
  if (!stockItem || stockItem.prices.length === 0) return
  if (source === 'local' && medicineClass !== 'A') {
    await core.execute({ type: 'setRegulatoryAttributes', productId, medicineClass: 'A' })
  }
  const { packLevel } = chance.pick(stockItem.prices)
  const ask = chance.pick([
    async () => null,
    async () => ({ noPrescription: true }),
    async () => ({ noPrescription: true, patientName: 'Kojo' }),
    async () => ({ ...(await somePatient(pc, chance)), prescriber: chance.pick(['Dr Ofori', 'Ridge Hospital']) }),
    async () => {
      const authorisationId = await someAuthorisation(pc, chance)
      return { ...(await somePatient(pc, chance)), prescriber: 'Dr Addo', authorisationId }
    },
  ])
  const lines = [{ stockItemId: stockItem.stockItemId, packLevel, quantity: 1 + chance.below(3) }]
  await core.execute({ type: 'recordSale', lines, payments: [{ method: 'cash' }], dispensing: await ask() })
}

const somePin = (chance: Chance) => chance.pick([OWN_PIN, OWN_PIN, OWN_PIN, '9999'])

const somePharmacist = async ({ core }: PharmacyPc, chance: Chance) =>
  someOf(chance, await core.query({ type: 'pharmacists' }), { staffMemberId: 'nobody' }).staffMemberId

const somePatient = async ({ core }: PharmacyPc, chance: Chance) => {
  const { rows } = await core.query({ type: 'patients' })
  return rows.length > 0 && chance.below(2) > 0
    ? { patientId: chance.pick(rows).patientId }
    : { newPatient: { name: `Abena ${chance.below(9)}` } }
}

const someAuthorisation = async (pc: PharmacyPc, chance: Chance) => {
  const pharmacistId = await somePharmacist(pc, chance)
  const answer = await pc.core.execute({ type: 'authoriseDispensing', pharmacistId, pin: somePin(chance) })
  return answer.outcome === 'authorised' ? answer.authorisationId : null
}
