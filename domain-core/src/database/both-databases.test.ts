import { ghanaCatalogueFixture, type MasterCatalogueCopy } from '@corvessa/country-pack-ghana'
import {
  ANY_SIGNATURE,
  allDeeds,
  bring,
  chanceOf,
  compareRows,
  everyMetricAsk,
  type Goods,
  openDispensary,
  openPc,
  openPostgres,
  type PharmacyPc,
  passRefusal,
  projectedRows,
  type StaffedPc,
  sell,
  staffPcs,
  stockShelves,
} from '@corvessa/testing'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Core } from '../core.ts'
import { type EveryQuestion, questionsOf } from '../every-question.ts'
import { EXCEPTION_CATEGORIES } from '../oversight/exception-kinds.ts'
import type { WorkbookRow } from '../stock/opening-import/import-records.ts'
import {
  ABC_BASES,
  ABC_CLASSES,
  ABC_SORTS,
  ACTIVITY_TYPES,
  ASKED_SORTS,
  COUNT_ITEM_FILTERS,
  COUNT_ITEM_SORTS,
  COUNT_LINE_FILTERS,
  COUNT_LINE_SORTS,
  CREDIT_ACCOUNT_FILTERS,
  CREDIT_ACCOUNT_SORTS,
  CREDIT_MOVEMENT_KINDS,
  DEAD_STOCK_SORTS,
  DEMAND_HISTORY_FILTERS,
  DEMAND_SORTS,
  DISPENSING_FILTERS,
  DUTY_FILTERS,
  EXCEPTION_SORTS,
  EXPIRED_SORTS,
  EXPIRING_SORTS,
  EXPIRY_CHECK_FILTERS,
  EXPIRY_RISK_FILTERS,
  EXPIRY_RISK_SORTS,
  EXPIRY_RISK_STOCK,
  HISTORY_ORDERS,
  type ListPage,
  MISSING_STOCK_SORTS,
  MOVER_KINDS,
  PATIENT_FILTERS,
  PATIENT_SORTS,
  PHARMACY_SALE_FILTERS,
  PHARMACY_SALE_SORTS,
  PRICE_REVIEW_SORTS,
  PRODUCT_FILTERS,
  PRODUCT_GROUP_PRODUCT_FILTERS,
  PRODUCT_SORTS,
  REORDER_SORTS,
  RETURN_FILTERS,
  RETURN_SORTS,
  STAFF_FILTERS,
  STAFF_SORTS,
  STOCK_COUNT_FILTERS,
  STOCK_OUT_SORTS,
  SUPPLIER_FILTERS,
  SUPPLIER_MOVEMENT_KINDS,
  SUPPLIER_SORTS,
  TILL_MONEY_SORTS,
  TILL_REPAYMENT_FILTERS,
  TILL_SALE_FILTERS,
  TILL_SALE_SORTS,
  UNKNOWN_EXPIRY_SORTS,
} from '../vocabulary/lists.ts'

const DAYS = [null, '2026-09-01', '2026-09-02']

/** Known by a barcode, by name, misspelt, imported before, of the pharmacy's own, new, and unreadable. */
const WORKBOOK: WorkbookRow[] = [
  { row: 2, name: 'x', barcode: ghanaCatalogueFixture.products[0]!.barcodes[0]!.gtin, quantity: 1 },
  { row: 3, name: 'Metronidazole 400 mg tabs', pack: 'strips', quantity: 2, expiry: '03/2027' },
  { row: 4, name: 'Paracetmol', quantity: 2, price: 9 },
  { row: 5, name: 'Éosine  Ɔ', pack: 'Boxes', unitsPerPack: 6, quantity: '1,000', price: 'GHS 45.50' },
  { row: 6, name: 'ÉOSINE', pack: 'box', quantity: 0 },
  { row: 7, name: 'Chairs \0 \ud800', quantity: 3 },
  { row: 8, name: 'Soap', quantity: 'some' },
]

