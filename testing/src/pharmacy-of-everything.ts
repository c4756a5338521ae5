/**
 * A pharmacy in which everything has happened that can be recorded, each by the command that records it. With it a test sees
 * whether there is a sentence for every entry.
 */
import type { ProtectedAction } from '@corvessa/domain-core'
import { sql } from 'kysely'
import { checkedWith, openCloudKey } from './cloud-key.ts'
import { exchange, makePcKey, openPc, quickPins } from './pharmacy-pc.ts'
import { signedChain } from './signed-chain.ts'
import { type StaffedPc, staffPcs } from './staffed-pcs.ts'
import { type Goods, openTill, sell, stockShelves } from './trading.ts'

const MINUTE = 60_000
const strip = { name: 'strip', baseUnits: 10 }
const prices = [{ packLevel: 'strip', price: 500 }]

export const openPharmacyOfEverything = async () => {
  const pharmacy = await openPharmacy()
  const [soap, gauze] = await stockShelves(pharmacy.front, ['Soap', 'Gauze'])
  await managePeople(pharmacy)
  await keepProducts(pharmacy)
  await buy(pharmacy, soap)
  await trade(pharmacy, soap)
  await dispense(pharmacy)
  await mindTheShelves(pharmacy, soap, gauze)
  await workApart(pharmacy, soap)
  await mindThePcs(pharmacy)
  await hearStrangeThings(pharmacy)
  return pharmacy
}

/** One PC in front, one in the back, and one that gets lost. */
const openPharmacy = async () => {
  const cloud = openCloudKey()
  const timeProofs = checkedWith([cloud])
  const pins = { ...quickPins }
  const [front, back, lost] = await staffPcs(
    await openPc('ka', { timeProofs, pins }),
    await openPc('kb', { timeProofs }),
    await openPc('kc', { timeProofs }),
  )
  const pcs = [front, back, lost]
  const later = (minutes = 1) => {
    for (const { clock } of pcs) clock.now += minutes * MINUTE
  }
  /** Has the owner approve an action, and does it. */
  const approved = async ({ core, ...pc }: StaffedPc, action: ProtectedAction, type: string, more: object = {}) => {
    const { kind: _, ...asked } = action
    const approvalId = await pc.approve(action)
    return core.execute({ type, ...asked, ...more, approvalId } as never)
  }
  return { cloud, front, back, lost, pcs, later, approved, pins }
}

type Pharmacy = Awaited<ReturnType<typeof openPharmacy>>

const managePeople = async ({ front: { core, people, signIn }, later, pins }: Pharmacy) => {
  const { manager, seller, storekeeper } = people
  const { roleId } = await core.execute({ type: 'defineRole', name: 'Cashier', permissions: ['sell'] })
  await core.execute({ type: 'changeRole', roleId, permissions: ['sell', 'sellOnCredit'] })
  await core.execute({ type: 'setStaffRoles', staffMemberId: storekeeper.staffMemberId, roleIds: [roleId] })
  const registered = { staffMemberId: manager.staffMemberId, expiry: null }
  await core.execute({ type: 'setPharmacistRegistration', ...registered, number: 'PC 7' })
  await core.execute({ type: 'setPharmacySettings', coverTargetDays: 20 })
  await core.execute({ type: 'setTaxRegistration', vatRegistered: true, from: '2026-01-01', tin: 'C0001234567' })
  for (let lockout = 0; lockout < 3; lockout++) {
    for (let time = 0; time < 5; time++) await core.execute({ type: 'signIn', ...seller, pin: '9999' })
    later(6)
  }
  await signIn('owner')
  await core.execute({ type: 'resetPin', staffMemberId: seller.staffMemberId, oneTimePin: '8305' })
  await core.execute({ type: 'signIn', ...seller, pin: '8305' })
  await core.execute({ type: 'changePin', newPin: seller.pin })
  pins.needsRehash = () => true
  await signIn('owner')
}

