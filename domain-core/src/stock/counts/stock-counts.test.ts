import {
  ANY_SIGNATURE,
  bring,
  chanceOf,
  compareRows,
  exchange,
  type Goods,
  openPc,
  openStaffedPcs,
  openTill,
  projectedRows,
  type StaffedPc,
  sell,
  stockShelves,
} from '@corvessa/testing'
import { sql } from 'kysely'
import { beforeEach, expect, test } from 'vitest'
import { canonicalJson } from '../../log/canonical-json.ts'
import { approvalBytes } from './stock-counts.ts'

const MINUTE = 60_000

let pc: StaffedPc
let other: StaffedPc
let soap: Goods
let gauze: Goods

/** Soap and gauze each have a hundred strips of ten on record. */
beforeEach(async () => {
  ;[pc, other] = await openStaffedPcs('a', 'b')
  ;[soap, gauze] = await stockShelves(pc, ['Soap', 'Gauze'])
  await openTill(pc)
  await openTill(other)
  await meet()
  return () => Promise.all([pc.close(), other.close()])
})

const meet = () => exchange(pc, other)

const later = (minutes = 1) => {
  for (const { clock } of [pc, other]) clock.now += minutes * MINUTE
}

/** Quantities are in base units. */
const count = async (at: StaffedPc, counted: readonly (readonly [Goods, number])[]): Promise<string> => {
  const { countId } = await at.core.execute({ type: 'startStockCount' })
  for (const [{ stockItemId }, quantity] of counted) {
    await at.core.execute({ type: 'countStockItem', countId, stockItemId, parts: [{ quantity }] })
  }
  later()
  await at.core.execute({ type: 'finishStockCount', countId })
  return countId
}

const approve = async (at: StaffedPc, countId: string, override = false) => {
  const approvalId = await at.approve({ kind: 'stockCount', countId, ...(override && { override }) })
  return at.core.execute({ type: 'approveStockCount', countId, override, approvalId })
}

const held = ({ core }: StaffedPc, { stockItemId }: Goods) => core.query({ type: 'stockItemQuantity', stockItemId })

const flags = async ({ db }: StaffedPc) =>
  (await db.selectFrom('exceptions').select(['kind', 'count']).where('category', '=', 'stock').execute()).map(
    ({ kind, count }) => `${kind} ${count}`,
  )

test('what is sold while a count waits for its approval stays sold, and nobody who counts sees what should be there', async () => {
  await pc.signIn('storekeeper')
  const { countId } = await pc.core.execute({ type: 'startStockCount' })
  await expect(pc.core.execute({ type: 'startStockCount' })).rejects.toMatchObject({ code: 'stockCountInProgress' })
  const line = (parts: object[], { stockItemId } = soap) =>
    pc.core.execute({ type: 'countStockItem', countId, stockItemId, parts: parts as never })
  await line([{ quantity: 3 }])
  expect(await line([{ packLevel: 'Strips', quantity: 98 }, { quantity: 7 }])).toEqual({ counted: 987 })
  await line([{ quantity: 1000 }], gauze)
  await pc.signIn('owner')
  await sell(pc, [{ ...soap, quantity: 2 }])
  expect((await pc.core.query({ type: 'stockCountLines', countId })).rows.map(row => row.expected)).toEqual([
    null,
    null,
  ])

  await pc.core.execute({ type: 'finishStockCount', countId })
  later()
  await other.core.execute({ type: 'recordDelivery', supplierInvoiceNumber: '1', lines: [delivered(gauze)] })
  await meet()
  const lines = { type: 'stockCountLines', countId, sort: 'difference' } as const
  const shown = [
    {
      name: 'Soap',
      counted: 987,
      expected: 1000,
      difference: -13,
      parts: [{ packLevel: 'strip' }, { packLevel: null }],
    },
    { name: 'Gauze', counted: 1000, expected: 1000, difference: 0 },
  ]
  expect((await pc.core.query(lines)).rows).toMatchObject(shown)
  expect(await approve(pc, countId)).toEqual({ adjusted: 1, countAgain: [] })
  expect((await pc.core.query(lines)).rows).toMatchObject(shown)
  expect(await held(pc, soap)).toBe(967)
  expect(await held(pc, gauze)).toBe(1010)
  expect(await flags(pc)).toEqual(['stockAdjustment 1'])
  expect(await pc.core.query({ type: 'countProgress' })).toEqual({ stockItems: 2, counted: 2 })

  await pc.signIn('storekeeper')
  expect((await pc.core.query({ type: 'stockCountLines', countId })).rows[0]).toMatchObject({ expected: null })
  await expect(pc.core.query(lines)).rejects.toThrow("The stock on record isn't shown for this count.")
})