const questionsOn = async ({ core, db, people }: StaffedPc): Promise<EveryQuestion> => {
  const products = await core.query({ type: 'searchProducts', text: 'para' })
  const items = await core.query({ type: 'searchStockItems', text: 'para' })
  const { rows: patients } = await core.query({ type: 'patients' })
  const { rows: accounts } = await core.query({ type: 'creditAccounts', sort: 'lastUsed' })
  const accountIds = accounts.map(({ creditAccountId }) => creditAccountId)
  const sales = await db.selectFrom('sales').select('id').orderBy('id').execute()
  const { rows: returns } = await core.query({ type: 'returns' })
  const { rows: suppliers } = await core.query({ type: 'suppliers' })
  const { rows: orders } = await core.query({ type: 'purchaseOrders' })
  const { rows: flagged } = await core.query({ type: 'exceptions' })
  const batches = await db.selectFrom('batches').select('id').orderBy('id').execute()
  const { rows: counts } = await core.query({ type: 'stockCounts', order: 'oldest' })
  const countLines = await db
    .selectFrom('stock_count_lines')
    .select(['count_id', 'stock_item_id'])
    .where('counted', 'is not', null)
    .orderBy('position')
    .execute()
  // The first is late enough for a history.
  const stockDays = { day: ['2026-10-10', '2026-09-02'], text: ['', 'para 500'] }
  return {
    entries: {},
    session: {},
    pharmacySettings: {},
    lostChanges: { subject: ['pharmacy'] },
    roles: {},
    staff: {},
    staffMembers: {
      text: ['', 'ɔkyere AKO'],
      roleId: [null, 'counterStaff'],
      filter: STAFF_FILTERS,
      sort: STAFF_SORTS,
    },
    pharmacists: {},
    pharmacistOnDuty: {},
    dutyPeriods: {
      text: ['', 'MEN 8', 'pc', 'ensah'],
      staffMemberId: [null, 'nobody'],
      filter: DUTY_FILTERS,
      order: HISTORY_ORDERS,
      from: DAYS,
      to: DAYS,
    },
    dispensingRecords: {
      text: ['', 'AMOX 500', 'ɔkyere', 'kojo', 'mox'],
      patientId: [null, patients[0]!.patientId],
      filter: DISPENSING_FILTERS,
      order: HISTORY_ORDERS,
      from: DAYS,
      to: DAYS,
    },
    prescribers: { text: ['', 'ɔkyere', 'ridge dr', 'idge'] },
    patients: {
      text: ['', 'sar', 'arpong', '024', '6 02 02', 'adwoa 555'],
      filter: PATIENT_FILTERS,
      sort: PATIENT_SORTS,
    },
    patient: { patientId: patients.map(({ patientId }) => patientId) },
    searchProducts: { text: ['para', '500', 'é'] },
    searchStockItems: { text: ['para', 'metro 400'] },
    product: {
      productId: products.map(({ productId }) => productId),
      stockItemId: [undefined, ...items.map(({ stockItemId }) => stockItemId)],
    },
    productByBarcode: { gtin: ghanaCatalogueFixture.products[0]!.barcodes.map(({ gtin }) => gtin) },
    productWords: {},
    lookAlikeProducts: { name: ['Paracetamoll'], strength: ['500mg'], form: ['tablet'], baseUnit: ['tablet'] },
    stockItemQuantity: { stockItemId: items.map(({ stockItemId }) => stockItemId) },
    pricesToReview: { text: ['', 'para 500'], sort: PRICE_REVIEW_SORTS },
    packLevelChanges: { text: ['', 'para 500'], declined: [false, true] },
    stockItemBatches: { stockItemId: items.map(({ stockItemId }) => stockItemId) },
    products: { text: ['', 'para 500', 'ÉOS'], filter: PRODUCT_FILTERS, sort: PRODUCT_SORTS },
    expiredBatches: { text: ['', 'PX1', 'ibu', '-'], sort: EXPIRED_SORTS },
    batchHistory: { batchId: batches.map(({ id }) => id) },
    batchCorrectionCheck: {
      batchId: batches.map(({ id }) => id),
      batchNumber: ['PX9'],
      expiry: ['2028-01'],
    },
    countItems: { text: ['', 'para 500', 'ÉOS'], filter: COUNT_ITEM_FILTERS, sort: COUNT_ITEM_SORTS },
    countProgress: {},
    openingImportMatches: { file: ['workbook', 'another'], rows: [WORKBOOK], rowNames: [undefined, []] },
    stockCounts: { text: ['', 'ama MENS', 'kofi'], filter: STOCK_COUNT_FILTERS, order: HISTORY_ORDERS },
    stockCount: { countId: counts.map(({ countId }) => countId) },
    stockCountInProgress: {},
    stockCountLine: {
      countId: countLines.map(line => line.count_id),
      stockItemId: [countLines[0]!.stock_item_id, ...items.map(({ stockItemId }) => stockItemId)],
    },
    stockCountLines: {
      countId: counts.filter(({ status }) => status !== 'counting').map(({ countId }) => countId),
      text: ['', '400', 'metro'],
      filter: COUNT_LINE_FILTERS,
      sort: COUNT_LINE_SORTS,
    },
    demand: { ...stockDays, filter: DEMAND_HISTORY_FILTERS, sort: DEMAND_SORTS },
    stockOuts: { ...stockDays, sort: STOCK_OUT_SORTS },
    reorderSuggestions: {
      ...stockDays,
      sort: REORDER_SORTS,
      supplierId: [null, ...suppliers.map(({ supplierId }) => supplierId)],
    },
    expiryRisk: {
      ...stockDays,
      stock: EXPIRY_RISK_STOCK,
      filter: EXPIRY_RISK_FILTERS.toReversed(),
      sort: EXPIRY_RISK_SORTS,
      withinDays: [365, null],
    },
    abc: { ...stockDays, basis: ABC_BASES, abc: [null, ...ABC_CLASSES], sort: ABC_SORTS },
    movers: { ...stockDays, kind: MOVER_KINDS },
    deadStock: { ...stockDays, sort: DEAD_STOCK_SORTS },
    missingStock: { text: ['', 'soap'], sort: MISSING_STOCK_SORTS },
    expiringSoon: {
      withinDays: [null, 10],
      text: ['', 'PX', 'ibu', '-'],
      groupId: [null, 'starter:painFever'],
      medicineClass: [null, 'A', 'B', 'C'],
      check: EXPIRY_CHECK_FILTERS,
      sort: EXPIRING_SORTS,
    },
    unknownExpiry: {
      text: ['', 'metro'],
      groupId: [null, 'starter:painFever'],
      medicineClass: [null, 'B'],
      sort: UNKNOWN_EXPIRY_SORTS,
    },
    productMerges: { text: ['', 'diclo'] },
    creditAccount: { creditAccountId: accountIds },
    creditAccounts: { text: ['', 'STAFF hi', 'ill'], filter: CREDIT_ACCOUNT_FILTERS, sort: CREDIT_ACCOUNT_SORTS },
    creditAccountHistory: {
      creditAccountId: accountIds,
      kind: [null, ...CREDIT_MOVEMENT_KINDS],
      order: HISTORY_ORDERS,
      text: ['', 'AX 1'],
    },
    tillRepayments: { filter: TILL_REPAYMENT_FILTERS, sort: TILL_MONEY_SORTS, text: ['', 'hill ama', 'xy'] },
    tillSession: { retiredDeviceId: [null] },
    lastTillClose: {},
    momoPaymentsMissingReference: {},
    tillSales: { filter: TILL_SALE_FILTERS, sort: TILL_SALE_SORTS, text: ['', 'x-0002', 'MENSAH', 'clin 3', 'op'] },
    askedNotStocked: { sort: ASKED_SORTS, text: [null, 'CAFÉ'], from: [null, '2026-09-01'], to: [null, '2026-08-31'] },
    tiles: {},
    productGroups: {},
    productGroupsOf: { productId: products.map(({ productId }) => productId) },
    productGroupTiles: { groupId: ['starter:painFever', 'starter:stomach'] },
    productGroupProducts: {
      groupId: ['starter:painFever'],
      filter: PRODUCT_GROUP_PRODUCT_FILTERS,
      sort: PRODUCT_SORTS,
      text: ['', 'para 500'],
    },
    suppliers: { text: ['', 'ÉLAN', 'whole'], filter: SUPPLIER_FILTERS, sort: SUPPLIER_SORTS },
    supplier: { supplierId: suppliers.map(({ supplierId }) => supplierId) },
    approvers: { action: ['cashPayout', 'batchCorrection'] },
    taxRegistration: {},
    sale: { saleId: sales.map(({ id }) => id) },
    saleReceipt: { saleId: sales.map(({ id }) => id) },
    returnReceipt: { returnId: returns.map(({ returnId }) => returnId) },
    pharmacySales: {
      text: ['', 'x-0002', 'MENSAH', 'clin 3', 'op soa'],
      filter: PHARMACY_SALE_FILTERS,
      sort: PHARMACY_SALE_SORTS,
      from: DAYS,
      to: DAYS,
    },
    saleToReturn: { saleId: sales.map(({ id }) => id) },
    returns: {
      text: ['', 'zz', 'MENSAH r0', 'soap'],
      saleId: [null, ...sales.map(({ id }) => id)],
      filter: RETURN_FILTERS,
      sort: RETURN_SORTS,
      from: DAYS,
      to: DAYS,
    },
    taxDays: { from: ['2026-08-31', '2026-09-01'], to: ['2026-09-03'] },
    taxDocuments: { kind: ['sale', 'return'], from: ['2026-08-31'], to: ['2026-09-03'] },
    cashPayouts: { sort: TILL_MONEY_SORTS, reason: [null, 'transport'], text: ['', 'MENSAH táxi'] },
    recordedDelivery: { deliveryId: ['delivery-2', 'x'] },
    supplierHistory: {
      supplierId: suppliers.filter(({ name }) => name.startsWith('Osu')).map(({ supplierId }) => supplierId),
      kind: [null, ...SUPPLIER_MOVEMENT_KINDS],
      order: HISTORY_ORDERS,
      text: ['', 'É-7', 'inv'],
    },
    purchaseOrders: {
      text: [null, 'whole', 'ÉOS', '0002'],
      supplierId: [null, ...suppliers.map(({ supplierId }) => supplierId)],
      order: HISTORY_ORDERS,
    },
    purchaseOrder: { purchaseOrderId: orders.map(({ purchaseOrderId }) => purchaseOrderId) },
    activity: {
      staffMemberId: [null, people.owner.staffMemberId],
      deviceId: [null, core.device.id],
      text: [null, 'momo', 'AMA soap', '0001', 'ɔkyere', 'hill', 'pa', 'stock clerk', 'counter', '%'],
      activityType: [undefined, ...ACTIVITY_TYPES],
      order: HISTORY_ORDERS,
      from: DAYS,
      to: DAYS,
    },
    activityDevices: {},
    exceptions: {
      category: [null, ...EXCEPTION_CATEGORIES],
      kind: [null, 'void'],
      exceptKind: [null, 'cashPayout'],
      seen: [null, true, false],
      staffMemberId: [null, people.owner.staffMemberId],
      deviceId: [null, core.device.id],
      text: [null, 'AMA 0001', 'TÁXI', 'ɔsu', 'soap', 'metro', '%'],
      sort: EXCEPTION_SORTS,
      from: DAYS,
      to: DAYS,
    },
    exception: { entryId: [...flagged.map(({ entryId }) => entryId), 'none'] },
    exceptionSummary: {},
    waitingCount: {
      of: ['expired', 'expiryChecks', 'unseen', 'pricesToReview', 'packLevelChanges', 'productMerges'],
    },
    setupProgress: {},
  }
}

