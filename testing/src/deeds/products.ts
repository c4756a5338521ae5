import type { MasterCatalogueCopy } from '@corvessa/country-pack-ghana'
import { gtinOf } from '../catalogue.ts'
import { type Chance, chanceOf } from '../chance.ts'
import { type Deed, someOf } from '../deed.ts'
import type { PharmacyPc } from '../pharmacy-pc.ts'
import { byWhoeverIsThere } from './people.ts'

const NAMES = ['Paracetamol', 'Amoxicillin', 'Gauze', 'Zinc (drops)']
const STRENGTHS = [null, '500mg']
const GTINS = [0, 1, 2, 3, 4, 5].map(gtinOf)

/**
 * The products of a pharmacy: its own and the catalogue's are alike, so that they turn out to be twins, and its PCs hold
 * different copies of the catalogue, whose packs change from one to the next.
 */
const deeds: Deed[] = [
  async ({ core }, chance) =>
    core.execute({
      type: 'addLocalProduct',
      name: chance.pick(NAMES),
      strength: chance.pick(STRENGTHS),
      baseUnit: 'tablet',
      packLevels: somePacks(chance),
    }),
  async (pc, chance) => {
    const { productId } = await someProduct(pc, chance)
    const set = chance.pick([
      { medicineClass: 'A' },
      { medicineClass: null },
      { controlled: true },
      { precursor: false },
    ])
    await pc.core.execute({ type: 'setRegulatoryAttributes', productId, ...set })
  },
  async (pc, chance) => {
    const { productId } = await someProduct(pc, chance)
    const packLevel = { name: chance.pick(['carton', 'Strips', 'box']), baseUnits: 1 + chance.below(100) }
    await pc.core.execute({ type: 'addPackLevel', productId, packLevel })
  },
  async (pc, chance) => {
    const { productId, packLevels } = await someProduct(pc, chance)
    const packLevel = chance.pick(packLevels)?.name ?? 'box'
    await pc.core.execute({ type: 'linkBarcode', productId, packLevel, gtin: chance.pick(GTINS) })
  },
  async (pc, chance) => {
    const { productId, source } = await someProduct(pc, chance)
    if (source === 'local') return
    await pc.core.execute({ type: 'suggestMedicineClass', productId, medicineClass: chance.pick(['A', 'B']) })
  },
  stock,
  stock,
  stock,
  async (pc, chance) => {
    const { stockItem, packLevels } = await someProduct(pc, chance)
    if (!stockItem) return
    const { stockItemId, prices } = stockItem
    const unpriced = packLevels.filter(({ name }) => !prices.some(({ packLevel }) => packLevel === name))
    if (unpriced.length === 0) return
    const packLevel = chance.pick(unpriced).name
    await pc.core.execute({ type: 'priceStockItemLevel', stockItemId, packLevel, price: somePrice(chance) })
  },
  async ({ core }, chance) => {
    const { rows } = await core.query({ type: 'pricesToReview' })
    if (rows.length > 0) await core.execute({ type: 'markPricesReviewed', seen: [chance.pick(rows)] })
  },
  async ({ core }, chance) => {
    const { rows } = await core.query({ type: 'productMerges' })
    if (rows.length === 0) return
    const { stockItemId, product } = chance.pick(rows)
    const type = chance.below(4) === 0 ? 'declineProductMerge' : 'mergeProduct'
    await core.execute({ type, stockItemId, productId: product.productId })
  },
  async ({ core }, chance) => {
    const { rows } = await core.query({ type: 'packLevelChanges', declined: chance.below(3) === 0 })
    if (rows.length === 0) return
    const { stockItemId, proposed } = chance.pick(rows)
    const type = chance.below(3) === 0 ? 'declinePackLevels' : 'acceptPackLevels'
    await core.execute({ type, stockItemId, levels: proposed })
  },
  async ({ core: { catalogueCopies } }, chance) => {
    const copy = copyOf(1 + chance.below(NEWEST - 1))
    await catalogueCopies.keepPart(copy.serial!, 0, JSON.stringify(copy.products))
    await catalogueCopies.load({ serial: copy.serial!, version: copy.version, parts: 1, manifest: '' })
  },
]

export const productDeeds: Deed[] = deeds.map(byWhoeverIsThere)

async function stock(pc: PharmacyPc, chance: Chance) {
  const { productId, packLevels, stockItem } = await someProduct(pc, chance)
  if (stockItem) return
  const priced = packLevels.filter(() => chance.below(3) > 0)
  const prices = priced.map(({ name }) => ({ packLevel: name, price: somePrice(chance) }))
  await pc.core.execute({ type: 'addStockItem', productId, prices, atSale: chance.below(4) === 0 })
}

const somePrice = (chance: Chance) => 100 * (1 + chance.below(4))

const somePacks = (chance: Chance) => [
  { name: chance.pick(['strip', 'strips', 'Strip']), baseUnits: chance.pick([10, 12]) },
  ...(chance.below(2) ? [{ name: 'box', baseUnits: chance.pick([100, 120]) }] : []),
]

const NEWEST = 9

/** The Master Catalogue copy with this serial, the same on every PC. Each drops some products, but for the newest. */
const copyOf = (serial: number): MasterCatalogueCopy => {
  const chance = chanceOf(serial)
  const listed = NAMES.flatMap(name => STRENGTHS.map(strength => ({ name, strength })))
  return {
    version: `copy ${serial}`,
    serial,
    products: listed.flatMap(({ name, strength }, at) => {
      const packLevels = somePacks(chance)
      if (chance.below(5) === 0 && serial < NEWEST) return []
      const barcodes = at < GTINS.length ? [{ gtin: GTINS[at]!, packLevel: packLevels[0]!.name }] : []
      return [
        {
          productId: `listed-${at}`,
          name,
          strength,
          form: null,
          baseUnit: 'tablet',
          packLevels,
          medicineClass: chance.pick(['A', 'B']),
          controlled: false,
          precursor: false,
          taxCategory: null,
          ...(chance.below(3) === 0 && { starterGroup: 'painFever' }),
          barcodes,
        },
      ]
    }),
  }
}

/** PCs that hold it agree on every product, whichever copies they held before. */
export const newestCatalogue = copyOf(NEWEST)

const UNHEARD_OF = { productId: 'unheard of', source: null, medicineClass: null, packLevels: [], stockItem: null }

export const someProduct = async ({ core }: PharmacyPc, chance: Chance) => {
  for (const text of chance.shuffled(NAMES)) {
    const found = await core.query({ type: 'searchProducts', text })
    if (found.length > 0) return someOf(chance, found, UNHEARD_OF)
  }
  return UNHEARD_OF
}
