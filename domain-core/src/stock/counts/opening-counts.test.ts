/*
 * Runs opening counts and stock adjustments through the commands of staffed PCs, then checks the
 * batches, quantities and exceptions that result. Before each test two PCs are opened and share
 * one product, Soap, with two delivered batches. The helper `open` sends its command to whatever
 * `core` points at, so a test can count on the other PC by reassigning it. The later tests stock a
 * product of their own and trace sales, deliveries and write-offs in order, since the outcome
 * depends on which came first.
 */
import { exchange, type Goods, openStaffedPcs, openTill, type StaffedPc, sell, stockShelves } from '@corvessa/testing'
import { beforeEach, expect, test } from 'vitest'

let pc: StaffedPc
let other: StaffedPc
let core: StaffedPc['core']
let soap: Goods

beforeEach(async () => {
  ;[pc, other] = await openStaffedPcs('a', 'b')
  core = pc.core
  ;[soap] = await stockShelves(pc, ['Soap'], { quantity: 0 })
  // One strip is 10 base units, so both batches start with 10 and the stock item with 20. The
  // numbers expected below build on that.
  const line = { ...soap, quantity: 1, costPerPack: 300 }
  const lines = [
    { ...line, batchNumber: 'B1', expiry: '2027-01-31' },
    { ...line, batchNumber: 'B2', expiry: '2027-02-28' },
  ]
  await core.execute({ type: 'recordDelivery', supplierInvoiceNumber: '1', lines })
  // Both PCs must know the delivery before a test begins, or a count on the other PC would find no
  // batches.
  await exchange(pc, other)
  // Vitest runs a function returned from `beforeEach` after the test, so the PCs are closed even
  // when it fails.
  return () => Promise.all([pc.close(), other.close()])
})

/**
 * The default is evaluated at each call, so it takes the Soap of the running test. A `what` that
 * is passed replaces it whole, which lets a test name a product instead of a stock item. The cast
 * lets malformed batches through to the command.
 */
const open = (batches: object[], what: object = { stockItemId: soap.stockItemId }) =>
  core.execute({ type: 'recordOpeningCount', batches: batches as never, ...what })

/**
 * Without a pack level the quantity is in base units.
 */
const loose = (quantity: number, more: object = {}) => ({ parts: [{ quantity }], ...more })

const batchesOf = async ({ db }: StaffedPc, stockItemId: string) => {
  const held = db.selectFrom('batches').innerJoin('batch_quantities as held', 'held.batch_id', 'batches.id')
  // `join` writes a null as nothing, so a line that begins with two blanks is a batch with neither
  // number nor expiry.
  const rows = await held
    .select(['batch_number', 'expiry', 'pack_level', 'quantity'])
    .where('batches.stock_item_id', '=', stockItemId)
    .orderBy('expiry')
    .orderBy('batch_number')
    .execute()
  return rows.map(({ batch_number, expiry, pack_level, quantity }) =>
    [batch_number, expiry, pack_level, quantity].join(' '),
  )
}

// Against 10 and 10 on record: a sum of 15 takes the missing 5 from B1, which expires first. ' b2
// ' and 'B2' are one batch, 3 + 2 × 10 = 23, and B1, not mentioned, falls to 0. In the third case
// 2028-02 becomes the last day of that month, and the unnamed 1 goes to B2, the batch on record
// that wasn't named. When both are named, the unnamed 2 get a batch of their own.
test.each([
  ['one sum for all', [loose(15)], ['B1 2027-01-31 strip 5', 'B2 2027-02-28 strip 10']],
  [
    'one batch twice, and the other not at all',
    [loose(3, { batchNumber: ' b2 ' }), { parts: [{ packLevel: 'strips', quantity: 2 }], batchNumber: 'B2' }],
    ['B1 2027-01-31 strip 0', 'B2 2027-02-28 strip 23'],
  ],
  [
    'one batch, a new one, and the rest',
    [loose(4, { batchNumber: 'B1' }), loose(6, { expiry: '2028-02' }), loose(1)],
    ['B1 2027-01-31 strip 4', 'B2 2027-02-28 strip 1', ' 2028-02-29 strip 6'],
  ],
  [
    'both batches, and some that nobody can tell from which',
    [loose(4, { batchNumber: 'B1' }), loose(6, { batchNumber: 'B2' }), loose(2)],
    ['  strip 2', 'B1 2027-01-31 strip 4', 'B2 2027-02-28 strip 6'],
  ],
])('an opening count of %s is all that there is', async (_, counted, left) => {
  await open(counted)
  expect(await batchesOf(pc, soap.stockItemId)).toEqual(left)
  await expect(open(counted)).rejects.toMatchObject({ code: 'alreadyCounted' })
})