const keepProducts = async ({ front: { core }, later }: Pharmacy) => {
  const listed = {
    form: null,
    baseUnit: 'tablet',
    controlled: false,
    precursor: false,
    taxCategory: null,
    barcodes: [],
  }
  const copy = async (serial: number, products: object[]) => {
    const all = products.map(one => ({ ...listed, strength: null, medicineClass: 'C', packLevels: [strip], ...one }))
    await core.catalogueCopies.keepPart(serial, 0, JSON.stringify(all))
    await core.catalogueCopies.load({ serial, version: `copy ${serial}`, parts: 1, manifest: '' })
  }
  await copy(
    1,
    ['Cetirizine', 'Folic acid'].map(name => ({ productId: name, name })),
  )
  for (const productId of ['Cetirizine', 'Folic acid']) await core.execute({ type: 'addStockItem', productId, prices })
  const own = async (name: string) => {
    const { productId } = await core.execute({ type: 'addLocalProduct', name, baseUnit: 'tablet', packLevels: [strip] })
    const { stockItemId } = await core.execute({ type: 'addStockItem', productId, prices, atSale: true })
    return { productId, stockItemId }
  }
  const zinc = await own('Zinc')
  await own('Vitamin C')
  const { productId, stockItemId } = zinc
  await core.execute({ type: 'setRegulatoryAttributes', productId, medicineClass: 'C' })
  await core.execute({ type: 'addPackLevel', productId, packLevel: { name: 'box', baseUnits: 100 } })
  await core.execute({ type: 'priceStockItemLevel', stockItemId, packLevel: 'box', price: 4500 })
  await core.execute({ type: 'linkBarcode', productId, packLevel: 'strip', gtin: '4006381333931' })
  await core.execute({ type: 'suggestMedicineClass', productId: 'Cetirizine', medicineClass: 'B' })
  await core.execute({ type: 'markPricesReviewed', seen: (await core.query({ type: 'pricesToReview' })).rows })
  for (const placement of ['pinned', 'hidden', 'auto'] as const) {
    await core.execute({ type: 'setTilePlacement', productId, placement })
  }
  const { groupId } = await core.execute({ type: 'addProductGroup', name: 'Babies' })
  const groups = await core.query({ type: 'productGroups' })
  await core.execute({ type: 'reorderProductGroups', groupIds: groups.map(group => group.groupId).reverse() })
  await core.execute({ type: 'renameProductGroup', groupId, name: 'Mothers and babies' })
  for (const member of [true, false]) await core.execute({ type: 'setProductGroupMember', groupId, productId, member })
  await core.execute({ type: 'deleteProductGroup', groupId })
  await core.execute({ type: 'setReorderLevel', stockItemId, reorderLevel: 50 })
  await core.execute({ type: 'recordAskedNotStocked', word: 'Zincovit' })

  later()
  const packLevels = [{ name: 'strip', baseUnits: 12 }]
  await copy(2, [
    { productId: 'Cetirizine', name: 'Cetirizine', medicineClass: 'B', packLevels },
    { productId: 'Folic acid', name: 'Folic acid', packLevels },
    { productId: 'listed zinc', name: 'Zinc' },
    { productId: 'listed vitamin', name: 'Vitamin C' },
  ])
  const [first, second] = (await core.query({ type: 'packLevelChanges' })).rows
  await core.execute({ type: 'acceptPackLevels', stockItemId: first!.stockItemId, levels: first!.proposed })
  await core.execute({ type: 'declinePackLevels', stockItemId: second!.stockItemId, levels: second!.proposed })
  const [merged, kept] = (await core.query({ type: 'productMerges' })).rows
  const twinOf = ({ stockItemId, product }: NonNullable<typeof merged>) => ({
    stockItemId,
    productId: product.productId,
  })
  await core.execute({ type: 'mergeProduct', ...twinOf(merged!) })
  await core.execute({ type: 'declineProductMerge', ...twinOf(kept!) })
}

