import { ghanaCatalogueFixture } from '@corvessa/country-pack-ghana'
import type { Locator, Page } from 'playwright-core'
import type { Chance } from './chance.ts'
import type { Typist } from './typist.ts'

/**
 * What people do at the counter who sell by heart. To add a habit, write it into one of the lists below: it types, and says
 * what is meant by it.
 */

export const SHELF = [
  { name: 'Paracetamol', strength: '500mg', packLevel: 'strip', price: 255 },
  { name: 'Cetirizine', strength: '10mg', packLevel: 'strip', price: 735 },
  { name: 'Zinc sulphate dispersible', strength: '20mg', packLevel: 'strip', price: 800 },
  { name: 'Vitamin C effervescent', strength: '1000mg', packLevel: 'tube of 20', price: 3500 },
  { name: 'Artemether + Lumefantrine', strength: '20/120mg', packLevel: 'pack of 24', price: 2890 },
  { name: 'Amoxicillin', strength: '500mg', packLevel: 'strip', price: 1100 },
] as const
type Product = (typeof SHELF)[number]

/** Sold only to somebody who is named, or without a prescription. */
const FOR_PATIENTS = 'Amoxicillin 500mg'

/** By name, as the screen lists them: each has the digit of its place. */
export const ACCOUNTS = ['Abena Addo', 'Kwame Mensah', 'Osu Clinic']
export const PATIENTS = ['Adwoa Sarpong', 'Kojo Antwi']

interface Payment {
  method: 'cash' | 'momo' | 'credit'
  amount: number
  tendered: number
  reference: string | null
  account: string | null
}
interface Dispensed {
  patientName: string | null
  prescriber: string | null
  prescriptionReference: string | null
  noPrescription: boolean
}
export interface Sale {
  lines: { name: string; quantity: number; unitPrice: number; entered: string | null }[]
  payments: Payment[]
  dispensed: Dispensed | null
  /** How many receipts were asked for. */
  printed: number
}
/** As it was typed. */
export interface TypedSale extends Sale {
  /** How often the payment had to say that something isn't in the basket. */
  warnings: number
}

interface Counter {
  person: Typist
  page: Page
  chance: Chance
  /** Where people pay: in a drawer over the screen, or in the foot of the basket. */
  layout: 'drawer' | 'inline'
  /** Once the records have answered all that was asked: nobody aims the mouse at what still changes. */
  atRest(): Promise<void>
}

export const fullName = ({ name, strength }: Product) => `${name} ${strength}`
export const listed = (one: Product) =>
  ghanaCatalogueFixture.products.find(({ name, strength }) => name === one.name && strength === one.strength)!
const barcodeOf = (one: Product) => listed(one).barcodes.find(({ packLevel }) => packLevel === one.packLevel)!.gtin
const totalOf = (lines: Sale['lines']) => lines.reduce((sum, { quantity, unitPrice }) => sum + quantity * unitPrice, 0)
const button = (place: Page | Locator, name: string): Locator => place.getByRole('button', { name }).first()

/** Each brings some of a product into the basket, and answers how it is entered then. */
type WayToFind = (
  counter: Counter,
  product: Product,
  quantity: number,
  isFirst: boolean,
) => Promise<'scan' | 'typed' | 'tapped'>

const byScanner: WayToFind = async ({ person, chance }, product, quantity) => {
  if (quantity > 1) await person.type(chance.pick([`${quantity}`, `${quantity} `]))
  const end = chance.pick(['Enter', 'Enter', 'Tab'] as const)
  await person.scan(barcodeOf(product), { keyMs: 8 + chance.below(93), end })
  if (end === 'Tab') await person.type('Enter') // which this scanner leaves to them
  return 'scan'
}

const byName: WayToFind = async ({ person, chance }, product, quantity) => {
  if (chance.below(8) === 0) await person.type('vicks', 'Escape')
  const word = product.name.toLowerCase().slice(0, 4 + chance.below(12))
  await person.type(quantity > 1 ? `${quantity} ${word}` : word, 'Enter')
  return 'typed'
}

const byTile: WayToFind = async ({ person, page, atRest, layout }, product, quantity, isFirst) => {
  // In the foot of the basket, the last sale may still be recorded: it covers no tile.
  if (layout === 'drawer' || !isFirst) await atRest()
  // The change of the last sale may lie over the tiles: a click on it leads back to them.
  const change = page.locator('.done-place .done-next')
  if (await change.isVisible()) await person.click(change)
  const tiles = page.locator('.tiles')
  for (let time = 0; time < quantity; time++) await person.click(button(tiles, `${fullName(product)}, add one`))
  return 'tapped'
}

const WAYS_TO_FIND = [byScanner, byName, byTile]

const cash = (amount: number, tendered = amount): Payment => ({
  method: 'cash',
  amount,
  tendered,
  reference: null,
  account: null,
})
const momo = (amount: number, reference: string | null = null): Payment => ({
  ...cash(amount),
  method: 'momo',
  reference,
})
const credit = (amount: number, account: string): Payment => ({ ...cash(amount), method: 'credit', account })