/** Leaves something to show for every query. */
const trade = async (pc: StaffedPc, catalogue: MasterCatalogueCopy): Promise<void> => {
  const { core, people } = pc
  const pharmacist = { name: 'Akosua Ɔkyere-Bonsu', roleIds: ['counterStaff'], oneTimePin: '8305' }
  const { staffMemberId } = await core.execute({ type: 'addStaffMember', ...pharmacist })
  await core.execute({ type: 'setPharmacistRegistration', staffMemberId, number: 'PC 7', expiry: '2026-09-01' })
  for (let tries = 0; tries < 5; tries++) await core.execute({ type: 'signIn', ...people.manager, pin: '1111' })
  await pc.signIn('owner')

  const suppliers: string[] = []
  for (const name of ['Osu Wholesale', 'Élan Chemists', 'adom wholesale']) {
    suppliers.push((await core.execute({ type: 'addSupplier', name, phone: '030 222 1111' })).supplierId)
  }

  const packLevels = [
    { name: 'strip', baseUnits: 10 },
    { name: 'box', baseUnits: 120 },
  ]
  for (const [name, strength] of [
    ['PARACETAMOL', '500mg'],
    ['ibuprofen', '400mg'],
    ['Metronidazole', '400mg'],
    ['Diclofenac sodium', '50mg'],
    ['Éosine', null],
  ] as const) {
    const product = { name, strength, form: 'tablet', baseUnit: 'tablet', packLevels }
    const { productId } = await core.execute({ type: 'addLocalProduct', ...product })
    const prices = [{ packLevel: 'box', price: 5000 }]
    const { stockItemId } = await core.execute({ type: 'addStockItem', productId, prices, atSale: true })
    const supplierId = suppliers[strength ? 0 : 1]!
    const lines = [{ productId, packLevel: 'box', quantity: 2 }]
    await core.execute({ type: 'createPurchaseOrder', supplierId, lines, note: 'Soon' })
    const delivered = { stockItemId, packLevel: 'box', quantity: 2, batchNumber: 'B1', expiry: '2028-01-31' }
    await core.execute({
      type: 'recordDelivery',
      supplierInvoiceNumber: `INV ${name}`,
      supplierId,
      onCredit: strength === '400mg',
      lines: [{ ...delivered, costPerPack: 2500 }],
    })
  }
  const [supplierId] = suppliers as [string, string, string]
  const payment = { supplierId, amount: 700, method: 'momo', reference: 'é-7' } as const
  await core.execute({ type: 'recordSupplierPayment', ...payment })
  const adjustment = { supplierId, amount: -100 }
  const approvalId = await pc.approve({ kind: 'supplierAdjustment', ...adjustment })
  await core.execute({ type: 'adjustSupplierBalance', ...adjustment, approvalId })
  await core.loadMasterCatalogue(catalogue)
  const merges = await core.query({ type: 'productMerges' })
  for (const { stockItemId, product } of merges.rows.slice(1)) {
    await core.execute({ type: 'mergeProduct', stockItemId, productId: product.productId })
  }
  const { rows } = await core.query({ type: 'packLevelChanges' })
  const { stockItemId, proposed } = rows[0]!
  await core.execute({ type: 'declinePackLevels', stockItemId, levels: proposed })
  await core.execute({ type: 'setPharmacySettings', expiringSoonDays: 60 })
  await core.execute({ type: 'setTaxRegistration', vatRegistered: true, from: '2026-01-01', tin: 'C1' })

  await core.execute({ type: 'openTillSession', openingFloat: 5000 })
  await core.execute({ type: 'closeTillSession', countedCash: 4800 })
  await pc.signIn('owner')
  await core.execute({ type: 'openTillSession', openingFloat: 5000 })
  await tradeMedicines(pc)
  const [syrup, ...others] = await core.query({ type: 'searchProducts', text: 'para' })
  const { productId } = syrup!
  for (const [word, count] of [
    ['Café  au lait', 2],
    ['cafe-au-lait', 1],
    ['Éosine', 9],
  ] as const) {
    pc.clock.now += 60_000
    await core.execute({ type: 'recordAskedNotStocked', word, count, productId: count === 1 ? productId : null })
  }
  await core.execute({ type: 'setTilePlacement', productId, placement: 'pinned' })
  const { groupId } = await core.execute({ type: 'addProductGroup', name: 'Shelf Ɔ' })
  for (const product of others) {
    await core.execute({ type: 'setProductGroupMember', groupId, productId: product.productId, member: true })
  }
  const items = await core.query({ type: 'searchStockItems', text: '400mg' })
  const account = { name: 'Hill Top Clinic (staff)', creditLimit: 10_000 }
  const { creditAccountId } = await core.execute({ type: 'addCreditAccount', ...account })
  const [soap, gauze] = await stockShelves(pc, ['Soap', 'Gauze'])
  await sell(pc, [{ ...soap, quantity: 3 }], { payments: [{ method: 'momo' }] })
  await takeBack(pc, (await sell(pc, [{ ...soap, quantity: 1 }])).saleId, soap)
  const { saleId } = await sell(pc, [{ ...soap, quantity: 2 }], { payments: [{ method: 'credit', creditAccountId }] })
  await core.execute({ type: 'voidSale', saleId, approvalId: await pc.approve({ kind: 'void', saleId }) })
  await countStock(pc, items, soap)
  await tradeStock(pc, items)
  await sellOverLimit(pc, creditAccountId, soap)
  for (const [amount, reason, note] of [
    [300, 'transport', 'TÁXI to Osu'],
    [900, 'utilities', null],
    [300, 'other', 'Water'],
  ] as const) {
    const approvalId = await pc.approve({ kind: 'cashPayout', amount }, { reason, note })
    await core.execute({ type: 'recordCashPayout', amount, approvalId })
  }
  // What sells on the day it came in says nothing of how fast it does.
  pc.clock.now += 86_400_000
  await sell(pc, [{ ...gauze, quantity: 4 }])
}