const buy = async ({ front, approved }: Pharmacy, { stockItemId }: Goods) => {
  const { core } = front
  const { supplierId } = await core.execute({ type: 'addSupplier', name: 'Osu Wholesale' })
  await core.execute({ type: 'changeSupplier', supplierId, phone: '030 222 1111' })
  const lines = [
    { stockItemId, packLevel: 'strip', quantity: 5, batchNumber: 'B2', expiry: '2026-11-30', costPerPack: 300 },
  ]
  await core.execute({ type: 'recordDelivery', supplierInvoiceNumber: 'INV 7', lines, supplierId, onCredit: true })
  await core.execute({ type: 'recordSupplierPayment', supplierId, amount: 500, method: 'bank' })
  await approved(front, { kind: 'supplierAdjustment', supplierId, amount: 200 }, 'adjustSupplierBalance')
  const [product] = await core.query({ type: 'searchProducts', text: 'Soap' })
  const ordered = [{ productId: product!.productId, packLevel: 'strip', quantity: 9 }]
  await core.execute({ type: 'createPurchaseOrder', supplierId, lines: ordered })
}

const trade = async ({ front, later, approved }: Pharmacy, soap: Goods) => {
  const { core } = front
  await openTill(front)
  const line = { ...soap, quantity: 2 }
  const { creditAccountId } = await core.execute({ type: 'addCreditAccount', name: 'Hill Top', creditLimit: 1500 })
  await core.execute({ type: 'changeCreditAccount', creditAccountId, phone: '024 555 0101' })
  const onCredit = { method: 'credit', creditAccountId }
  const bought = await sell(front, [line], { payments: [onCredit] })
  const overLimit = { kind: 'overCreditLimit', creditAccountId, amount: 1000 } as const
  await sell(front, [line], { payments: [{ ...onCredit, overLimitApprovalId: await front.approve(overLimit) }] })
  await core.execute({ type: 'recordRepayment', creditAccountId, amount: 1500, method: 'cash' })
  await approved(front, { kind: 'creditAdjustment', creditAccountId, amount: -100 }, 'adjustCreditBalance')

  const back1 = { saleId: bought.saleId, lines: [{ line: 0, quantity: 2, restock: true }] }
  const inCash = { ...back1, kind: 'repaidCreditInCash', amount: 300 } as const
  const repaidInCash = { amount: 300, approvalId: await front.approve(inCash) }
  await approved(front, { kind: 'return', ...back1 }, 'returnSale', { repaidInCash })
  const unseen = { receiptNumber: 'ZZ-000009', lines: [{ ...line, unitPrice: 500, restock: false }] }
  await approved(front, { kind: 'unseenReturn', ...unseen }, 'returnUnseenSale')

  const voided = await sell(front, [line])
  await approved(front, { kind: 'void', saleId: voided.saleId }, 'voidSale')
  const priceChange = { kind: 'priceChange', ...soap, unitPrice: 400 } as const
  const approvalId = await front.approve(priceChange)
  await sell(front, [{ ...line, priceChange: { unitPrice: 400, approvalId } }])
  await approved(front, { kind: 'cashPayout', amount: 700 }, 'recordCashPayout')
  for (const reference of [null, null, 'MP 3']) await sell(front, [line], { payments: [{ method: 'momo', reference }] })
  later()
  await core.execute({ type: 'closeTillSession', countedCash: 9000 })
  await front.signIn('owner')
  const { rows } = await core.query({ type: 'exceptions', kind: 'momoReferencesMissing' })
  const { paymentId } = rows[0]!.momoPayments![0]!
  await core.execute({ type: 'addMomoReference', paymentId, reference: 'MP 8' })
  await core.execute({ type: 'markExceptionSeen', entryId: rows[0]!.entryId })
}

