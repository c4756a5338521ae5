/**
 * Five weeks of selling up to yesterday, the same in every run of one day: a till is opened and closed every day, and some
 * products sell far more than others.
 */
import { ghanaCountryPack } from '@corvessa/country-pack-ghana'
import type { Core } from '@corvessa/domain-core'
import { dispensingNeeds, medicineAttributesOf } from '@corvessa/domain-core/rules'
import type { DemoClock } from './demo-clock.ts'
import { signInOwner } from './demo-people.ts'
import { dateIn, listedProductId } from './demo-stock.ts'
import { seedDemo } from './plain-demo.ts'

const HISTORY_DAYS = 35
const MINUTE_MS = 60_000
const DAY_MS = 24 * 60 * MINUTE_MS
const OPENS_AT_MS = 8 * 60 * MINUTE_MS

const MORE_STOCK = [
  { name: 'Ibuprofen', strength: '400mg', packLevel: 'strip', price: 300 },
  { name: 'Cetirizine', strength: '10mg', packLevel: 'strip', price: 200 },
  { name: 'Metronidazole', strength: '400mg', packLevel: 'strip', price: 350 },
  { name: 'Zinc sulphate dispersible', strength: '20mg', packLevel: 'strip', price: 400 },
  { name: 'Omeprazole', strength: '20mg', packLevel: 'strip', price: 900 },
  { name: 'Multivitamin syrup', strength: '100ml', packLevel: 'bottle', price: 2500 },
  { name: 'Diclofenac sodium', strength: '50mg', packLevel: 'strip', price: 300 },
]

/** How often each product is asked for, compared with the others. */
const DEMAND = {
  'Paracetamol 500mg': 30,
  'Oral rehydration salts 20.5g': 18,
  'Artemether + Lumefantrine 80/480mg': 14,
  'Amoxicillin 500mg': 12,
  'Ibuprofen 400mg': 10,
  'Zinc sulphate dispersible 20mg': 8,
  'Cetirizine 10mg': 7,
  'Metronidazole 400mg': 6,
  'Multivitamin syrup 100ml': 5,
  'Omeprazole 20mg': 4,
  'Diclofenac sodium 50mg': 3,
  'Vitamin C effervescent 1000mg': 2,
}

const PRESCRIBERS = ['Dr. A. Sarpong, Ridge Hospital', 'Dr. E. Lamptey, Korle Bu', 'Dr. K. Antwi']

/** Answers the next of a series of random numbers from 0 up to 1. The series is the same in every run. */
type Draw = () => number

const generator = (seed: number): Draw => {
  let state = seed
  return () => {
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648
    return state / 2_147_483_648
  }
}

interface SoldProduct {
  medicineClass: string | null
  source: 'catalogue' | 'local'
  controlled: boolean
  precursor: boolean
  kind?: string | null
}

interface SaleItem {
  stockItemId: string
  packLevel: string
  weight: number
  product: SoldProduct
}

export const seedDemoHistory = async (core: Core, clock: DemoClock, now = Date.now()): Promise<boolean> => {
  const firstDay = Math.floor(now / DAY_MS) * DAY_MS - HISTORY_DAYS * DAY_MS
  try {
    clock.set(firstDay + OPENS_AT_MS)
    if (!(await seedDemo(core, now))) return false
    await signInOwner(core)
    const items = await stockForHistory(core, now)
    const draw = generator(36)
    for (let day = 0; day < HISTORY_DAYS; day++) {
      await tradeADay(core, clock, firstDay + day * DAY_MS + OPENS_AT_MS, items, draw)
    }
    await core.execute({ type: 'signOut' })
    return true
  } finally {
    clock.set(null)
  }
}

/** Takes in enough of every product in `DEMAND`, and answers these products, each with how often it is asked for. */
const stockForHistory = async (core: Core, now: number): Promise<SaleItem[]> => {
  for (const { name, strength, packLevel, price } of MORE_STOCK) {
    await core.execute({
      type: 'addStockItem',
      productId: listedProductId(name, strength),
      prices: [{ packLevel, price }],
    })
  }
  const { rows: stocked } = await core.query({ type: 'products', filter: 'stocked', limit: 200 })
  const items = Object.entries(DEMAND).flatMap(([called, weight]): SaleItem[] => {
    const product = stocked.find(({ name, strength }) => (strength ? `${name} ${strength}` : name) === called)
    const packLevel = product?.stockItem?.prices[0]?.packLevel
    if (!product?.stockItem || packLevel === undefined) return []
    return [{ stockItemId: product.stockItem.stockItemId, packLevel, weight, product }]
  })
  const lines = items.map(({ stockItemId, packLevel }, place) => ({
    stockItemId,
    packLevel,
    quantity: 400,
    batchNumber: `HX${String(place + 1).padStart(3, '0')}`,
    expiry: dateIn(now, 400 + 10 * place),
    costPerPack: 100,
  }))
  await core.execute({ type: 'recordDelivery', supplierInvoiceNumber: 'DEMO-HISTORY-1', lines })
  return items
}

const tradeADay = async (core: Core, clock: DemoClock, opensAt: number, items: SaleItem[], draw: Draw) => {
  let time = opensAt
  clock.set(time)
  await core.execute({ type: 'openTillSession', openingFloat: 0 })
  let countedCash = 0
  const sales = 8 + Math.floor(draw() * 7)
  for (let sale = 0; sale < sales; sale++) {
    time += (25 + Math.floor(draw() * 20)) * MINUTE_MS
    clock.set(time)
    countedCash += await sellSomething(core, items, draw)
  }
  clock.set(time + 30 * MINUTE_MS)
  await core.execute({ type: 'closeTillSession', countedCash })
  // Closing it signs out.
  await signInOwner(core)
}

/** Sells one or two products at random, and answers what was paid. */
const sellSomething = async (core: Core, items: readonly SaleItem[], draw: Draw): Promise<number> => {
  const first = pickItem(items, draw)
  const second = draw() < 0.3 ? pickItem(items, draw) : first
  const sold = second === first ? [first] : [first, second]
  const lines = sold.map(({ stockItemId, packLevel }) => ({
    stockItemId,
    packLevel,
    quantity: 1 + Math.floor(draw() * 2),
  }))
  const dispensing = dispensingFor(
    sold.map(({ product }) => product),
    draw,
  )
  const { total } = await core.execute({ type: 'recordSale', lines, payments: [{ method: 'cash' }], dispensing })
  return total
}

const pickItem = (items: readonly SaleItem[], draw: Draw): SaleItem => {
  let left = draw() * items.reduce((sum, { weight }) => sum + weight, 0)
  for (const item of items) {
    left -= item.weight
    if (left < 0) return item
  }
  return items.at(-1)!
}

/** The prescription's details for a sale of these products; null when none of them needs any. */
const dispensingFor = (products: readonly SoldProduct[], draw: Draw) => {
  const medicines = products.map(product => medicineAttributesOf(ghanaCountryPack, product))
  if (!dispensingNeeds(medicines, ghanaCountryPack.medicineRules, false).dispensing) return null
  if (draw() < 0.3) return { noPrescription: true }
  const prescriber = PRESCRIBERS[Math.floor(draw() * PRESCRIBERS.length)]!
  return { prescriber, newPatient: { name: `Patient ${Math.floor(draw() * 1000)}` } }
}