/** Each begins a payment with its first key, and ends it with the others, between which there may be a prescription. */
const WAYS_TO_PAY: ((due: number, chance: Chance) => { keys: [string, ...string[]]; payments: Payment[] })[] = [
  due => ({ keys: ['Enter', 'Enter'], payments: [cash(due)] }),
  due => ({ keys: ['F1', 'Enter'], payments: [cash(due)] }),
  (due, chance) => {
    const handed = (Math.ceil(due / 1000) + chance.below(3)) * 10
    return { keys: ['F1', `${handed}`, 'Enter'], payments: [cash(due, handed * 100)] }
  },
  due => ({ keys: ['F2', 'Enter'], payments: [momo(due)] }),
  (due, chance) => {
    const reference = `${10_000_000 + chance.below(90_000_000)}`
    return { keys: ['F2', reference, 'Enter'], payments: [momo(due, reference)] }
  },
  (due, chance) => {
    const account = chance.pick(ACCOUNTS)
    return { keys: ['F3', account.slice(0, 4).toLowerCase(), 'Enter'], payments: [credit(due, account)] }
  },
  (due, chance) => {
    const place = chance.below(ACCOUNTS.length)
    return { keys: ['F3', `${place + 1}`], payments: [credit(due, ACCOUNTS[place]!)] }
  },
  (due, chance) => {
    const account = `Zongo ${chance.below(1e6)}`
    const offer = `…Add “${account}” as a Credit Account`
    return { keys: ['F3', account, offer, 'Enter', `…Owes nothing`, 'Enter'], payments: [credit(due, account)] }
  },
  due => ({ keys: ['F5', '1.50', 'Enter', '…', 'Enter', '…', 'Enter'], payments: [cash(150), momo(due - 150)] }),
  due => ({ keys: ['F5', '2', 'Enter', 'F3', 'osu', 'Enter'], payments: [cash(200), credit(due - 200, 'Osu Clinic')] }),
  due => ({
    keys: ['F5', 'F2', '1', 'Enter', '734', 'Enter', '…', 'Enter'],
    payments: [momo(100, '734'), cash(due - 100)],
  }),
]

const NO_PRESCRIPTION = { prescriber: null, prescriptionReference: null, noPrescription: true }

/** Each says for whom a medicine is. */
const PRESCRIPTIONS: ((counter: Counter) => Promise<Dispensed>)[] = [
  async ({ person, chance }) => {
    const patientName = chance.pick(PATIENTS)
    const prescriptionReference = chance.pick([null, 'rx 20871'])
    await person.type(
      patientName.slice(0, 4).toLowerCase(),
      'Enter',
      'dr osei',
      'Enter',
      prescriptionReference ?? '',
      'Enter',
    )
    return { patientName, prescriber: 'dr osei', prescriptionReference, noPrescription: false }
  },
  async ({ person, chance }) => {
    const patientName = `Yaa ${chance.pick(['Badu', 'Darko', 'Ofori'])} ${chance.below(1e6)}`
    const offer = `…Add ${patientName} as a new Patient`
    await person.type(patientName, offer, 'Enter', 'ridge hospital', 'Enter', 'Enter')
    return { patientName, prescriber: 'ridge hospital', prescriptionReference: null, noPrescription: false }
  },
  async ({ person }) => {
    await person.type('F6')
    return { patientName: null, ...NO_PRESCRIPTION }
  },
]

/** What the payment says then. */
export const WARNING = 'Go back, or complete this Sale as it is.'

/** They pay, and scan what they forgot there. Told that it isn't in the basket, they go back and scan it again. */
const forgetOne = async (
  { person, chance }: Counter,
  product: Product,
  due: number,
): Promise<Sale['lines'][number]> => {
  const scanner = { keyMs: 8 + chance.below(93), end: 'Enter' } as const
  await person.type('F1')
  await person.scan(barcodeOf(product), scanner)
  await person.type(`${Math.ceil(due / 100)}`, 'Enter', `…${WARNING}`, 'Escape')
  await person.scan(barcodeOf(product), scanner)
  return { name: fullName(product), quantity: 1, unitPrice: product.price, entered: 'scan' }
}

export const typeSale = async (counter: Counter): Promise<TypedSale> => {
  const { person, page, chance, atRest } = counter
  const lines: Sale['lines'] = []
  const [forgotten, ...others] = chance.shuffled(SHELF)
  for (const product of others.slice(0, 1 + chance.below(4))) {
    const quantity = 1 + chance.below(4)
    const entered = await chance.pick(WAYS_TO_FIND)(counter, product, quantity, lines.length === 0)
    const line = { name: fullName(product), quantity, unitPrice: product.price, entered }
    lines.push(line)
    if (chance.below(8) > 0) continue
    // They change their mind. A quantity of 0 takes the line away, unless it is the only one.
    line.quantity = chance.below(13) || (lines.length > 1 ? 0 : 12)
    await atRest()
    await person.click(button(page, `Type a new quantity of ${product.packLevel} of ${line.name}`))
    await person.type(`${line.quantity}`, 'Enter')
  }
  const sold = lines.filter(({ quantity }) => quantity > 0)
  const forgets = chance.below(8) === 0 && sold.every(({ name }) => name !== FOR_PATIENTS)
  if (forgets) sold.push(await forgetOne(counter, forgotten!, totalOf(sold)))

  const { keys, payments } = chance.pick(WAYS_TO_PAY)(totalOf(sold), chance)
  const [begin, ...end] = keys
  await person.type(begin)
  if (chance.below(8) === 0) await person.type('Escape', begin)
  const asksForPatient = sold.some(({ name }) => name === FOR_PATIENTS)
  const dispensed = asksForPatient ? await chance.pick(PRESCRIPTIONS)(counter) : null
  // Nobody presses it for a text message that they haven't looked for.
  if (dispensed && begin === 'F2') await person.type('…Payment received')
  await person.type(...end)
  if (end.at(-1) === 'Enter' && chance.below(5) === 0) await person.type('Enter')
  const printed = chance.below(4) === 0 ? 1 : 0
  if (printed) await person.type('F7')
  return { lines: sold, payments, dispensed, printed, warnings: forgets ? 1 : 0 }
}