const delivered = (goods: Goods, more: object = {}) => ({
  ...goods,
  quantity: 1,
  batchNumber: 'B2',
  expiry: '2027-01-31',
  costPerPack: 300,
  ...more,
})

test.each([
  [1010, { B2: 10, B1: 1000 }],
  [4, { B2: 0, B1: 4 }],
  [1015, { B2: 10, B1: 1005 }],
  [0, { B2: 0, B1: 0 }],
])('of two batches, %i counted in all leave %j', async (counted, left) => {
  await pc.core.execute({ type: 'recordDelivery', supplierInvoiceNumber: '1', lines: [delivered(soap)] })
  await approve(pc, await count(pc, [[soap, counted]]), true)
  const { stockItemId } = soap
  const { batches } = await pc.core.query({ type: 'stockItemBatches', stockItemId })
  const quantities = Object.fromEntries(batches.map(({ batchNumber, quantity }) => [batchNumber, quantity]))
  expect({ B1: 0, B2: 0, ...quantities }).toEqual(left)

  // If more is counted later, the surplus goes onto the batch that would be sold last, even if that was sold out.
  await approve(pc, await count(pc, [[soap, 2000]]), true)
  const again = await pc.core.query({ type: 'stockItemBatches', stockItemId })
  expect(again.batches.at(-1)).toMatchObject({ batchNumber: 'B1', quantity: 2000 - left.B2 })
})

test('what is found of a stock item that never came in makes a batch without an expiry', async () => {
  const [cream] = await stockShelves(pc, ['Cream'], { quantity: 0 })
  await approve(pc, await count(pc, [[cream, 7]]), true)
  const { batches } = await pc.core.query({ type: 'stockItemBatches', stockItemId: cream.stockItemId })
  expect(batches).toMatchObject([{ batchNumber: null, expiry: null, packLevel: 'strip', quantity: 7 }])
})

test('what is found of a stock item whose batches have all expired lies in none of them', async () => {
  later(2 * 365 * 24 * 60)
  await approve(pc, await count(pc, [[soap, 1200]]), true)
  const { batches } = await pc.core.query({ type: 'stockItemBatches', stockItemId: soap.stockItemId })
  expect(batches).toMatchObject([
    { expiry: null, quantity: 200 },
    { expired: true, quantity: 1000 },
  ])
})

test('a count waits until the other PCs have told of all before it, or a manager goes without them', async () => {
  const countId = await count(pc, [[soap, 990]])
  const waiting = () => pc.core.query({ type: 'stockCount', countId })
  const { id: deviceId } = other.core.device
  expect((await waiting()).waitingFor).toMatchObject([{ deviceId, reportedUpTo: pc.clock.now - MINUTE, label: null }])
  await expect(approve(pc, countId)).rejects.toThrow("Waiting for a PC to report in up to the count's time")
  const sequence = (await pc.core.log.heads()).find(head => head.deviceId === deviceId)!.sequence
  const report = (more: number, at: number) =>
    pc.core.log.noteReports([{ deviceId, sequence: sequence + more, at, signature: ANY_SIGNATURE }])

  await report(0, pc.clock.now)
  expect((await waiting()).waitingFor).toEqual([])
  await report(1, pc.clock.now)
  expect((await waiting()).waitingFor).toHaveLength(1)

  const approvalId = await pc.approve({ kind: 'stockCount', countId, override: true })
  const approveWith = (override: boolean) =>
    pc.core.execute({ type: 'approveStockCount', countId, override, approvalId })
  await expect(approveWith(false)).rejects.toMatchObject({ code: 'stockCountWaiting' })
  await approveWith(true)
  const approved = (await pc.core.query({ type: 'entries' })).at(-1)
  expect(approved).toMatchObject({ type: 'stockCountApproved', payload: { overrode: [deviceId] } })
  await expect(approve(pc, countId)).rejects.toThrow('This Stock Count is approved already: it adjusts stock once.')
})

