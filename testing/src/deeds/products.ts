import type { Chance } from '../chance.ts'
import type { Deed } from '../deed.ts'
import type { PharmacyPc } from '../pharmacy-pc.ts'

/** What pharmacies add to product knowledge, written straight into the log. */
export const productDeeds: Deed[] = [
  (pc, chance) =>
    pc.write((_, add) =>
      add('localProductAdded', {
        productId: chance.id(),
        businessId: pc.core.device.businessId,
        name: chance.pick(['Paracetamol', 'Amoxicillin', 'Gauze', 'Zinc (drops)']),
        strength: chance.pick([null, '500mg', '250mg/5ml']),
        form: null,
        baseUnit: 'tablet',
        packLevels: [{ name: 'strip', baseUnits: 10 }],
      }),
    ),
  async (pc, chance) => {
    const productId = await someProduct(pc, chance)
    const set = chance.pick([
      { medicineClass: 'A' },
      { medicineClass: null },
      { controlled: true },
      { precursor: false },
    ])
    await pc.write((_, add) => add('regulatoryAttributesSet', { productId, ...set, by: 'someone' }))
  },
  async (pc, chance) => {
    const productId = await someProduct(pc, chance)
    const packLevel = { name: chance.pick(['box', 'strip']), baseUnits: 1 + chance.below(100) }
    await pc.write((_, add) => add('packLevelAdded', { productId, packLevel, by: 'someone' }))
  },
  async (pc, chance) => {
    const productId = await someProduct(pc, chance)
    const gtin = chance.pick(['00000000000017', '00000000000024', '00000000000031'])
    const link = { productId, packLevel: 'strip', gtin, supersedes: null, by: 'someone' }
    await pc.write((_, add) => add('barcodeLinked', link))
  },
]

const someProduct = async (pc: PharmacyPc, chance: Chance): Promise<string> => {
  const known = await pc.db.selectFrom('products').select('id').orderBy('id').execute()
  return known.length === 0 ? 'a catalogue product' : chance.pick(known).id
}