test('what is counted and not stocked yet is stocked with it', async () => {
  const packLevels = [{ name: 'box', baseUnits: 4 }]
  const { productId } = await core.execute({ type: 'addLocalProduct', name: 'Cream', baseUnit: 'tube', packLevels })
  const what = { productId, prices: [{ packLevel: 'box', price: 900 }] }
  // The first batch is valid and the second isn't. The search after it shows that the refusal left
  // no half-made stock item behind.
  await expect(open([loose(4), loose(-1)], what)).rejects.toThrow('Quantities are whole numbers, zero or more.')
  expect(await core.query({ type: 'searchStockItems', text: 'cream' })).toEqual([])
  const { stockItemId } = await open([loose(7, { costPerPack: 500 })], what)
  // 7 tubes stay 7: the quantity is kept in base units, though the batch carries the pack level
  // box of 4.
  expect(await batchesOf(pc, stockItemId)).toEqual(['  box 7'])
})

test.each([
  [[], {}, 'Say how many were counted.'],
  [[{ parts: [] }], {}, 'Say how many were counted.'],
  [[loose(1)], { stockItemId: undefined }, 'Say what was counted.'],
  [[loose(1)], { stockItemId: 'x' }, 'No Stock Item x.'],
  [[loose(5_012_345_678_900)], {}, 'look at the quantity again'],
  [[{ parts: [{ packLevel: 'pallet', quantity: 1 }] }], {}, 'The Product has no Pack Level "pallet".'],
  [[loose(1, { expiry: '2026-13' })], {}, 'An expiry is a date (YYYY-MM-DD), a month and year (YYYY-MM), or left out.'],
  [[loose(1, { costPerPack: 0.5 })], {}, "A cost is a whole number of the currency's minor units, zero or more."],
])('an opening count of %j is refused', async (counted, what, sentence) => {
  // Soap exists only once `beforeEach` has run, so its id can't stand in the table above. `what`
  // is spread last, so an explicit undefined takes the id away again. `toThrow` with a string
  // accepts any message that contains it.
  await expect(open(counted, { stockItemId: soap.stockItemId, ...what })).rejects.toThrow(sentence)
})

test('of opening counts made apart the first by position stands', async () => {
  core = other.core
  await open([loose(7)])
  // Dates this count a minute after the one on the other PC, so that the other's stands.
  pc.clock.now += 60_000
  core = pc.core
  await open([loose(9, { batchNumber: 'B9', expiry: '2027-03' })])
  await exchange(pc, other)
  for (const at of [pc, other]) {
    // The 7 stand: of 20 on record 13 are missing, 10 from B1 and 3 from B2. B9 came with the
    // count that gave way, so its batch remains but holds nothing.
    expect(await batchesOf(at, soap.stockItemId)).toEqual([
      'B1 2027-01-31 strip 0',
      'B2 2027-02-28 strip 7',
      'B9 2027-03-31 strip 0',
    ])
  }
})

test('what is damaged is written off its batch as approved, down to nothing', async () => {
  const { stockItemId } = soap
  const { batches } = await core.query({ type: 'stockItemBatches', stockItemId })
  const { batchId } = batches[0]!
  // Approves the same adjustment that it then sends, so a refusal below comes from the adjustment
  // and not from a mismatched approval.
  const writeOff = async (more: object = {}, adjustmentId?: string) => {
    const adjustment = { stockItemId, batchId, quantity: 6, ...more }
    const approvalId = await pc.approve({ kind: 'stockAdjustment', ...adjustment })
    await core.execute({ type: 'adjustStock', adjustmentId, ...adjustment, approvalId })
  }
  await expect(writeOff({ quantity: 11 })).rejects.toThrow('That is more than the Batch holds on record.')
  await expect(writeOff({ quantity: 0 })).rejects.toThrow('Say how many Base Units to take off')
  await expect(writeOff({ batchId: 'x' })).rejects.toThrow('The Stock Item has no Batch x.')
  // A form that is sent again, since no answer came, is taken off once.
  for (const form of ['form', 'form', 'another']) await writeOff({ quantity: 2 }, form)
  for (const otherwise of [{ quantity: 3 }, { quantity: 2, batchId: batches[1]!.batchId }]) {
    await expect(writeOff(otherwise, 'form')).rejects.toThrow('That is on record already, with something else in it.')
  }
  // Three sends under two ids took off 2 + 2, so 6 of the 10 are left, and this takes exactly
  // those.
  await writeOff()
  expect(await batchesOf(pc, stockItemId)).toEqual(['B1 2027-01-31 strip 0', 'B2 2027-02-28 strip 10'])
  const flagged = await pc.db
    .selectFrom('exceptions')
    .select(['kind', 'count'])
    .where('kind', '=', 'stockAdjustment')
    .orderBy('count')
    .execute()
  // Three entries for four accepted sends: the repeated form raised no second exception.
  expect(flagged.map(({ count }) => count)).toEqual([2, 2, 6])
})

