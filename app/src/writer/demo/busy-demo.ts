/**
 * Adds a day of trade to the made-up pharmacy, with so much of everything that every list has several pages. The till is still
 * open at its end.
 */
import type { Core } from '@corvessa/domain-core'
import { seedMedicines } from './busy-medicines.ts'
import { numbered, personName } from './busy-names.ts'
import { seedSupplierHistory } from './busy-suppliers.ts'
import { approvalFor, DEMO_STAFF } from './demo-people.ts'
import { dateIn } from './demo-stock.ts'

const BUSY_DEMO = {
  sales: 260,
  returns: 45,
  payouts: 45,
  repayments: 40,
  staff: 40,
  creditAccounts: 70,
  localProducts: 60,
  unknownExpiry: 32,
  expiryChecks: 4,
}

/** The one-time PIN of all people whom the busy demo adds. */
const ONE_TIME_PIN = '7394'

const PAYOUT_REASONS = ['transport', 'suppliesAndCleaning', 'utilities', 'staffAdvance', 'other']
const RETURN_REASONS = ['notNeeded', 'wrongItemGiven', 'damagedOrExpired', 'sideEffects']

/** To be called right after the plain demo. The expiries are counted from `now`. */
export const seedBusyDemo = async (core: Core, now = Date.now()): Promise<void> => {
  const owner = (await core.query({ type: 'staff' })).find(person => person.owner)
  if (!owner) return
  const { staffMemberId: ownerId } = owner
  await core.execute({ type: 'signIn', staffMemberId: ownerId, pin: DEMO_STAFF.owner.pin })
  await seedStaff(core)
  const accounts = await seedCreditAccounts(core)
  const tonics = await seedTonics(core, now)
  await seedBalms(core)
  await core.execute({ type: 'openTillSession', openingFloat: 20_000 })
  await seedSales(core, ownerId, tonics, accounts)
  await seedMedicines(core, now, ownerId)
  await seedPayouts(core, ownerId)
  await seedSupplierHistory(core, now, tonics)
  await seedRepayments(core, accounts)
  await core.execute({ type: 'signOut' })
}

const seedStaff = async (core: Core): Promise<void> => {
  const taken = [DEMO_STAFF.manager.name, DEMO_STAFF.counterStaff.name]
  const names = Array.from({ length: BUSY_DEMO.staff + taken.length }, (_, at) => personName(at))
  const added = names.filter(name => !taken.includes(name)).slice(0, BUSY_DEMO.staff)
  await Promise.all(
    added.map((name, at) => {
      const roleIds = [at % 4 === 0 ? 'manager' : 'counterStaff']
      return core.execute({ type: 'addStaffMember', name, roleIds, oneTimePin: ONE_TIME_PIN })
    }),
  )
}

const seedCreditAccounts = async (core: Core): Promise<string[]> => {
  const ids: string[] = []
  for (let at = 0; at < BUSY_DEMO.creditAccounts; at++) {
    const creditLimit = at >= BUYING_ACCOUNTS && at % 3 === 0 ? 50_000 : null
    const name = `${personName(at)} household`
    ids.push((await core.execute({ type: 'addCreditAccount', name, creditLimit })).creditAccountId)
  }
  return ids
}

/** The accounts that buy have no limit, so that no sale needs an approval. */
const BUYING_ACCOUNTS = 20

const seedTonics = async (core: Core, now: number): Promise<string[]> => {
  const stocked: string[] = []
  const lines = []
  for (let at = 0; at < BUSY_DEMO.localProducts; at++) {
    const { productId } = await core.execute({
      type: 'addLocalProduct',
      name: `Herbal tonic ${numbered(at, 2)}`,
      strength: `${100 + 50 * (at % 4)}ml`,
      baseUnit: 'bottle',
      packLevels: [{ name: 'bottle', baseUnits: 1 }],
    })
    const prices = [{ packLevel: 'bottle', price: 1500 + 25 * at }]
    const { stockItemId } = await core.execute({ type: 'addStockItem', productId, prices })
    stocked.push(stockItemId)
    const line = { stockItemId, packLevel: 'bottle' }
    const batch = `HT${numbered(at, 3)}`
    const expired = dateIn(now, -1 - (at % 90))
    const soon = dateIn(now, 1 + ((2 * at) % 120))
    lines.push(
      { ...line, quantity: 2 + (at % 5), batchNumber: `${batch}X`, expiry: expired, costPerPack: 900 },
      { ...line, quantity: 400, batchNumber: batch, expiry: dateIn(now, 365), costPerPack: 950 },
      { ...line, quantity: 24, batchNumber: `${batch}S`, expiry: soon, costPerPack: 920 },
    )
  }
  const { batchIds } = await core.execute({ type: 'recordDelivery', supplierInvoiceNumber: 'DEMO-BUSY-1', lines })
  const expiringSoon = batchIds.filter((_, at) => at % 3 === 2)
  for (const [at, batchId] of expiringSoon.slice(0, BUSY_DEMO.expiryChecks).entries()) {
    // The first check finds more than is on record.
    const parts = [{ packLevel: 'bottle', quantity: at === 0 ? 26 : 24 }]
    await core.execute({ type: 'recordExpiryCheck', batchId, parts })
  }
  return stocked
}