const tradeStock = async ({ core }: StaffedPc, items: readonly { stockItemId: string }[]): Promise<void> => {
  const lines = items.flatMap(({ stockItemId }) =>
    [
      { batchNumber: 'px1', expiry: '2026-08-31' },
      { batchNumber: 'PX2', expiry: '2027-08-31' },
    ].map(batch => ({ stockItemId, packLevel: 'box', quantity: 2, costPerPack: 900, ...batch })),
  )
  await core.execute({ type: 'recordDelivery', supplierInvoiceNumber: 'INV 1', lines })
  await core.execute({ type: 'setReorderLevel', stockItemId: items[0]!.stockItemId, reorderLevel: 4000 })
}

/** One count is approved, one waits for it, and one goes on; and some of what expires soon is looked at. */
const countStock = async (pc: StaffedPc, items: readonly { stockItemId: string }[], soap: Goods): Promise<void> => {
  const { core } = pc
  const count = async () => {
    const { countId } = await core.execute({ type: 'startStockCount' })
    for (const [at, { stockItemId }] of [...items, soap].entries()) {
      const quantity = stockItemId === soap.stockItemId ? 20 : 30 * at
      await core.execute({ type: 'countStockItem', countId, stockItemId, parts: [{ quantity }] })
    }
    return countId
  }
  const countId = await count()
  await core.execute({ type: 'finishStockCount', countId })
  const approvalId = await pc.approve({ kind: 'stockCount', countId, override: true })
  await core.execute({ type: 'approveStockCount', countId, override: true, approvalId })
  await core.execute({ type: 'finishStockCount', countId: await count() })
  await count()

  await core.execute({ type: 'importOpeningStock', file: 'workbook', rows: [{ row: WORKBOOK[3]!, productId: null }] })
  const [{ stockItemId }] = await stockShelves(pc, ['Metro gel'], { quantity: 0 })
  await core.execute({ type: 'recordOpeningCount', stockItemId, batches: [{ parts: [{ quantity: 4 }] }] })
  const lines = ['2026-09-20', '2026-10-05', '2026-10-31'].map((expiry, at) => ({
    stockItemId: items[at % 2]!.stockItemId,
    packLevel: 'box',
    quantity: 1,
    batchNumber: `PX-${at}`,
    expiry,
    costPerPack: 900,
  }))
  const { batchIds } = await core.execute({
    type: 'recordDelivery',
    deliveryId: 'delivery-2',
    supplierInvoiceNumber: 'INV 2',
    lines,
  })
  await core.execute({ type: 'recordExpiryCheck', batchId: batchIds[0]!, parts: [{ quantity: 7 }] })
}