test('a sale from before the count that is heard of after its approval takes nothing off what was counted', async () => {
  await sell(other, [{ ...soap, quantity: 3 }])
  later()
  await approve(pc, await count(pc, [[soap, 970]]), true)
  later()
  await sell(other, [{ ...soap, quantity: 1 }])
  await meet()
  for (const at of [pc, other]) {
    expect(await held(at, soap)).toBe(960)
    expect(await flags(at)).toEqual(['stockAdjustment 1', 'lateSyncCorrection 30'])
  }
})

test.each([
  ['in their order', [0, 1], { leftOut: false, difference: -10 }],
  ['the later one first', [1, 0], { leftOut: true, countedAgainAt: expect.any(Number) }],
])('of a stock item in two counts, approved %s, the latest counting holds', async (_, order, line) => {
  const { stockItemId } = soap
  await pc.core.execute({ type: 'recordDelivery', supplierInvoiceNumber: '1', lines: [delivered(soap)] })
  const counts = [await count(pc, [[soap, 1000]])]
  await sell(pc, [{ ...soap, quantity: 1 }])
  counts.push(await count(pc, [[soap, 980]]))
  await sell(pc, [{ ...soap, quantity: 1 }])
  for (const at of order) await approve(pc, counts[at]!, true)
  expect((await pc.core.query({ type: 'stockCountLines', countId: counts[0]! })).rows).toMatchObject([line])
  const { batches } = await pc.core.query({ type: 'stockItemBatches', stockItemId })
  expect(batches).toMatchObject([{ batchNumber: 'B1', quantity: 970 }])
})

test.each([
  ['the earlier', [0, 1]],
  ['the later', [1, 0]],
])('so it is where PCs apart approved them, %s one first', async (_, [early = 0, late = 0]) => {
  const counts = [await count(pc, [[soap, 990]])]
  later()
  counts.push(await count(pc, [[soap, 980]]))
  await meet()
  await approve(pc, counts[early]!, true)
  later()
  await approve(other, counts[late]!, true)
  await meet()
  for (const at of [pc, other]) expect(await held(at, soap)).toBe(980)
})

test.each(Array.from({ length: 8 }, (_, seed) => seed))(
  'however counts, approvals and sales on PCs apart lie among each other, the latest counting holds (%i)',
  async seed => {
    const chance = chanceOf(seed)
    const counts = new Map<string, { place: number; counted: number; sold: number }>()
    const approved = new Set<string>()
    let sold = 0
    const deeds = [
      async (at: StaffedPc) => {
        await sell(at, [{ ...soap, quantity: 1 }])
        sold += 10
      },
      async (at: StaffedPc) => {
        const counted = 900 + chance.below(100)
        counts.set(await count(at, [[soap, counted]]), { place: counts.size, counted, sold })
      },
      async (at: StaffedPc) => {
        const { rows } = await at.core.query({ type: 'stockCounts', filter: 'finished' })
        if (rows.length === 0) return
        const { countId } = chance.pick(rows)
        await approve(at, countId, true)
        approved.add(countId)
      },
    ]
    for (let step = 0; step < 20; step++) {
      later()
      await chance.pick([...deeds, ...deeds, meet])(chance.pick([pc, other]))
    }
    await meet()
    const latest = [...approved].map(countId => counts.get(countId)!).sort((a, b) => b.place - a.place)[0]
    const left = latest ? latest.counted + latest.sold - sold : 1000 - sold
    expect([await held(pc, soap), await held(other, soap)]).toEqual([left, left])
  },
)

test('an opening count made while a count waits for its approval is the latest counting too', async () => {
  const countId = await count(pc, [[soap, 990]])
  const { stockItemId } = soap
  await pc.core.execute({ type: 'recordOpeningCount', stockItemId, batches: [{ parts: [{ quantity: 980 }] }] })
  expect(await approve(pc, countId, true)).toEqual({ adjusted: 0, countAgain: [] })
  expect(await held(pc, soap)).toBe(980)
  expect(await pc.core.query({ type: 'stockCount', countId })).toMatchObject({ leftOut: 1, countAgain: [] })
})

