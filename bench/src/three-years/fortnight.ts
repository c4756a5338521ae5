/** What a pharmacy has to trade with, and a fortnight of its trade at two PCs. */
import {
  type Chance,
  chanceOf,
  exchange,
  type Goods,
  makeCatalogue,
  openTill,
  type PharmacyPc,
  type StaffedPc,
  sell,
} from '@corvessa/testing'

const DAY_MS = 86_400_000
export const DAYS = 14
/** At each PC. */
const SALES_A_DAY = 107
const DELIVERIES = 14

export interface Shop {
  chance: Chance
  /** Goods that anyone may buy. The first ones sell most. */
  goods: Goods[]
  medicines: Goods[]
  accounts: string[]
  patients: string[]
  suppliers: string[]
}

const STOCKED = 10_000
/** How many goods sell that anyone may buy. Of the medicines it is a quarter as many. */
const SOLD = 400
const DELIVERED_AT_ONCE = 500
const FIRST_NAMES = [
  'Abena',
  'Kofi',
  'Esi',
  'Kwame',
  'Akosua',
  'Yaw',
  'Adwoa',
  'Kojo',
  'Efua',
  'Paa',
  'Priscilla',
  'Peter',
]
const FAMILY_NAMES = ['Boateng', 'Owusu', 'Asante', 'Addo', 'Appiah', 'Osei', 'Tetteh', 'Quaye', 'Ofori', 'Prempeh']

const personName = (at: number) =>
  `${FIRST_NAMES[at % FIRST_NAMES.length]} ${FAMILY_NAMES[Math.floor(at / 12) % FAMILY_NAMES.length]} ${at}`

/** Makes all that the pharmacy has before its first sale. */
export const furnish = async (pcs: readonly StaffedPc[]): Promise<Shop> => {
  const [pc] = pcs as [StaffedPc]
  const { core } = pc
  const chance = chanceOf(3)
  const copy = makeCatalogue(2 * STOCKED, chance)
  for (const { core } of pcs) await core.loadMasterCatalogue(copy)
  const goods: Goods[] = []
  const medicines: Goods[] = []
  for (const { productId, packLevels, medicineClass } of copy.products.slice(0, STOCKED)) {
    const prices = packLevels.map(({ name, baseUnits }) => ({ packLevel: name, price: 50 * baseUnits }))
    const { stockItemId } = await core.execute({ type: 'addStockItem', productId, prices })
    const sold = { stockItemId, packLevel: packLevels[0]!.name }
    if (medicineClass === 'A') medicines.push(sold)
    else goods.push(sold)
  }
  // These are delivered once, and never sold.
  const others = [...goods.splice(SOLD), ...medicines.splice(SOLD / 4)]
  for (let at = 0; at < others.length; at += DELIVERED_AT_ONCE) {
    const lines = others.slice(at, at + DELIVERED_AT_ONCE).map(item => batchOf(pc, { ...item, quantity: 20 }, chance))
    await core.execute({ type: 'recordDelivery', supplierInvoiceNumber: `Opening ${at}`, lines })
  }
  const named = <T>(count: number, add: (name: string, at: number) => Promise<T>) =>
    Array.from({ length: count }, (_, at) => at).reduce<Promise<T[]>>(
      async (added, at) => [...(await added), await add(personName(at), at)],
      Promise.resolve([]),
    )
  const { staffMemberId, pin } = pc.people.owner
  await core.execute({ type: 'setPharmacistRegistration', staffMemberId, number: 'PC 8' })
  await core.execute({ type: 'setTaxRegistration', vatRegistered: true, from: '2020-01-01', tin: 'C1' })
  const shop = {
    chance,
    goods,
    medicines,
    accounts: await named(300, async name => (await core.execute({ type: 'addCreditAccount', name })).creditAccountId),
    patients: await named(2000, async name => (await core.execute({ type: 'addPatient', name })).patientId),
    suppliers: await named(40, async name => (await core.execute({ type: 'addSupplier', name })).supplierId),
  }
  await exchange(...pcs)
  for (const each of pcs) await openTill(each)
  await core.execute({ type: 'goOnDuty', staffMemberId, pin })
  return shop
}

interface Line extends Goods {
  quantity: number
}

const batchOf = ({ clock }: PharmacyPc, line: Line, chance: Chance) => ({
  ...line,
  batchNumber: `B${chance.below(9999)}`,
  expiry: new Date(clock.now + (150 + chance.below(700)) * DAY_MS).toISOString().slice(0, 10),
  costPerPack: 250 + chance.below(100),
})