/** Some of it is then paid back, and some let go. */
const sellOverLimit = async (pc: StaffedPc, creditAccountId: string, soap: Goods): Promise<void> => {
  const { core } = pc
  await core.execute({ type: 'addCreditAccount', name: 'Ɔsu' })
  const overLimitApprovalId = await pc.approve({ kind: 'overCreditLimit', creditAccountId, amount: 12_500 })
  const payments = [{ method: 'credit', creditAccountId, overLimitApprovalId }]
  await sell(pc, [{ ...soap, quantity: 25 }], { payments })
  for (const [method, amount] of [
    ['cash', 100],
    ['momo', 300],
    ['cash', 100],
  ] as const) {
    pc.clock.now += 60_000
    await core.execute({ type: 'recordRepayment', creditAccountId, amount, method, reference: 'XY 7' })
  }
  const approvalId = await pc.approve({ kind: 'creditAdjustment', creditAccountId, amount: -50 })
  await core.execute({ type: 'adjustCreditBalance', creditAccountId, amount: -50, approvalId })
}

/** Some of a sale comes back, and something that this PC never sold. */
const takeBack = async (pc: StaffedPc, saleId: string, soap: Goods): Promise<void> => {
  const { core } = pc
  const lines = [{ line: 0, quantity: 1, restock: true }]
  await core.execute({
    type: 'returnSale',
    saleId,
    lines,
    approvalId: await pc.approve({ kind: 'return', saleId, lines }),
  })
  const unseen = {
    receiptNumber: 'ZZ-000007',
    lines: [{ ...soap, quantity: 2, unitPrice: 450, restock: false }],
  }
  const approvalId = await pc.approve({ kind: 'unseenReturn', ...unseen })
  await core.execute({ type: 'returnUnseenSale', ...unseen, approvalId })
}

