import { ANY_SIGNATURE, chanceOf, openSqlite } from '@corvessa/testing'
import { expect, test } from 'vitest'
import { createCatalogue, createLog, createProjections } from '../database/schema.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { entryRow } from '../log/entries.ts'
import type { Entry } from '../log/entry.ts'
import { replayPosition } from '../log/position.ts'
import type { Sale } from '../selling/sales/sales.ts'
import { makeBatch } from '../stock/batches/batches.ts'
import { recordMovement } from '../stock/stock-movements.ts'
import { foldStockItem } from './cost-fold.ts'
import { markSaleVoided, type ReturnedGoods, recordReturnFacts, recordSaleFacts } from './sale-facts.ts'
import { daysJudgedFrom, judgeDays } from './stock-days.ts'

/** What happens to the stock item. Batches and sales are named by the place of their delivery or sale in the history. */
type Happening =
  | { type: 'delivery'; packs: number; costPerPack: number | null; expiry: string | null }
  | { type: 'sale'; units: number; batch: number }
  | { type: 'saleVoided'; sale: number }
  | { type: 'saleReturned'; sale: number; units: number; restock: boolean }
  | { type: 'stockAdjusted' | 'openingCount'; units: number; batch: number }
  | { type: 'batchCorrected'; batch: number; expiry: string | null }

const ITEM = 'item'
const PACK = 100
const DAY = 86_400_000
const START = Date.UTC(2026, 8, 1, 8)

interface Placed {
  at: number
  does: Happening
}

const openHistory = async (history: readonly Placed[]) => {
  const db = openSqlite()
  await createLog(db)
  await createCatalogue(db, { provided: false })
  await createProjections(db)
  const entryAt = (n: number): Entry => ({
    id: `pc-${n}`,
    pharmacyId: 'pharmacy',
    deviceId: 'pc',
    sequence: n + 1,
    order: n,
    version: 1,
    rawTime: 0,
    correctedTime: history[n]!.at,
    timeProof: 'none',
    type: history[n]!.does.type,
    payload: payloadOf(n),
    previousHash: null,
    hash: '',
    signature: ANY_SIGNATURE,
  })
  const payloadOf = (n: number): object => {
    const { does } = history[n]!
    const price = { packLevel: 'tablet', unitPrice: 5, lineTotal: 5 }
    const approval = { requestedBy: 'ama', approvedBy: 'kofi' }
    if (does.type === 'sale') {
      const { units, batch } = does
      const line = { ...price, stockItemId: ITEM, quantity: units, baseUnitsPerPack: 1, baseUnitQuantity: units }
      return { saleId: `sale ${n}`, staffMemberId: 'ama', lines: [{ ...line, batchId: `batch ${batch}` }] }
    }
    if (does.type === 'saleReturned') {
      const { units, restock, sale } = does
      const line = { ...price, stockItemId: ITEM, quantity: units, baseUnitQuantity: units, restock, line: 0 }
      return { returnId: `return ${n}`, saleId: `sale ${sale}`, lines: [line], approval }
    }
    if (does.type === 'saleVoided') return { saleId: `sale ${does.sale}`, approval }
    return does.type === 'batchCorrected' ? { batchId: `batch ${does.batch}` } : { by: 'yaw' }
  }
  const heard = new Set<number>()

  /** Writes the rows that other projections write. Answers the position from which the stock item changed. */
  const apply = async (trx: Transaction, n: number): Promise<string> => {
    heard.add(n)
    const { does } = history[n]!
    const entry = entryAt(n)
    const position = replayPosition(entry)
    await trx.insertInto('entries').values(entryRow(entry)).execute()
    const move = (baseUnits: number, batch: number, saleId?: string) =>
      recordMovement(
        trx,
        { entryId: entry.id, part: 0, position, ...(saleId === undefined ? {} : { saleId }) },
        { stockItemId: ITEM, batchId: `batch ${batch}`, baseUnits },
      )
    const expiryOf = (batch: number) =>
      history.findLast(({ does }, at) => heard.has(at) && does.type === 'batchCorrected' && does.batch === batch)?.does
    if (does.type === 'delivery') {
      const corrected = expiryOf(n)
      const expiry = corrected?.type === 'batchCorrected' ? corrected.expiry : does.expiry
      const batch = { batchId: `batch ${n}`, stockItemId: ITEM, sourceId: entry.id, batchNumber: null, expiry }
      const pack = { packLevel: 'box', baseUnitsPerPack: PACK, costPerPack: does.costPerPack }
      await makeBatch(trx, { ...batch, ...pack }, position)
      await move(does.packs * PACK, n)
    } else if (does.type === 'sale') {
      await move(-does.units, does.batch, `sale ${n}`)
      await recordSaleFacts(trx, entry as Entry<Sale>, position)
    } else if (does.type === 'saleVoided') {
      const sale = history[does.sale]!.does
      if (sale.type === 'sale') await move(sale.units, sale.batch)
      const row = { sale_id: `sale ${does.sale}`, void_id: `void ${n}`, voided_at: entry.correctedTime }
      await trx
        .insertInto('sale_voids')
        .values({ ...row, approval: '', entry_id: entry.id, position })
        .execute()
      await markSaleVoided(trx, row.sale_id, row.void_id, row.voided_at)
    } else if (does.type === 'saleReturned') {
      await recordReturnFacts(trx, entry as Entry<ReturnedGoods>, position)
      const sale = history[does.sale]!.does
      if (does.restock && sale.type === 'sale') await move(does.units, sale.batch)
    } else if (does.type === 'stockAdjusted' || does.type === 'openingCount') await move(does.units, does.batch)
    else {
      const standing = expiryOf(does.batch)
      if (standing?.type === 'batchCorrected') {
        await trx
          .updateTable('batches')
          .set({ expiry: standing.expiry })
          .where('id', '=', `batch ${does.batch}`)
          .execute()
      }
    }
    const judgedFrom = await daysJudgedFrom(trx, entry, ITEM, position)
    if (judgedFrom !== null) await judgeDays(trx, ITEM, judgedFrom)
    return position
  }

  /** Takes in some of the entries at once, as from a received batch. */
  const hear = (...happened: number[]) =>
    db.transaction().execute(async trx => {
      const positions: string[] = []
      for (const n of happened) positions.push(await apply(trx, n))
      await foldStockItem(trx, ITEM, positions.sort()[0]!)
    })
  return { db, hear }
}