test('what an expiry check put right since the counting is not put right twice', async () => {
  const countId = await count(pc, [[soap, 990]])
  await sell(pc, [{ ...soap, quantity: 1 }])
  const { batches } = await pc.core.query({ type: 'stockItemBatches', stockItemId: soap.stockItemId })
  await pc.core.execute({ type: 'recordExpiryCheck', batchId: batches[0]!.batchId, parts: [{ quantity: 980 }] })
  const { rows } = await pc.core.query({ type: 'stockCountLines', countId })
  expect(rows).toMatchObject([{ expected: 990, difference: 0 }])
  expect(await approve(pc, countId, true)).toMatchObject({ adjusted: 0 })
  expect(await held(pc, soap)).toBe(980)
})

test('of approvals made apart the first by position stands alone, whichever was heard of first', async () => {
  const countId = await count(pc, [
    [soap, 990],
    [gauze, 5],
  ])
  await meet()
  later()
  await approve(other, countId, true)
  later()
  await approve(pc, countId, true)
  await sell(pc, [{ ...gauze, quantity: 1 }])
  await meet()
  const [first, second] = await Promise.all([pc, other].map(at => at.core.query({ type: 'stockCount', countId })))
  expect(first).toMatchObject({ approval: { approvedAt: pc.clock.now - MINUTE }, adjusted: 2 })
  expect(second?.approval).toEqual(first?.approval)
  for (const at of [pc, other]) {
    expect([await held(at, soap), await held(at, gauze)]).toEqual([990, -5])
    expect((await flags(at)).filter(flag => flag.startsWith('stockAdjustment'))).toEqual(['stockAdjustment 2'])
  }
})

test('a count that one PC discards and another approves is approved', async () => {
  const countId = await count(pc, [[soap, 990]])
  await meet()
  // A finished count waits for a manager, and nobody else can discard it.
  await other.signIn('storekeeper')
  await expect(other.core.execute({ type: 'discardStockCount', countId })).rejects.toMatchObject({
    code: 'notPermitted',
  })
  await other.signIn('owner')
  await other.core.execute({ type: 'discardStockCount', countId })
  await approve(pc, countId, true)
  await meet()
  for (const at of [pc, other]) {
    expect(await at.core.query({ type: 'stockCount', countId })).toMatchObject({ status: 'approved', discarded: null })
    expect(await held(at, soap)).toBe(990)
  }
})

test('what a PC counted with its clock ahead while others sold is left out, until it is counted again', async () => {
  other.clock.now += 60 * MINUTE
  const { countId } = await other.core.execute({ type: 'startStockCount' })
  for (const { stockItemId } of [soap, gauze]) {
    await other.core.execute({ type: 'countStockItem', countId, stockItemId, parts: [{ quantity: 900 }] })
  }
  await other.core.execute({ type: 'finishStockCount', countId })
  const countedAt = other.clock.now
  later(10)
  await sell(pc, [{ ...soap, quantity: 10 }])
  await bring(other, pc)

  const again = {
    stockItemId: soap.stockItemId,
    deviceId: other.core.device.id,
    ahead: 50 * MINUTE,
    after: countedAt - 5 * MINUTE,
  }
  expect(await pc.core.query({ type: 'stockCount', countId })).toMatchObject({ countAgain: [again] })
  expect(await approve(pc, countId, true)).toEqual({ adjusted: 1, countAgain: [again] })
  expect([await held(pc, soap), await held(pc, gauze)]).toEqual([900, 900])
  expect(await pc.core.query({ type: 'stockCount', countId })).toMatchObject({ countAgain: [again], leftOut: 1 })

  later(120)
  await approve(pc, await count(pc, [[soap, 800]]), true)
  expect(await pc.core.query({ type: 'stockCount', countId })).toMatchObject({ countAgain: [], leftOut: 1 })
  const { rows } = await pc.core.query({ type: 'stockCountLines', countId, text: 'soap' })
  expect(rows).toMatchObject([{ leftOut: true, expected: null, countedAgainAt: pc.clock.now }])
})

