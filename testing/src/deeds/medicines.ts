import type { Chance } from '../chance.ts'
import type { Deed } from '../deed.ts'
import type { PharmacyPc } from '../pharmacy-pc.ts'
import { byWhoeverIsThere, OWN_PIN } from './people.ts'
import { someProduct } from './products.ts'

/** Pharmacists go on duty, say so again, hand over and go off; medicines are sold on prescription, and without one. */
const deeds: Deed[] = [
  goOnDuty,
  goOnDuty,
  async ({ core }, chance) => core.execute({ type: 'confirmOnDuty', pin: somePin(chance) }),
  async ({ core }) => core.execute({ type: 'goOffDuty' }),
  dispense,
  dispense,
  dispense,
]

export const medicineDeeds: Deed[] = deeds.map(byWhoeverIsThere)

async function goOnDuty(pc: PharmacyPc, chance: Chance) {
  await openTill(pc)
  await pc.core.execute({ type: 'goOnDuty', staffMemberId: await somePharmacist(pc, chance), pin: somePin(chance) })
}

async function dispense(pc: PharmacyPc, chance: Chance) {
  const { core } = pc
  await openTill(pc)
  const { stockItem } = await someProduct(pc, chance)
  if (!stockItem || stockItem.prices.length === 0) return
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

async function openTill({ core }: PharmacyPc) {
  if (!(await core.query({ type: 'tillSession' }))) await core.execute({ type: 'openTillSession', openingFloat: 0 })
}

const somePin = (chance: Chance) => chance.pick([OWN_PIN, OWN_PIN, OWN_PIN, '9999'])

const somePharmacist = async ({ core }: PharmacyPc, chance: Chance) => {
  const pharmacists = await core.query({ type: 'pharmacists' })
  return pharmacists.length > 0 ? chance.pick(pharmacists).staffMemberId : 'nobody'
}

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