const dispense = async ({ front, later }: Pharmacy) => {
  const { core, people } = front
  await openTill(front)
  const { patientId } = await core.execute({ type: 'addPatient', name: 'Adwoa Sarpong' })
  await core.execute({ type: 'changePatient', patientId, phone: '024 555 0101' })
  await core.execute({ type: 'changePatient', patientId, name: 'Adwoa Sarpong-Antwi' })
  const stock = async (name: string, marks: object) => {
    const product = { name, baseUnit: 'tablet', packLevels: [strip], ...marks }
    const { productId } = await core.execute({ type: 'addLocalProduct', ...product })
    const { stockItemId } = await core.execute({ type: 'addStockItem', productId, prices })
    return [{ stockItemId, packLevel: 'strip', quantity: 1 }]
  }
  const amoxicillin = await stock('Amoxicillin', { medicineClass: 'A' })
  const morphine = await stock('Morphine', { medicineClass: 'A', controlled: true })
  await sell(front, await stock('Ephedrine', { medicineClass: 'C', precursor: true }))
  await sell(front, amoxicillin, { dispensing: { noPrescription: true } })
  const { staffMemberId: pharmacistId, pin } = people.manager
  const answer = await core.execute({ type: 'authoriseDispensing', pharmacistId, pin })
  const authorisationId = answer.outcome === 'authorised' ? answer.authorisationId : ''
  const prescribed = { patientId, prescriber: 'Dr Ofori', authorisationId }
  await sell(front, morphine, { dispensing: prescribed })
  const goOnDuty = () => core.execute({ type: 'goOnDuty', ...people.manager })
  await goOnDuty()
  later()
  await core.execute({ type: 'confirmOnDuty', pin })
  await sell(front, amoxicillin, { dispensing: { patientId, prescriber: 'Dr Ofori' } })
  await core.execute({ type: 'goOffDuty' })
  await goOnDuty()
  await core.execute({ type: 'closeTillSession', countedCash: 0 })
  await front.signIn('owner')
}

const count = async ({ front: { core }, later }: Pharmacy, ...counted: [Goods, number][]) => {
  later()
  const { countId } = await core.execute({ type: 'startStockCount' })
  for (const [{ stockItemId }, quantity] of counted) {
    await core.execute({ type: 'countStockItem', countId, stockItemId, parts: [{ packLevel: null, quantity }] })
  }
  await core.execute({ type: 'finishStockCount', countId })
  return countId
}

const mindTheShelves = async (pharmacy: Pharmacy, soap: Goods, gauze: Goods) => {
  const { front, approved } = pharmacy
  const { core } = front
  await core.execute({ type: 'discardStockCount', countId: await count(pharmacy, [soap, 1]) })
  const countId = await count(pharmacy, [soap, 900], [gauze, 900])
  await approved(front, { kind: 'stockCount', countId, override: true }, 'approveStockCount')
  const { productId } = await core.execute({
    type: 'addLocalProduct',
    name: 'Plaster',
    baseUnit: 'piece',
    packLevels: [strip],
  })
  const batches = [{ parts: [{ packLevel: 'strip', quantity: 4 }] }]
  const { stockItemId } = await core.execute({ type: 'recordOpeningCount', productId, prices, batches })
  const [plaster] = (await core.query({ type: 'stockItemBatches', stockItemId })).batches
  const { batchId } = plaster!
  await core.execute({ type: 'addBatchExpiry', batchId, expiry: '2026-10-31' })
  await core.execute({ type: 'recordExpiryCheck', batchId, parts: [{ packLevel: null, quantity: 38 }] })
  const correction = { batchId, batchNumber: 'P7', expiry: '2026-11-30' }
  await approved(front, { kind: 'batchCorrection', ...correction }, 'correctBatch')
  await approved(front, { kind: 'stockAdjustment', stockItemId, batchId, quantity: 3 }, 'adjustStock')
  await openTill(front)
  await sell(front, [{ stockItemId, packLevel: 'strip', quantity: 5 }])
}