test('a count takes no more lines than one approval can hold', async () => {
  const { countId } = await pc.core.execute({ type: 'startStockCount' })
  const lineOf = ({ stockItemId }: Goods, quantity = 1) =>
    pc.core.execute({ type: 'countStockItem', countId, stockItemId, parts: [{ quantity }] })
  await lineOf(soap)
  const [counted] = await pc.db.selectFrom('stock_count_lines').selectAll().execute()
  const many = Array.from({ length: 7000 }, (_, at) => ({ ...counted!, stock_item_id: `item ${at}` }))
  for (let at = 0; at < many.length; at += 500) {
    await pc.db
      .insertInto('stock_count_lines')
      .values(many.slice(at, at + 500))
      .execute()
  }
  await expect(lineOf(gauze)).rejects.toThrow('finish it, and start another for the rest')
  await lineOf(soap, 2)
})

test('an approval is never larger than was reckoned while counting', async () => {
  const lines = [1, 2, 3, 4].map(at =>
    delivered(soap, { batchNumber: `B${at}`, quantity: 999_999_999, costPerPack: 0 }),
  )
  await pc.core.execute({ type: 'recordDelivery', supplierInvoiceNumber: '1', lines })
  const [cream] = await stockShelves(pc, ['Cream'], { quantity: 0 })
  const countId = await count(pc, [
    [soap, 0],
    [cream, 999_999_999],
  ])
  const reckoned = await pc.db.transaction().execute(trx => approvalBytes(trx, countId))
  await approve(pc, countId, true)
  const { payload } = (await pc.core.query({ type: 'entries' })).at(-1)!
  const { length } = canonicalJson((payload as { lines: unknown }).lines)
  expect(length).toBeLessThan(reckoned)
  expect(length).toBeGreaterThan(reckoned / 2)
})

/** Whether something of an approved count is still to be worked in. */
const isLeft = async () => {
  const left = pc.db.selectFrom('core_meta').select('value').where('key', '=', 'linesLeft')
  return (await left.execute()).length > 0
}

test('people sell while an approved count of hundreds is worked in, and a start in the middle goes on from there', async () => {
  const names = Array.from({ length: 350 }, (_, at) => `Item ${at}`)
  const goods = await stockShelves(pc, names)
  later()
  const countId = await count(
    pc,
    goods.map((item, at) => [item, 900 + at]),
  )
  later()
  const approving = approve(pc, countId, true)
  while (!(await isLeft())) await new Promise(resolve => setImmediate(resolve))
  const last = { ...goods.at(-1)!, quantity: 1 }
  await sell(pc, [last])
  expect(await isLeft()).toBe(true)
  await openPc('a', { db: pc.db })
  expect(await isLeft()).toBe(false)
  expect(await approving).toMatchObject({ adjusted: 349 })
  expect(await held(pc, last)).toBe(900 + 349 - 10)

  await meet()
  const rows = await projectedRows(pc)
  compareRows('The PC that heard of it, and the one that approved it', await projectedRows(other), rows)
  await pc.core.rebuildProjections()
  compareRows('Worked out anew, and by parts', await projectedRows(pc), rows)
})

test('a count that is approved is so where the disk is full before all of it is worked in, of which each sale then does a part', async () => {
  const names = Array.from({ length: 200 }, (_, at) => `Item ${at}`)
  const goods = await stockShelves(pc, names)
  const last = { ...goods.at(-1)!, quantity: 1 }
  await approve(pc, await count(pc, [[last, 0]]), true)
  const countId = await count(
    pc,
    goods.map((item, at) => [item, 900 + at]),
  )
  const pragma = async (text: string) =>
    (await sql.raw<Record<string, number>>(`pragma ${text}`).execute(pc.db)).rows[0]!
  const approving = approve(pc, countId, true)
  while (!(await isLeft())) await new Promise(resolve => setImmediate(resolve))
  const { page_count: full } = await pragma('page_count')
  const { max_page_count: most } = await pragma('max_page_count')
  await pragma(`max_page_count = ${full}`)
  expect(await approving).toMatchObject({ adjusted: 199 })
  expect(await isLeft()).toBe(true)
  // Lines that are only still to be worked in aren't listed to be counted again.
  expect(await pc.core.query({ type: 'stockCount', countId })).toMatchObject({ countAgain: [], leftOut: 0 })

  await pragma(`max_page_count = ${most}`)
  await sell(pc, [last])
  expect(await isLeft()).toBe(true)
  let sales = 1
  for (; await isLeft(); sales++) await sell(pc, [last])
  expect((await flags(pc)).filter(flag => flag.startsWith('missingStock'))).toEqual([])
  expect(await held(pc, last)).toBe(900 + 199 - 10 * sales)
})