const factsIn = async (db: Db) => ({
  movements: await db.selectFrom('fact_stock_movements').selectAll().orderBy('position').execute(),
  days: await db.selectFrom('fact_stock_item_days').selectAll().orderBy('day').execute(),
  sold: await db.selectFrom('fact_sale_lines').selectAll().orderBy('position').execute(),
  returned: await db.selectFrom('fact_return_lines').selectAll().orderBy('position').execute(),
})

test('costs and days are the same in whatever order and in however many batches the entries are heard', async () => {
  for (let seed = 1; seed <= 25; seed++) {
    const chance = chanceOf(seed)
    const voided = new Set<number>()
    const history = Array.from({ length: 30 }, (_, n): Placed => {
      // Now and then a clock is days off, and an entry names a batch or a sale that comes after it.
      const at = START + n * DAY * 0.3 + (chance.below(8) === 0 ? (chance.below(9) - 4) * DAY : 0)
      const other = chance.below(chance.below(10) === 0 ? 30 : n + 1)
      const expiry = chance.pick([null, '2026-09-04', '2026-09-07', '2026-10-31'])
      const units = 1 + chance.below(150)
      const kinds: Happening[] = [
        { type: 'delivery', packs: 1 + chance.below(3), costPerPack: chance.pick([null, 2000, 3001, 7]), expiry },
        { type: 'sale', units, batch: other },
        { type: 'sale', units, batch: other },
        { type: 'saleReturned', sale: other, units, restock: chance.below(2) === 0 },
        { type: 'stockAdjusted', units: units - 75, batch: other },
        { type: 'openingCount', units: units - 75, batch: other },
        { type: 'batchCorrected', batch: other, expiry },
      ]
      if (!voided.has(other)) kinds.push({ type: 'saleVoided', sale: other })
      const does = chance.pick(kinds)
      if (does.type === 'saleVoided') voided.add(other)
      return { at, does }
    })
    const inOrder = await openHistory(history)
    for (const n of history.keys()) await inOrder.hear(n)
    const asHeard = await openHistory(history)
    const arriving = chance.shuffled([...history.keys()])
    while (arriving.length > 0) await asHeard.hear(...arriving.splice(0, 1 + chance.below(5)))
    expect(await factsIn(asHeard.db), `seed ${seed}`).toEqual(await factsIn(inOrder.db))
    await inOrder.db.destroy()
    await asHeard.db.destroy()
  }
})

/** A tablet bought at 20 pesewas has this rate. */
const AT_20 = 20_000_000