/** What the PCs find out about themselves and each other. */
const mindThePcs = async ({ cloud, front, back, lost, pcs, later }: Pharmacy) => {
  const { core, people } = front
  const { id: deviceId, pharmacyId } = lost.core.device
  await exchange(...pcs)
  await core.execute({ type: 'namePc', deviceId, name: 'Side till' })
  await core.noteClockChange({ change: 'setBack', source: 'own', by: -9 * MINUTE })
  await core.noteClockChange({ change: 'drift', source: 'cloud', by: 4 * MINUTE })
  await core.noteUnsentOverdue({ oldestSequence: 1, oldestAt: 1, entries: 9, sales: 3 })
  await core.recordRecovery({ source: 'disk', deviceId, read: 5, added: 2, by: people.owner.staffMemberId })
  await core.noteChainSplit({ deviceId, how: 'conflict' })

  await openTill(lost)
  later()
  const retired = { pharmacyId, deviceId, retiredAt: lost.clock.now, held: null, replacedBy: null, by: null }
  await core.recordRetirements([cloud.retirement({ ...retired, reason: 'lost', dataLoss: true })])
  later(20)
  await lost.core.execute({ type: 'addPatient', name: 'Kojo Antwi' })
  lost.clock.now -= 15 * MINUTE
  await lost.core.execute({ type: 'addPatient', name: 'Efua Antwi' })
  await exchange(...pcs)
  for (const [pc, countedCash] of [
    [front, 9000],
    [back, 9500],
  ] as const) {
    later()
    await pc.core.execute({ type: 'closeTillSession', retiredDeviceId: deviceId, countedCash })
  }
  await exchange(...pcs)
}

/** What people do at PCs that don't hear of each other. */
const workApart = async (pharmacy: Pharmacy, soap: Goods) => {
  const { front, back, pcs, later, approved } = pharmacy
  const line = { ...soap, quantity: 1 }
  await openTill(back)
  const { creditAccountId } = await front.core.execute({ type: 'addCreditAccount', name: 'Clinic', creditLimit: 500 })
  const { saleId } = await sell(front, [line])
  await exchange(...pcs)

  for (const [pc, coverTargetDays] of [
    [front, 21],
    [back, 25],
  ] as const) {
    await sell(pc, [line], { payments: [{ method: 'credit', creditAccountId }] })
    await pc.core.execute({ type: 'setPharmacySettings', coverTargetDays })
  }
  await approved(front, { kind: 'void', saleId }, 'voidSale')
  const returned = { saleId, lines: [{ line: 0, quantity: 1, restock: true }] }
  await approved(back, { kind: 'return', ...returned }, 'returnSale')
  await back.signIn('seller')
  const { staffMemberId } = front.people.seller
  await front.core.execute({ type: 'removeStaffMember', staffMemberId })
  later()
  await sell(back, [line])
  const countId = await count(pharmacy, [soap, 800])
  await approved(front, { kind: 'stockCount', countId, override: true }, 'approveStockCount')
  await exchange(...pcs)
  await back.signIn('owner')
}

/** What a newer program recorded, a broken one, and what this one can't work out. */
const hearStrangeThings = async ({ front }: Pharmacy) => {
  const { core, db } = front
  const sold = (await core.query({ type: 'entries' })).findLast(({ type }) => type === 'sale')!
  const payload = structuredClone(sold.payload) as { lines: [{ tax: { levies: [{ amount: number }] } }] }
  payload.lines[0].tax.levies[0].amount++
  const recorded = [
    { type: 'labelPrinted', payload: {} },
    { type: 'cashPayout', payload: {} },
    { ...sold, type: 'sale', version: sold.version, payload: { ...payload, saleId: 'x' } },
  ]
  await core.log.receive(
    signedChain('newer-pc', makePcKey(), 3, sequence => {
      const { type, payload } = recorded[sequence - 1]!
      return { type, payload: payload as never }
    }),
  )
  await sql`create trigger broken before insert on setting_changes begin select raise(abort, 'broken'); end`.execute(db)
  await core.execute({ type: 'setPharmacySettings', coverTargetDays: 30 })
}