/** With its till open. */
const tradeMedicines = async (pc: StaffedPc): Promise<void> => {
  const { core, people } = pc
  const dispense = await openDispensary(pc)
  for (const [name, phone] of [
    ['Adwoa SARPONG', '024 555 0101'],
    ['Kojo Antwi', '024-666-0202'],
    ['Abena Addo', null],
  ] as const) {
    pc.clock.now += 60_000
    const { patientId } = await core.execute({ type: 'addPatient', name, phone })
    if (phone) await dispense({ patientId, controlled: name === 'Kojo Antwi' })
  }
  await core.execute({ type: 'goOnDuty', ...people.owner })
  await core.execute({ type: 'goOffDuty' })
  await core.execute({ type: 'goOnDuty', ...people.owner })
}

/** One and the same PC, once on each database: it does and hears the same on both. */
let sqlite: StaffedPc
let postgres: StaffedPc
let other: StaffedPc

beforeAll(async () => {
  const signer = { sign: () => ANY_SIGNATURE }
  ;[sqlite, other] = await staffPcs(await openPc('a', { signer }), await openPc('b'))
  ;[postgres] = await staffPcs(await openPc('a', { signer, db: await openPostgres() }))
  // What the other PC merges is not listed here yet.
  const products = ghanaCatalogueFixture.products.map(product => ({
    ...product,
    productId: `new-${product.productId}`,
  }))
  await trade(other, { ...ghanaCatalogueFixture, products })
  await other.core.execute({ type: 'setPharmacySettings', expiringSoonDays: 30 })
  other.clock.now += 60_000
  await other.signIn('seller')
  await other.signIn('owner')
  for (const pc of [sqlite, postgres]) {
    await trade(pc, ghanaCatalogueFixture)
    await pc.core.execute({ type: 'removeStaffMember', staffMemberId: pc.people.seller.staffMemberId })
    await bring(other, pc)
  }
  // What was sold makes best sellers from the next week on.
  for (const pc of [sqlite, postgres, other]) pc.clock.now += 7 * 86_400_000
})
afterAll(async () => {
  for (const pc of [sqlite, postgres, other]) await pc.close()
})

