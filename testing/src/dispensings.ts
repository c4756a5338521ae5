import type { StaffedPc } from './staffed-pcs.ts'
import { openTill, sell } from './trading.ts'

/**
 * A counter that dispenses, with its till open and the owner as its pharmacist:
 *
 *   const dispense = await openDispensary(pc)
 *   await dispense({ patientId, controlled: true })
 */
export const openDispensary = async (pc: StaffedPc) => {
  const { core, people } = pc
  const { staffMemberId: pharmacistId, pin } = people.owner
  if (!(await core.query({ type: 'tillSession' }))) await openTill(pc)
  await core.execute({ type: 'setPharmacistRegistration', staffMemberId: pharmacistId, number: 'PC 8' })
  const stock = async (name: string, controlled: boolean) => {
    const packLevels = [{ name: 'strip', baseUnits: 10 }]
    const product = { name, baseUnit: 'tablet', packLevels, medicineClass: 'A', controlled }
    const { productId } = await core.execute({ type: 'addLocalProduct', ...product })
    const prices = [{ packLevel: 'strip', price: 500 }]
    return core.execute({ type: 'addStockItem', productId, prices })
  }
  const amoxicillin = await stock('Amoxicillin', false)
  const morphine = await stock('Morphine', true)

  return async ({ patientId, controlled = false }: { patientId: string; controlled?: boolean }) => {
    const answer = await core.execute({ type: 'authoriseDispensing', pharmacistId, pin })
    if (answer.outcome !== 'authorised') throw new Error(`The owner could not authorise a sale: ${answer.outcome}.`)
    const { authorisationId } = answer
    return sell(pc, [{ ...(controlled ? morphine : amoxicillin), packLevel: 'strip', quantity: 1 }], {
      dispensing: { patientId, prescriber: 'Dr Ɔkyere, Ridge Hospital', authorisationId },
    })
  }
}
