/**
 * The made-up pharmacy hears of a newer Master Catalogue: one that changed products which it stocks, or one that lists a
 * product which it had added itself.
 */
import { type CatalogueProduct, ghanaCatalogueFixture } from '@corvessa/country-pack-ghana'
import type { Core } from '@corvessa/domain-core'
import { signInOwner } from './demo-people.ts'
import { seedDemo } from './plain-demo.ts'

const changes: Record<string, (product: CatalogueProduct) => CatalogueProduct> = {
  'Vitamin C effervescent 1000mg': product => ({ ...product, name: 'Vitamin C effervescent tablets' }),
  'Amoxicillin 500mg': product => {
    const called = (name: string) => (name === 'strip' ? 'blister' : name)
    return {
      ...product,
      medicineClass: 'B',
      packLevels: product.packLevels.map(level => ({ ...level, name: called(level.name) })),
      barcodes: product.barcodes.map(barcode => ({ ...barcode, packLevel: called(barcode.packLevel) })),
    }
  },
  'Paracetamol 500mg': product => ({
    ...product,
    packLevels: product.packLevels.map(level => (level.name === 'box' ? { ...level, baseUnits: 120 } : level)),
  }),
}

/** The same salts as the pharmacy's own, in a box of another size. */
const listedSalts: CatalogueProduct = {
  productId: 'contributed-demo-ors',
  name: 'Oral rehydration salts',
  strength: '20.5g',
  form: null,
  baseUnit: 'sachet',
  packLevels: [
    { name: 'sachet', baseUnits: 1 },
    { name: 'box', baseUnits: 20 },
  ],
  medicineClass: 'C',
  controlled: false,
  precursor: false,
  taxCategory: 'exemptPharmaceutical',
  barcodes: [{ gtin: '5012345678900', packLevel: 'box' }],
}

export const seedCatalogueChangeDemo = async (core: Core, now?: number): Promise<boolean> => {
  if (!(await seedDemo(core, now))) return false
  const products = ghanaCatalogueFixture.products.map(
    product => changes[`${product.name} ${product.strength}`]?.(product) ?? product,
  )
  await publish(core, 'demo-catalogue-change', products)
  return true
}

export const seedProductMergeDemo = async (core: Core, now?: number): Promise<boolean> => {
  if (!(await seedDemo(core, now))) return false
  await addOwnBox(core)
  await publish(core, 'demo-product-merge', [...ghanaCatalogueFixture.products, listedSalts])
  return true
}

/** As if it had come from the cloud. */
const publish = async (core: Core, version: string, products: readonly CatalogueProduct[]): Promise<void> => {
  await core.catalogueCopies.keepPart(1, 0, JSON.stringify(products))
  const loaded = await core.catalogueCopies.load({ serial: 1, version, parts: 1, manifest: 'demo' })
  if (!loaded) throw new Error(`The demo's Master Catalogue ${version} was refused.`)
}

const addOwnBox = async (core: Core): Promise<void> => {
  await signInOwner(core)
  const found = await core.query({ type: 'searchProducts', text: 'oral rehydration' })
  const own = found.find(({ source }) => source === 'local')
  if (!own) throw new Error('The demo has no Local Product to add a box to.')
  await core.execute({ type: 'addPackLevel', productId: own.productId, packLevel: { name: 'box', baseUnits: 24 } })
  await core.execute({ type: 'signOut' })
}
