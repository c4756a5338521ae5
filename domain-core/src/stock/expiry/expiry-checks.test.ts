import { exchange, openStaffedPcs, openTill, type StaffedPc, sell, stockShelves } from '@corvessa/testing'
import { beforeEach, expect, test } from 'vitest'

let pc: StaffedPc
let other: StaffedPc
let batches: Record<string, string>

/** Today is the 1st of September: one batch has expired, and three will. */
beforeEach(async () => {
  ;[pc, other] = await openStaffedPcs('a', 'b')
  const [soap] = await stockShelves(pc, ['Soap'], { quantity: 0 })
  const stock = [
    ['X', '2026-08-31', 3],
    ['A', '2026-09-01', 5],
    ['B', '2026-10-31', 10],
    ['C', '2026-12-31', 4],
  ] as const
  const lines = stock.map(([batchNumber, expiry, quantity]) => ({
    ...soap,
    batchNumber,
    expiry,
    quantity,
    costPerPack: 0,
  }))
  const { batchIds } = await pc.core.execute({ type: 'recordDelivery', supplierInvoiceNumber: '1', lines })
  batches = Object.fromEntries(stock.map(([number], at) => [number, batchIds[at]!]))
  await exchange(pc, other)
  return () => Promise.all([pc.close(), other.close()])
})

/** `quantity` is in strips. */
const check = ({ core }: StaffedPc, batch: string, quantity: number) =>
  core.execute({
    type: 'recordExpiryCheck',
    batchId: batches[batch] ?? batch,
    parts: [{ packLevel: 'strip', quantity }],
  })

const quantities = async ({ db }: StaffedPc) => {
  const rows = await db.selectFrom('batch_quantities').select(['batch_id', 'quantity']).execute()
  const held = new Map(rows.map(({ batch_id, quantity }) => [batch_id, quantity / 10]))
  return Object.entries(batches)
    .map(([number, id]) => `${number}${held.get(id)}`)
    .join(' ')
}

const flagged = ({ db }: StaffedPc) =>
  db.selectFrom('exceptions').select(['count', 'batch_number']).where('kind', '=', 'expiryCheckDifference').execute()

test.each([
  ['B', 10, 'X3 A5 B10 C4', 0, 0],
  ['B', 16, 'X3 A3 B16 C0', 60, 0],
  ['B', 22, 'X3 A0 B22 C0', 90, 30],
  ['B', 7, 'X3 A8 B7 C4', -30, 0],
  ['A', 2, 'X3 A2 B10 C4', 0, -30],
])('batch %s counted as %i leaves %s', async (batch, counted, left, moved, totalChange) => {
  expect(await check(pc, batch, counted)).toMatchObject({ counted: counted * 10, moved, totalChange })
  expect(await quantities(pc)).toBe(left)
  expect(await flagged(pc)).toEqual(totalChange === 0 ? [] : [{ count: totalChange, batch_number: batch }])
})

test('what was sold before its delivery was recorded is not missing, and only the rest is told of', async () => {
  const [gauze] = await stockShelves(pc, ['Gauze'], { quantity: 0 })
  await openTill(pc)
  await sell(pc, [{ ...gauze, quantity: 3 }])
  const lines = [{ ...gauze, quantity: 10, batchNumber: 'G1', expiry: '2026-10-31', costPerPack: 0 }]
  const { batchIds } = await pc.core.execute({ type: 'recordDelivery', supplierInvoiceNumber: '2', lines })
  expect(await check(pc, batchIds[0]!, 6)).toMatchObject({ moved: -30, soldBefore: 30, totalChange: -10 })
  expect(await flagged(pc)).toEqual([{ count: -10, batch_number: 'G1' }])
  expect(await pc.core.query({ type: 'stockItemQuantity', stockItemId: gauze.stockItemId })).toBe(60)
})

test('what came back of a sale from no batch is found in its batch, and no more is there than before', async () => {
  const [gauze] = await stockShelves(pc, ['Gauze'], { quantity: 0 })
  const { stockItemId } = gauze
  await openTill(pc)
  const { saleId } = await sell(pc, [{ ...gauze, quantity: 3 }])
  const counted = { parts: [{ packLevel: 'strip', quantity: 5 }], batchNumber: 'G1', expiry: '2026-10-31' }
  await pc.core.execute({ type: 'recordOpeningCount', stockItemId, batches: [counted] })
  const lines = [{ line: 0, quantity: 1, restock: true }]
  const approvalId = await pc.approve({ kind: 'return', saleId, lines })
  await pc.core.execute({ type: 'returnSale', saleId, lines, approvalId })
  const { batches: held } = await pc.core.query({ type: 'stockItemBatches', stockItemId })
  expect(await check(pc, held[0]!.batchId, 6)).toMatchObject({ moved: 10, totalChange: 0 })
})

test('a batch is checked once for each expiry, and while it can still be sold', async () => {
  await expect(check(pc, 'X', 1)).rejects.toThrow('This Batch has expired: write it off instead.')
  await expect(check(pc, 'none', 1)).rejects.toThrow('No Batch none.')
  await check(pc, 'B', 10)
  await expect(check(pc, 'B', 10)).rejects.toThrow('This Batch has been checked already for this expiry.')

  const soon = async (question: object = {}) =>
    (await pc.core.query({ type: 'expiringSoon', ...question })).rows.map(
      ({ batchNumber, daysLeft, check: { due, checked } }) => `${batchNumber} ${daysLeft} ${due} ${checked?.counted}`,
    )
  expect(await soon()).toEqual(['A 0 true undefined', 'B 60 false 100'])
  expect(await soon({ withinDays: 365 })).toEqual(['A 0 true undefined', 'B 60 false 100', 'C 121 false undefined'])
  expect(await soon({ check: 'checked', text: 'b' })).toEqual(['B 60 false 100'])
  expect(await soon({ check: 'due', text: 'soap' })).toEqual(['A 0 true undefined'])

  const correction = { batchId: batches.B!, batchNumber: 'B', expiry: '2026-10-30' }
  const approvalId = await pc.approve({ kind: 'batchCorrection', ...correction })
  await pc.core.execute({ type: 'correctBatch', ...correction, approvalId })
  expect(await soon({ text: 'b' })).toEqual(['B 59 true undefined'])
  await check(pc, 'B', 10)
})

test('of checks made apart the first by position stands, and only it tells of a difference', async () => {
  await check(other, 'B', 22)
  pc.clock.now += 60_000
  await check(pc, 'B', 30)
  await exchange(pc, other)
  for (const at of [pc, other]) {
    expect(await quantities(at)).toBe('X3 A0 B22 C0')
    expect(await flagged(at)).toEqual([{ count: 30, batch_number: 'B' }])
  }
})