test('stock is valued at the average of what it cost, and what was sold comes back at what it had cost then', async () => {
  const bought = (packs: number, costPerPack: number | null, expiry: string | null = null): Happening => ({
    type: 'delivery',
    packs,
    costPerPack,
    expiry,
  })
  const does: Happening[] = [
    bought(1, 2000),
    bought(2, 3000),
    { type: 'sale', units: 30, batch: 0 },
    bought(1, 90_000),
    { type: 'saleVoided', sale: 2 },
    { type: 'sale', units: 100, batch: 1 },
    bought(3, null),
    { type: 'saleReturned', sale: 5, units: 10, restock: true },
    { type: 'saleReturned', sale: 5, units: 10, restock: false },
    { type: 'stockAdjusted', units: -610, batch: 6 },
    bought(1, 2000),
  ]
  const { db, hear } = await openHistory(does.map((happening, day) => ({ at: START + day * DAY, does: happening })))
  for (const n of does.keys()) await hear(n)
  const { movements, sold, returned } = await factsIn(db)
  expect(movements.map(({ reason, cost_value, rate_after }) => [reason, cost_value, rate_after])).toEqual([
    ['delivery', 2000, AT_20],
    ['delivery', 6000, 26_666_667],
    ['sale', -800, 26_666_667],
    ['delivery', 90_000, 262_702_703],
    ['void', 800, 245_000_000],
    ['sale', -24_500, 245_000_000],
    ['delivery', 73_500, 245_000_000],
    ['return', 2450, 245_000_000],
    ['adjustment', -149_450, 245_000_000],
    // Nothing was left, so the average begins anew.
    ['delivery', 2000, AT_20],
  ])
  expect(sold).toMatchObject([
    { cost_rate: 26_666_667, cost_total: 800, void_id: 'void 4' },
    { cost_rate: 245_000_000, cost_total: 24_500, void_id: null },
  ])
  expect(returned).toMatchObject([
    { part: 0, cost_rate: 245_000_000, cost_back: 2450 },
    { part: null, cost_rate: 245_000_000, cost_back: 0 },
  ])
  await db.destroy()
})

test.each([
  ['in order', [0, 1, 2]],
  ['the delivery first', [2, 0, 1]],
])('a count that stands before the delivery of its batch knows nothing of what that cost (%s)', async (_, heard) => {
  const { db, hear } = await openHistory([
    { at: START, does: { type: 'delivery', packs: 1, costPerPack: 2000, expiry: null } },
    { at: START + DAY, does: { type: 'openingCount', units: 100, batch: 2 } },
    { at: START + 2 * DAY, does: { type: 'delivery', packs: 2, costPerPack: 4000, expiry: null } },
  ])
  for (const n of heard) await hear(n)
  const { movements } = await factsIn(db)
  expect(movements.map(({ cost_value, rate_after }) => [cost_value, rate_after])).toEqual([
    [2000, AT_20],
    [2000, AT_20],
    [8000, 1.5 * AT_20],
  ])
  await db.destroy()
})

test('a day tells the least that was held, and what is in date at its end', async () => {
  const history: [day: number, Happening][] = [
    [0, { type: 'delivery', packs: 1, costPerPack: 2000, expiry: '2026-09-03' }],
    [1, { type: 'sale', units: 40, batch: 0 }],
    [2, { type: 'sale', units: 60, batch: 0 }],
    [2, { type: 'delivery', packs: 1, costPerPack: 2000, expiry: null }],
    [2, { type: 'saleReturned', sale: 2, units: 5, restock: true }],
    [3, { type: 'sale', units: 150, batch: 3 }],
    [9, { type: 'batchCorrected', batch: 0, expiry: '2026-12-31' }],
  ]
  const { db, hear } = await openHistory(history.map(([day, does]) => ({ at: START + day * DAY, does })))
  const days = async () =>
    (await factsIn(db)).days.map(({ day, on_hand, lowest, out_of_stock, unexpired, next_expiry, stock_value }) => [
      ...[Number(day.slice(-2)), on_hand, lowest, out_of_stock, unexpired, next_expiry, stock_value],
    ])
  for (let n = 0; n < 6; n++) await hear(n)
  expect(await days()).toEqual([
    [1, 100, 0, 1, 100, '2026-09-03', 2000],
    [2, 60, 60, 0, 60, '2026-09-03', 1200],
    [3, 105, 0, 1, 105, '2026-09-03', 2100],
    [4, -45, -45, 1, 0, null, 0],
  ])
  await hear(6)
  expect((await days()).map(([, , , , ...inDate]) => inDate)).toEqual([
    [100, '2026-12-31', 2000],
    [60, '2026-12-31', 1200],
    [105, '2026-12-31', 2100],
    [5, '2026-12-31', 0],
  ])
  await db.destroy()
})

test('a day tells the expiry of a batch also where the delivery is heard of later, and is of a later day', async () => {
  const { db, hear } = await openHistory([
    { at: START + DAY, does: { type: 'delivery', packs: 1, costPerPack: null, expiry: '2026-10-31' } },
    { at: START, does: { type: 'stockAdjusted', units: 5, batch: 0 } },
  ])
  await hear(1)
  await hear(0)
  const { days } = await factsIn(db)
  expect(days.map(({ day, next_expiry }) => [day, next_expiry])).toEqual([
    ['2026-09-01', '2026-10-31'],
    ['2026-09-02', '2026-10-31'],
  ])
  await db.destroy()
})
