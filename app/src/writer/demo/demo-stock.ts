/** What the made-up pharmacy has on its shelves, and who delivered it. */
import { ghanaCatalogueFixture, ghanaCountryPack } from '@corvessa/country-pack-ghana'
import type { Core } from '@corvessa/domain-core'
import { calendarDateAt } from '@corvessa/domain-core/rules'

interface DemoProduct {
  name: string
  strength: string
  /** More about a product that the Master Catalogue lacks. */
  own?: {
    baseUnit: string
    packLevels: { name: string; baseUnits: number }[]
    medicineClass: string
    taxCategory: string
  }
}

interface DemoStock {
  product: DemoProduct
  prices: { packLevel: string; price: number }[]
  batches: DemoBatch[]
  /** Leaves its opening count to be made. */
  notYetCounted?: true
}

interface DemoBatch {
  batchNumber: string
  /** Counted from today; below zero it has expired. */
  expiresInDays: number
  packLevel: string
  quantity: number
  costPerPack: number
}

const demoStock: DemoStock[] = [
  {
    product: { name: 'Paracetamol', strength: '500mg' },
    prices: [
      { packLevel: 'strip', price: 250 },
      { packLevel: 'box', price: 2200 },
    ],
    batches: [
      { batchNumber: 'PC2291', expiresInDays: 60, packLevel: 'box', quantity: 3, costPerPack: 1500 },
      { batchNumber: 'PC2410', expiresInDays: 400, packLevel: 'box', quantity: 10, costPerPack: 1450 },
    ],
  },
  {
    product: { name: 'Amoxicillin', strength: '500mg' },
    prices: [
      { packLevel: 'capsule', price: 120 },
      { packLevel: 'strip', price: 1100 },
    ],
    batches: [
      { batchNumber: 'AX0921', expiresInDays: -15, packLevel: 'strip', quantity: 2, costPerPack: 700 },
      { batchNumber: 'AX1102', expiresInDays: 120, packLevel: 'strip', quantity: 20, costPerPack: 720 },
    ],
  },
  {
    product: { name: 'Artemether + Lumefantrine', strength: '80/480mg' },
    prices: [{ packLevel: 'pack of 6', price: 2800 }],
    batches: [{ batchNumber: 'AL4401', expiresInDays: 90, packLevel: 'pack of 6', quantity: 10, costPerPack: 1900 }],
  },
  {
    product: {
      name: 'Oral rehydration salts',
      strength: '20.5g',
      own: {
        baseUnit: 'sachet',
        packLevels: [{ name: 'sachet', baseUnits: 1 }],
        medicineClass: 'C',
        taxCategory: 'exemptPharmaceutical',
      },
    },
    prices: [{ packLevel: 'sachet', price: 250 }],
    batches: [{ batchNumber: 'OR5005', expiresInDays: 500, packLevel: 'sachet', quantity: 50, costPerPack: 150 }],
    notYetCounted: true,
  },
  {
    product: { name: 'Vitamin C effervescent', strength: '1000mg' },
    prices: [{ packLevel: 'tube of 20', price: 3500 }],
    batches: [{ batchNumber: 'VC1000', expiresInDays: 200, packLevel: 'tube of 20', quantity: 1, costPerPack: 2400 }],
  },
]

/** The first supplier's delivery is still to be paid. */
const DEMO_SUPPLIERS = [
  { name: 'Volta Pharma Wholesale', phone: '030 277 0118', notes: 'Their representative, Yaw, visits on Tuesdays.' },
  { name: 'Makola Medical Supplies', phone: '024 610 0275' },
  { name: 'Sunyani Herbal Works' },
]

export const seedStock = async (core: Core, now: number): Promise<void> => {
  const lines = []
  const toCount: string[] = []
  for (const { product, prices, batches, notYetCounted } of demoStock) {
    const productId = await demoProductId(core, product)
    const { stockItemId } = await core.execute({ type: 'addStockItem', productId, prices })
    if (!notYetCounted) toCount.push(stockItemId)
    for (const { expiresInDays, ...batch } of batches) {
      lines.push({ stockItemId, ...batch, expiry: dateIn(now, expiresInDays) })
    }
  }
  const supplierId = await seedSuppliers(core)
  const supplierInvoiceNumber = 'DEMO-0001'
  await core.execute({ type: 'recordDelivery', supplierInvoiceNumber, lines, supplierId, onCredit: true })
  for (const stockItemId of toCount) {
    const quantity = await core.query({ type: 'stockItemQuantity', stockItemId })
    await core.execute({ type: 'recordOpeningCount', stockItemId, batches: [{ parts: [{ quantity }] }] })
  }
}

/** Adds the suppliers, and answers the id of the first. */
const seedSuppliers = async (core: Core): Promise<string> => {
  const ids: string[] = []
  for (const supplier of DEMO_SUPPLIERS) ids.push((await core.execute({ type: 'addSupplier', ...supplier })).supplierId)
  return ids[0]!
}

const demoProductId = async (core: Core, { name, strength, own }: DemoProduct): Promise<string> => {
  if (own) return (await core.execute({ type: 'addLocalProduct', name, strength, ...own })).productId
  return listedProductId(name, strength)
}

export const listedProductId = (name: string, strength: string): string => {
  const listed = ghanaCatalogueFixture.products.find(one => one.name === name && one.strength === strength)
  if (!listed) throw new Error(`The catalogue fixture has no ${name} ${strength}.`)
  return listed.productId
}

export const dateIn = (now: number, days: number): string =>
  calendarDateAt(now + days * 24 * 60 * 60 * 1000, ghanaCountryPack.timeZone)