const isPage = (answer: unknown): answer is ListPage<unknown> =>
  typeof answer === 'object' && answer !== null && 'next' in answer

/** A list is read whole, and by pages too. */
const answerTo = async ({ core }: PharmacyPc, question: object): Promise<unknown> => {
  const ask = (page: object): Promise<unknown> => core.query({ ...question, ...page } as never)
  const whole = await ask({ limit: 500 })
  if (!isPage(whole)) return whole
  const rows: unknown[] = []
  const limit = Math.max(2, Math.ceil(whole.rows.length / 4))
  for (let after: string | null = ''; after !== null; ) {
    const page = await ask({ after, limit })
    if (!isPage(page)) break
    rows.push(...page.rows)
    after = page.next
  }
  expect(rows, `${JSON.stringify(question)} by pages`).toEqual(whole.rows)
  return whole
}

const isEmpty = (answer: unknown) =>
  answer === null || (isPage(answer) ? answer.rows : Array.isArray(answer) ? answer : [answer]).length === 0

test('every query answers the same on PostgreSQL as on SQLite', async () => {
  let last = ''
  for (const question of questionsOf(await questionsOn(sqlite))) {
    const { type } = question
    const answer = await answerTo(sqlite, question)
    expect(await answerTo(postgres, question), JSON.stringify(question)).toEqual(answer)
    if (type !== last && type !== 'batchCorrectionCheck' && isEmpty(answer))
      throw new Error(`${type} shows nothing to compare: trade in some.`)
    last = type
  }
  for (const read of [
    ({ setupProgress }) => setupProgress(),
    ({ tillSessions }) => tillSessions({ from: '2026-09-01', result: 'short', limit: 1 }),
    ({ tillSessionSummary }) => tillSessionSummary({}),
    ({ tillsOfDay }) => tillsOfDay('2026-09-01'),
    ({ peopleNames }) => peopleNames(),
    ({ creditOwed }) => creditOwed({ sort: 'balance', limit: 1 }),
    ({ creditOwed }) => creditOwed({ filter: 'overLimit', text: 'hill' }),
    ({ creditOwedSummary }) => creditOwedSummary(),
    ({ findReceiptNumbers }) => findReceiptNumbers(' 2 ', 50),
    ({ findReceiptNumbers }) => findReceiptNumbers('AX-000002', 50),
    ({ findSuppliers }) => findSuppliers(['whole'], 50),
    ({ findStockedProducts }) => findStockedProducts(['par'], 50),
    ({ rowNames }) => rowNames('productGroup', ['starter:painFever']),
  ] satisfies ((reads: Core['ownerReads']) => Promise<unknown>)[]) {
    const answer = await read(sqlite.core.ownerReads)
    expect(await read(postgres.core.ownerReads)).toEqual(answer)
    if (isEmpty(answer)) throw new Error(`${read} shows nothing to compare: trade in some.`)
  }
})

