/**
 * Asks every query its worst questions, in a pharmacy with three years of trade behind it, to find those that make people
 * wait. The slowest are printed first. A sale that is to be recorded meanwhile waits as long.
 *
 *   npm run bench -- three-years                                 # made once, which takes minutes, and kept
 *   node scripts/run.js bench/src/three-years.bench.ts returns pharmacySales    # only these queries
 *   FORTNIGHTS=4 node scripts/run.js bench/src/three-years.bench.ts             # a smaller pharmacy; the whole one has 75
 *
 * Only one run at a time can open the records. For two at once, give each a TMPDIR of its own.
 */
import type { WorkbookRow } from '@corvessa/domain-core'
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
} from '@corvessa/domain-core/rules'
import { type EveryQuestion, EXCEPTION_CATEGORIES, questionsOf } from '@corvessa/domain-core/testing'
import { gtinOf, type PharmacyPc } from '@corvessa/testing'
import { median } from './measure.ts'
import { keepThreeYears, openThreeYears } from './three-years/pharmacy.ts'

/** Questions that take at least this many milliseconds are printed. */
const LISTED = 10
const LIMIT = 50
/** A question that takes longer than a second is asked once. */
const RUNS = 5
const LONG = 1000
const DAY_MS = 86_400_000

/** Nothing, one and two letters, a receipt's number whole and begun, common words, and a word that is nowhere. */
const TEXTS = ['', 'p', 'pa', 'ax-000123', 'ax-00', 'kofi boateng', 'para', '0', 'nosuch']

/** Fifty rows of a workbook: the import asks about 5 to 250 at a time. */
const workbookOf = async (db: PharmacyPc['db']): Promise<WorkbookRow[]> => {
  const products = await db.selectFrom('catalogue_products').select(['name', 'strength']).limit(50).execute()
  return products.map(({ name, strength }, row) => ({ row: row + 1, name: `${name} ${strength}`, quantity: 1 }))
}