test('what was sold before its delivery was recorded is not lost again when all that its batch shows is written off', async () => {
  const [gauze] = await stockShelves(pc, ['Gauze'], { quantity: 0 })
  const { stockItemId } = gauze
  // Counting zero still makes the stock item a counted one, unlike in the last test.
  await core.execute({ type: 'recordOpeningCount', stockItemId, batches: [loose(0)] })
  const deliver = async (quantity: number, expiry: string) => {
    const lines = [{ ...gauze, quantity, batchNumber: 'B1', expiry, costPerPack: 300 }]
    const { batchIds } = await core.execute({ type: 'recordDelivery', supplierInvoiceNumber: expiry, lines })
    return batchIds[0]!
  }
  const expired = await deliver(4, '2026-08-31')
  await openTill(pc)
  await sell(pc, [{ ...gauze, quantity: 3 }])
  const good = await deliver(10, '2027-01-31')
  const later = await deliver(10, '2027-02-28')
  // On record are 40 - 30 sold + 100 + 100 = 210. The first three write-offs leave 110, 70 and 50.
  // The last takes the remaining 80 of `good`, of which 30 count as sold before: 50 - 80 + 30 = 0,
  // not -30.
  for (const [batchId, quantity, soldBefore, left] of [
    [later, 100, 0, 110],
    [expired, 40, 0, 70],
    [good, 20, 0, 50],
    [good, 80, 30, 0],
  ] as const) {
    const approvalId = await pc.approve({ kind: 'stockAdjustment', stockItemId, batchId, quantity })
    const adjustment = { adjustmentId: `${quantity}`, stockItemId, batchId, quantity, approvalId }
    // The second send has the same id and must give the same answer without moving the quantity
    // again.
    for (const _ of ['sent', 'sent again']) {
      expect(await core.execute({ type: 'adjustStock', ...adjustment })).toMatchObject({ soldBefore })
    }
    expect(await core.query({ type: 'stockItemQuantity', stockItemId })).toBe(left)
  }
  const { rows } = await core.query({ type: 'exceptions', kind: 'stockAdjustment' })
  expect(rows.map(({ count }) => count)).toEqual([80, 20, 40, 100])
})

test('old stock that was sold before anybody counted it is no late delivery: all that expired is lost', async () => {
  const [gauze] = await stockShelves(pc, ['Gauze'], { quantity: 0 })
  const { stockItemId } = gauze
  await openTill(pc)
  await sell(pc, [{ ...gauze, quantity: 6 }])
  const lines = [{ ...gauze, quantity: 4, batchNumber: 'B1', expiry: '2026-09-05', costPerPack: 300 }]
  const { batchIds } = await core.execute({ type: 'recordDelivery', supplierInvoiceNumber: '1', lines })
  pc.clock.now += 10 * 24 * 60 * 60 * 1000
  const writeOff = { stockItemId, batchId: batchIds[0]!, quantity: 40 }
  const approvalId = await pc.approve({ kind: 'stockAdjustment', ...writeOff })
  // No opening count was made, so nothing is offset: -60 sold + 40 delivered - 40 written off
  // stays at -60.
  expect(await core.execute({ type: 'adjustStock', ...writeOff, approvalId })).toMatchObject({ soldBefore: 0 })
  expect(await core.query({ type: 'stockItemQuantity', stockItemId })).toBe(-60)
})