/** What no page sends, but whoever reaches the page may. */
const ODD = ['\0', 'a\0b', '\ud800', '"\udfffé', '\\\0', '\uffff', 'x'.repeat(6000), -1, 0.5, 1e300, [], ['\0'], {}]
const ODD_PAGES = ['9007199254740991', '-1', '[1e300,"\\u0000"]', '[0.5,"a"]', '[7,"\\ud800"]', '["a","b"]']

test('every metric is the same on PostgreSQL as on SQLite', async () => {
  const period = { kind: 'dates', from: '2026-08-25', to: '2026-09-20' } as const
  for (const { request, context } of await everyMetricAsk(sqlite, period)) {
    const [onSqlite, onPostgres] = [sqlite, postgres].map(({ core }) =>
      core.ownerReads.metric(request, context).catch((error: Error) => {
        passRefusal(error)
        return error.message
      }),
    )
    expect(await onPostgres, JSON.stringify(request)).toEqual(await onSqlite)
  }
})

test('how the catalogue is used is the same on both', async () => {
  const used = async ({ core: { catalogueUse } }: PharmacyPc) => [
    await catalogueUse.touchedDays({}, 10_000),
    await catalogueUse.soldOn(['2026-09-01', '2026-09-02']),
    await catalogueUse.stock('2026-09-01'),
    await catalogueUse.prices(),
  ]
  expect(await used(postgres)).toEqual(await used(sqlite))
})

test('odd questions are refused or empty on both', async () => {
  const answerOf = ({ core }: StaffedPc, question: object) =>
    core.query(question as never).catch((error: Error) => {
      passRefusal(error)
      return { refused: error.message }
    })
  for (const [type, fields] of Object.entries(await questionsOn(sqlite))) {
    const values = Object.entries<readonly unknown[]>(fields)
    const usual = { type, ...Object.fromEntries(values.map(([field, [value]]) => [field, value])) }
    const odd = [
      ...Object.keys(fields).flatMap(field => ODD.map(value => ({ [field]: value }))),
      ...ODD_PAGES.map(after => ({ after })),
    ]
    for (const change of odd) {
      const question = { ...usual, ...change }
      expect(await answerOf(postgres, question), JSON.stringify(question)).toEqual(await answerOf(sqlite, question))
    }
  }
})

test('whatever is done or heard leaves the same entries and rows on both', async () => {
  const compare = async (when: string) =>
    compareRows(`On PostgreSQL and on SQLite, ${when}`, await projectedRows(postgres), await projectedRows(sqlite))
  for (const [step, deed] of [...allDeeds, ...allDeeds].entries()) {
    for (const pc of [sqlite, postgres, other]) {
      pc.clock.now += 60_000
      await deed(pc, chanceOf(pc === other ? -step : step)).catch(passRefusal)
    }
    expect(await postgres.core.log.heads(), `after deed ${step % allDeeds.length}`).toEqual(
      await sqlite.core.log.heads(),
    )
  }
  for (const pc of [sqlite, postgres]) await bring(other, pc)
  await bring(postgres, other)
  expect(await other.core.query({ type: 'entries' })).toEqual(await sqlite.core.query({ type: 'entries' }))
  await compare('as heard')
  for (const pc of [sqlite, postgres]) await pc.core.rebuildProjections()
  await compare('after a rebuild')
})