const questionsOn = async ({ core, db, clock }: PharmacyPc): Promise<EveryQuestion> => {
  /** Of the things in a column, the one with the most rows. */
  const busiest = async (
    table: 'stock_movements' | 'credit_movements' | 'supplier_movements' | 'stock_count_lines',
    column: 'stock_item_id' | 'batch_id' | 'credit_account_id' | 'supplier_id' | 'count_id',
  ): Promise<string> => {
    const { id } = await db
      .selectFrom(table)
      .select(({ ref }) => ref(column as never).as('id'))
      .groupBy(column as never)
      .orderBy(({ fn }) => fn.countAll(), 'desc')
      .limit(1)
      .executeTakeFirstOrThrow()
    return String(id)
  }
  const day = (ago: number) => new Date(clock.now - ago * DAY_MS).toISOString().slice(0, 10)
  const from = [null, day(7), day(500)]
  const to = [null, day(7), day(500)]
  const stockItemId = [await busiest('stock_movements', 'stock_item_id')]
  const batchId = [await busiest('stock_movements', 'batch_id')]
  const creditAccountId = [await busiest('credit_movements', 'credit_account_id')]
  const supplierId = await busiest('supplier_movements', 'supplier_id')
  const countId = [await busiest('stock_count_lines', 'count_id')]
  const { rows: returns } = await core.query({ type: 'returns' })
  const { saleId, returnId } = returns.find(returned => returned.saleId !== null)!
  const { rows: orders } = await core.query({ type: 'purchaseOrders' })
  const purchaseOrderId = [orders[0]!.purchaseOrderId]
  const { rows: flagged } = await core.query({ type: 'exceptions', limit: 1 })
  const { rows: patients } = await core.query({ type: 'patients', sort: 'recent' })
  const { patientId } = patients[0]!
  const productId = [(await core.query({ type: 'searchProducts', text: 'para' }))[0]!.productId]
  const deviceIds = (await core.log.heads()).map(({ deviceId }) => deviceId)
  const { staffMemberId } = (await core.query({ type: 'session' }))!
  const text = TEXTS
  const groupId = [null, 'starter:antibiotics']
  const medicineClass = [null, 'A']
  const order = HISTORY_ORDERS
  const stockDays = { day: [day(0)], text }
  return {
    // Only tests ask for the whole log.
    entries: {},
    session: {},
    pharmacySettings: {},
    lostChanges: { subject: ['pharmacy'] },
    roles: {},
    staff: {},
    staffMembers: { text, roleId: [null, 'counterStaff'], filter: STAFF_FILTERS, sort: STAFF_SORTS },
    pharmacists: {},
    pharmacistOnDuty: {},
    dutyPeriods: { text, staffMemberId: [null, staffMemberId], filter: DUTY_FILTERS, order, from, to },
    dispensingRecords: { text, patientId: [null, patientId], filter: DISPENSING_FILTERS, order, from, to },
    prescribers: { text },
    patients: { text, filter: PATIENT_FILTERS, sort: PATIENT_SORTS },
    patient: { patientId: [patientId] },
    searchProducts: { text },
    searchStockItems: { text },
    product: { productId, stockItemId: [undefined, ...stockItemId] },
    productByBarcode: { gtin: [gtinOf(0)] },
    productWords: {},
    lookAlikeProducts: { name: ['Paracetamoll'], strength: ['500mg'], form: ['tablet'], baseUnit: ['tablet'] },
    stockItemQuantity: { stockItemId },
    pricesToReview: { text, sort: PRICE_REVIEW_SORTS },
    packLevelChanges: { text, declined: [false, true] },
    stockItemBatches: { stockItemId },
    products: { text, filter: PRODUCT_FILTERS, sort: PRODUCT_SORTS },
    expiredBatches: { text, sort: EXPIRED_SORTS },
    batchHistory: { batchId },
    batchCorrectionCheck: { batchId, batchNumber: ['PX9'], expiry: ['2028-01'] },
    countItems: { text, filter: COUNT_ITEM_FILTERS, sort: COUNT_ITEM_SORTS },
    countProgress: {},
    openingImportMatches: { file: [''], rows: [await workbookOf(db)], rowNames: [undefined] },
    stockCounts: { text, filter: STOCK_COUNT_FILTERS, order },
    stockCount: { countId },
    stockCountInProgress: {},
    stockCountLine: { countId, stockItemId },
    stockCountLines: { countId, text, filter: COUNT_LINE_FILTERS, sort: COUNT_LINE_SORTS },
    demand: { ...stockDays, filter: DEMAND_HISTORY_FILTERS, sort: DEMAND_SORTS },
    stockOuts: { ...stockDays, sort: STOCK_OUT_SORTS },
    reorderSuggestions: { ...stockDays, sort: REORDER_SORTS, supplierId: [null, supplierId] },
    expiryRisk: {
      ...stockDays,
      stock: EXPIRY_RISK_STOCK,
      filter: EXPIRY_RISK_FILTERS,
      sort: EXPIRY_RISK_SORTS,
      withinDays: [365, null],
    },
    abc: { ...stockDays, basis: ABC_BASES, abc: [null, ...ABC_CLASSES], sort: ABC_SORTS },
    movers: { ...stockDays, kind: MOVER_KINDS },
    deadStock: { ...stockDays, sort: DEAD_STOCK_SORTS },
    waitingCount: { of: ['expired', 'expiryChecks', 'unseen', 'pricesToReview', 'packLevelChanges', 'productMerges'] },
    setupProgress: {},
    missingStock: { text, sort: MISSING_STOCK_SORTS },
    expiringSoon: {
      withinDays: [null, 365],
      text,
      groupId,
      medicineClass,
      check: EXPIRY_CHECK_FILTERS,
      sort: EXPIRING_SORTS,
    },
    unknownExpiry: { text, groupId, medicineClass, sort: UNKNOWN_EXPIRY_SORTS },
    productMerges: { text },
    creditAccount: { creditAccountId },
    creditAccounts: { text, filter: CREDIT_ACCOUNT_FILTERS, sort: CREDIT_ACCOUNT_SORTS },
    creditAccountHistory: { creditAccountId, kind: [null, ...CREDIT_MOVEMENT_KINDS], order, text },
    tillRepayments: { filter: TILL_REPAYMENT_FILTERS, sort: TILL_MONEY_SORTS, text },
    tillSession: { retiredDeviceId: [null] },
    lastTillClose: {},
    momoPaymentsMissingReference: {},
    tillSales: { filter: TILL_SALE_FILTERS, sort: TILL_SALE_SORTS, text },
    askedNotStocked: { sort: ASKED_SORTS, text, from, to },
    tiles: {},
    productGroups: {},
    productGroupsOf: { productId },
    productGroupTiles: { groupId: ['starter:antibiotics'] },
    productGroupProducts: {
      groupId: ['starter:antibiotics'],
      filter: PRODUCT_GROUP_PRODUCT_FILTERS,
      sort: PRODUCT_SORTS,
      text,
    },
    suppliers: { text, filter: SUPPLIER_FILTERS, sort: SUPPLIER_SORTS },
    supplier: { supplierId: [supplierId] },
    approvers: { action: ['cashPayout'] },
    taxRegistration: {},
    sale: { saleId: [saleId] },
    saleReceipt: { saleId: [saleId] },
    returnReceipt: { returnId: [returnId] },
    pharmacySales: { text, filter: PHARMACY_SALE_FILTERS, sort: PHARMACY_SALE_SORTS, from, to },
    saleToReturn: { saleId: [saleId] },
    returns: { text, saleId: [null, saleId], filter: RETURN_FILTERS, sort: RETURN_SORTS, from, to },
    taxDays: { from: [day(30), day(366)], to: [day(0)] },
    taxDocuments: { kind: ['sale', 'return'], from: [day(30), day(366)], to: [day(0)] },
    cashPayouts: { sort: TILL_MONEY_SORTS, reason: [null, 'transport'], text },
    supplierHistory: { supplierId: [supplierId], kind: [null, ...SUPPLIER_MOVEMENT_KINDS], order, text },
    recordedDelivery: { deliveryId: ['x'] },
    purchaseOrders: { text, supplierId: [null, supplierId], order },
    purchaseOrder: { purchaseOrderId },
    activity: {
      staffMemberId: [null, staffMemberId],
      deviceId: [null, ...deviceIds],
      text,
      activityType: [undefined, ...ACTIVITY_TYPES],
      order,
      from,
      to,
    },
    activityDevices: {},
    exceptions: {
      category: [null, ...EXCEPTION_CATEGORIES],
      kind: [null, 'void'],
      exceptKind: [null, 'cashPayout'],
      seen: [null, true, false],
      staffMemberId: [null, staffMemberId],
      deviceId: [null, ...deviceIds],
      text,
      sort: EXCEPTION_SORTS,
      from,
      to,
    },
    exception: { entryId: [flagged[0]!.entryId] },
    exceptionSummary: {},
  }
}