/** What is sold in a fortnight comes in on its first morning: shelves neither empty nor fill up over the years. */
export const tradeAFortnight = async (pcs: readonly StaffedPc[], shop: Shop): Promise<void> => {
  const { chance, goods, medicines, suppliers } = shop
  const [pc] = pcs as [StaffedPc]
  /** A few sell all day, and most now and then. */
  const someOf = (of: readonly Goods[]) => ({
    ...of[Math.floor(of.length * chance.next() ** 3)]!,
    quantity: 1 + chance.below(2),
  })
  const baskets = Array.from({ length: DAYS * SALES_A_DAY * pcs.length }, (_, sale) => {
    const lines = Array.from({ length: 1 + chance.below(3) }, () => someOf(goods))
    return sale % 10 === 0 ? [someOf(medicines), ...lines] : lines
  })
  const needed = Map.groupBy(baskets.flat(), ({ stockItemId }) => stockItemId)
  const due = [...needed.values()].map(lines => {
    return { ...lines[0]!, quantity: lines.reduce((sum, { quantity }) => sum + quantity, 0) }
  })
  const perDelivery = Math.ceil(due.length / DELIVERIES)
  for (let at = 0; at < due.length; at += perDelivery) {
    const supplierId = chance.pick(suppliers)
    const lines = due.slice(at, at + perDelivery).map(line => batchOf(pc, line, chance))
    const delivery = { supplierInvoiceNumber: `INV ${at}`, supplierId, onCredit: true, lines }
    await pc.core.execute({ type: 'recordDelivery', ...delivery })
    const payment = { supplierId, amount: 5000, method: 'momo', reference: 'MP 7' } as const
    await pc.core.execute({ type: 'recordSupplierPayment', ...payment })
  }
  await exchange(...pcs)
  for (let day = 0; day < DAYS; day++) await tradeADay(pcs, shop, baskets, day)
}

/** The second PC has no pharmacist on duty. */
const tradeADay = async (pcs: readonly StaffedPc[], shop: Shop, baskets: Line[][], day: number): Promise<void> => {
  const { chance, accounts, patients } = shop
  const opening = pcs[0]!.clock.now
  const [sold = [], soldApart = []] = pcs.map((): Sold[] => [])
  for (let sale = 0; sale < SALES_A_DAY; sale++) {
    for (const [place, at] of pcs.entries()) {
      at.clock.now = opening + Math.floor((sale * 10 * 3_600_000) / SALES_A_DAY)
      if (sale % 36 === 0) await at.signIn(sale === 36 ? 'owner' : 'seller')
      const payment = [
        { method: 'momo', reference: `MP ${chance.below(1_000_000)}` },
        { method: 'credit', creditAccountId: chance.pick(accounts) },
      ][chance.below(4)]
      const number = (day * SALES_A_DAY + sale) * pcs.length + place
      const lines = baskets[number]!
      const dispensing = { patientId: chance.pick(patients), prescriber: `Dr ${personName(chance.below(50))}` }
      const { saleId } = await sell(at, lines, {
        payments: [payment ?? { method: 'cash' }],
        ...(number % 10 === 0 && { dispensing }),
      })
      if (number % 10 > 0 && !payment) (place === 0 ? sold : soldApart).push({ saleId, lines })
    }
  }
  for (const [at, sales] of [[pcs[1]!, soldApart] as const, [pcs[0]!, sold] as const]) {
    await at.signIn('owner')
    await takeBack(at, sales)
    await exchange(...pcs)
    await tradeBesides(at, shop, day)
  }
  await exchange(...pcs)
  for (const at of pcs) at.clock.now = opening + DAY_MS
}

interface Sold {
  saleId: string
  lines: Line[]
}

/** One sale is voided and something of another comes back. Both are then sold again. */
const takeBack = async (pc: StaffedPc, [voided, returned]: readonly Sold[]): Promise<void> => {
  const { saleId } = voided!
  const approvalId = await pc.approve({ kind: 'void', saleId })
  await pc.core.execute({ type: 'voidSale', saleId, approvalId })
  await sell(pc, voided!.lines)
  const back = { saleId: returned!.saleId, lines: [{ line: 0, quantity: 1, restock: true }] }
  await pc.core.execute({ type: 'returnSale', ...back, approvalId: await pc.approve({ kind: 'return', ...back }) })
  await sell(pc, [{ ...returned!.lines[0]!, quantity: 1 }])
}

/** The rest of a day: a payout, repayments, a product asked for, and once a week an order and a count. */
const tradeBesides = async (pc: StaffedPc, { chance, goods, suppliers }: Shop, day: number): Promise<void> => {
  const { core } = pc
  const amount = 100 * (1 + chance.below(30))
  const approvalId = await pc.approve({ kind: 'cashPayout', amount })
  await core.execute({ type: 'recordCashPayout', amount, approvalId })
  const { rows: owing } = await core.query({ type: 'creditAccounts', filter: 'owing' })
  for (const { creditAccountId, balance } of chance.shuffled(owing).slice(0, 10)) {
    await core.execute({ type: 'recordRepayment', creditAccountId, amount: balance, method: 'cash' })
  }
  await core.execute({ type: 'recordAskedNotStocked', word: `${chance.pick(FIRST_NAMES)}'s tonic`, count: 1 })
  if (day % 7 === 6) {
    const { productId, packLevels } = (await core.query({ type: 'searchProducts', text: 'para' }))[0]!
    const lines = [{ productId, packLevel: packLevels[0]!.name, quantity: 9 }]
    await core.execute({ type: 'createPurchaseOrder', supplierId: chance.pick(suppliers), lines })
    const { countId } = await core.execute({ type: 'startStockCount' })
    for (const { stockItemId } of chance.shuffled(goods).slice(0, 30)) {
      const quantity = Math.max(0, await core.query({ type: 'stockItemQuantity', stockItemId }))
      await core.execute({ type: 'countStockItem', countId, stockItemId, parts: [{ quantity }] })
    }
    await core.execute({ type: 'finishStockCount', countId })
    const count = { countId, override: true } as const
    const approved = await pc.approve({ kind: 'stockCount', ...count })
    await core.execute({ type: 'approveStockCount', ...count, approvalId: approved })
  }
  await core.execute({ type: 'closeTillSession', countedCash: 100_000 })
  await pc.signIn('owner')
  await openTill(pc)
}