/** Stock without an expiry on record. */
const seedBalms = async (core: Core): Promise<void> => {
  for (let at = 0; at < BUSY_DEMO.unknownExpiry; at++) {
    const { productId } = await core.execute({
      type: 'addLocalProduct',
      name: `Herbal balm ${numbered(at, 2)}`,
      strength: `${25 + 25 * (at % 3)}g`,
      baseUnit: 'jar',
      packLevels: [{ name: 'jar', baseUnits: 1 }],
    })
    const prices = [{ packLevel: 'jar', price: 1200 + 50 * at }]
    const parts = [{ packLevel: 'jar', quantity: 3 + (at % 7) }]
    const batches = [{ parts, batchNumber: `HB${numbered(at, 3)}` }]
    await core.execute({ type: 'recordOpeningCount', productId, prices, batches })
  }
}

const seedSales = async (core: Core, ownerId: string, tonics: string[], accounts: string[]): Promise<void> => {
  const sales: string[] = []
  for (let at = 0; at < BUSY_DEMO.sales; at++) {
    const line = { stockItemId: tonics[at % tonics.length]!, packLevel: 'bottle', quantity: 1 + (at % 3) }
    const payments = [paymentOf(at, accounts)]
    sales.push((await core.execute({ type: 'recordSale', lines: [line], payments })).saleId)
  }
  const numbers = [...sales.entries()]
  const returned = numbers.filter(([at]) => at % 5 === 1 || at % 5 === 4).slice(0, BUSY_DEMO.returns)
  // All at once, since each waits for a PIN to be checked.
  await Promise.all([
    ...returned.map(async ([at, saleId], made) => {
      const lines = [{ line: 0, quantity: 1, restock: at % 3 !== 0 }]
      const reason = RETURN_REASONS[made % RETURN_REASONS.length]!
      const approvalId = await approvalFor(core, ownerId, { kind: 'return', saleId, lines }, reason)
      if (approvalId) await core.execute({ type: 'returnSale', saleId, lines, approvalId })
    }),
    ...numbers
      .filter(([at]) => at % 40 === 7)
      .map(async ([, saleId]) => {
        const approvalId = await approvalFor(core, ownerId, { kind: 'void', saleId }, 'wrongItem')
        if (approvalId) await core.execute({ type: 'voidSale', saleId, approvalId })
      }),
  ])
}

const paymentOf = (sale: number, accounts: string[]) => {
  const method = ['cash', 'cash', 'momo', 'cash', 'credit'][sale % 5]!
  if (method === 'momo') return { method, reference: `MP${100_000 + sale}` }
  if (method === 'credit') return { method, creditAccountId: accounts[Math.floor(sale / 5) % BUYING_ACCOUNTS]! }
  return { method }
}

const seedPayouts = async (core: Core, ownerId: string): Promise<void> => {
  const payOut = async (at: number) => {
    const amount = 500 + ((731 * at) % 9000)
    const reason = PAYOUT_REASONS[at % PAYOUT_REASONS.length]!
    const note = reason === 'other' ? `Errand ${at + 1}` : null
    const approvalId = await approvalFor(core, ownerId, { kind: 'cashPayout', amount }, reason, note)
    if (approvalId) await core.execute({ type: 'recordCashPayout', amount, approvalId })
  }
  await Promise.all(Array.from({ length: BUSY_DEMO.payouts }, (_, at) => payOut(at)))
}

const seedRepayments = async (core: Core, accounts: string[]): Promise<void> => {
  for (let at = 0; at < BUSY_DEMO.repayments; at++) {
    const creditAccountId = accounts[at % BUYING_ACCOUNTS]!
    const paid =
      at % 2 === 0 ? ({ method: 'cash' } as const) : ({ method: 'momo', reference: `MR${200_000 + at}` } as const)
    await core.execute({ type: 'recordRepayment', creditAccountId, amount: 100 + 10 * at, ...paid })
  }
}