const { pc, started } = await openThreeYears(await keepThreeYears())
console.log(`The records are open after ${Math.round(started)} ms.`)
const ahead = performance.now()
await pc.core.readAhead()
console.log(`What is read ahead after the start took ${Math.round(performance.now() - ahead)} ms.`)
const wanted = process.argv.slice(2)
const questions = await questionsOn(pc)
const { staffMemberId, deviceId, from } = questions.activity
/** A text that many lines hold, together with one person, one PC or some days. */
const narrowed = [{ staffMemberId: staffMemberId[1] }, { deviceId: deviceId[1] }, { from: from[2] }].map(narrow => ({
  type: 'activity' as const,
  text: 'pa',
  ...narrow,
}))
const asked = [...questionsOf(questions), ...narrowed].filter(
  ({ type }) => type !== 'entries' && (wanted.length === 0 || wanted.includes(type)),
)
const answered: { ms: number; question: string }[] = []
for (const { type, ...fields } of asked) {
  const times: number[] = []
  while (times.length < RUNS && (times[0] ?? 0) < LONG) {
    const began = performance.now()
    await pc.core.query({ type, ...fields } as never)
    times.push(performance.now() - began)
  }
  const said = Object.entries(fields).filter(([, value]) => value !== null && value !== undefined && value !== '')
  answered.push({
    ms: median(times),
    question: `${type} ${said.map(([field, value]) => `${field}=${Array.isArray(value) ? value.length : value}`).join(' ')}`,
  })
}
answered.sort((a, b) => b.ms - a.ms)
for (const { ms, question } of answered.filter(({ ms }) => ms >= LISTED)) {
  console.log(`${ms.toFixed(0).padStart(7)} ms  ${question}`)
}
console.log(
  `${answered.filter(({ ms }) => ms < LIMIT).length} of ${answered.length} questions take less than ${LIMIT} ms.`,
)
await pc.close()
