import { ANY_SIGNATURE, openPc, type PharmacyPc, sha256 } from '@corvessa/testing'
import { beforeEach, expect, test } from 'vitest'
import type { Transaction } from '../../database/tables.ts'
import { entryRow } from '../../log/entries.ts'
import type { Entry } from '../../log/entry.ts'
import { replayPosition } from '../../log/position.ts'
import { insertException } from '../../oversight/exceptions.ts'
import { makeBatch } from '../batches/batches.ts'
import { countApprovalEntries } from '../counts/count-approval-entries.ts'
import { takeBackLateSync } from '../counts/count-corrections.ts'
import { stockCountEntries } from '../counts/stock-counts.ts'
import { recordMovement } from '../stock-movements.ts'
import { recomputeStockItem } from './stock-recompute.ts'

let pc: PharmacyPc

beforeEach(async () => {
  pc = await openPc('a')
  return () => pc.close()
})

/** What happens to one stock item, each thing as its own projection would write it. */
interface Happening {
  type: string
  payload?: object
  project: (trx: Transaction, entry: Entry, position: string) => Promise<unknown>
}

const brings = (batchId: string, expiry: string | null, baseUnits: number): Happening => ({
  type: 'delivery',
  project: async (trx, entry, position) => {
    const packs = { packLevel: 'strip', baseUnitsPerPack: 10, costPerPack: null }
    await makeBatch(
      trx,
      { batchId, stockItemId: 'i', sourceId: entry.id, batchNumber: batchId, expiry, ...packs },
      position,
    )
    await moves([[batchId, baseUnits]]).project(trx, entry, position)
  },
})

const moves = (units: [batchId: string | null, baseUnits: number][], type = 'sale', stockItemId = 'i'): Happening => ({
  type,
  project: async (trx, { id: entryId }, position) => {
    for (const [part, [batchId, baseUnits]] of units.entries()) {
      await recordMovement(trx, { entryId, part, position }, { stockItemId, batchId, baseUnits })
    }
  },
})

const corrects = (batchId: string, expiry: string): Happening => ({
  type: 'batchCorrected',
  project: async (trx, entry, position) => {
    const { deviceId: device_id, sequence, correctedTime: at, id: entry_id } = entry
    const change = { field: 'expiry', value: JSON.stringify(expiry), previous: null, by: null, lost: 0, seen: null }
    const row = { subject: `batch:${batchId}`, entry_id, position, device_id, sequence, at, ...change }
    await trx.insertInto('setting_changes').values(row).execute()
  },
})

const counts: Happening = {
  type: 'stockItemCounted',
  payload: { countId: 'c', stockItemId: 'i', counted: 0, parts: [], by: 'esi' },
  project: (trx, entry, position) => stockCountEntries.stockItemCounted.apply(trx, entry as never, position, sha256),
}

const approval = { approvalId: 'x', requestedBy: 'esi', approvedBy: 'ama', approvedAt: 1, reason: 'r', note: null }

const approves = (expected: [batchId: string | null, baseUnits: number][] | 'nonsense'): Happening => {
  const expectedBatches =
    expected === 'nonsense' ? expected : expected.map(([batchId, baseUnits]) => ({ batchId, baseUnits }))
  const line = { stockItemId: 'i', counted: 0, expected: 0, expectedBatches, movements: [], newBatches: [] }
  return {
    type: 'stockCountApproved',
    payload: { countId: 'c', lines: [line], approval, overrode: [] },
    project: async (trx, entry, position) => {
      const { apply, lines } = countApprovalEntries.stockCountApproved
      await apply(trx, entry as never, position, sha256)
      await lines?.apply(trx, entry as never, position, { from: 0, upTo: 1 })
    },
  }
}

const entryOf = ({ type, payload }: Happening, at: number): Entry => {
  const time = Date.UTC(2026, 8, 1 + at)
  const sale = { saleId: `sale ${at}`, receiptNumber: `R${at}`, staffMemberId: 'esi', lines: [{ stockItemId: 'i' }] }
  return {
    id: `e${at}`,
    pharmacyId: 'p',
    deviceId: `pc ${at}`,
    sequence: 1,
    rawTime: time,
    correctedTime: time,
    order: time,
    timeProof: 'none',
    type,
    version: 1,
    payload: payload ?? sale,
    previousHash: null,
    hash: `${at}`,
    signature: ANY_SIGNATURE,
  }
}

const TABLES = [
  'stock_movements',
  'stock_item_quantities',
  'batch_quantities',
  'batch_reallocations',
  'exceptions',
  'sale_returns',
] as const

/** Applies the happenings in the given order, and works the stock item out after each. Answers what is on record then. */
const hear = async (happenings: readonly Happening[], order: readonly number[]): Promise<string> => {
  const forgotten = [
    'batches',
    'batch_origins',
    'setting_changes',
    'count_line_history',
    'counted_stock_items',
  ] as const
  const approvals = ['approval_items', 'stock_count_approvals', 'stock_count_compared', 'stock_count_lines'] as const
  for (const table of [...TABLES, ...forgotten, ...approvals, 'return_items', 'entries'] as const)
    await pc.db.deleteFrom(table).execute()
  await pc.db.transaction().execute(async trx => {
    for (const at of order) {
      const entry = entryOf(happenings[at]!, at)
      const position = replayPosition(entry)
      await trx.insertInto('entries').values(entryRow(entry)).execute()
      await happenings[at]!.project(trx, entry, position)
      await recomputeStockItem(trx, 'i', position)
    }
  })
  const rows = await Promise.all(TABLES.map(table => pc.db.selectFrom(table).selectAll().execute()))
  return rows
    .map(of =>
      of
        .map(row => JSON.stringify(row))
        .sort()
        .join('\n'),
    )
    .join('\n\n')
}

const everyOrder = (places: readonly number[]): number[][] =>
  places.length === 0
    ? [[]]
    : places.flatMap(first => everyOrder(places.filter(place => place !== first)).map(rest => [first, ...rest]))

const held = async () => {
  const quantities = pc.db.selectFrom('batch_quantities').selectAll().where('stock_item_id', '=', 'i')
  const rows = await quantities.orderBy('batch_id').execute()
  return Object.fromEntries(rows.map(({ batch_id, quantity }) => [batch_id, quantity]))
}
const flags = async () =>
  (await pc.db.selectFrom('exceptions').selectAll().orderBy('position').execute()).map(
    ({ entry_id, count }) => `${entry_id} ${count}`,
  )

const inEveryOrder = async (happenings: readonly Happening[]): Promise<void> => {
  const places = [...happenings.keys()]
  const byPosition = await hear(happenings, places)
  for (const order of everyOrder(places)) expect(await hear(happenings, order), order.join()).toBe(byPosition)
}

test('a batch sold below zero is covered by the next, and by expired ones last, whatever is heard of first', async () => {
  await inEveryOrder([
    brings('old', '2026-08-31', 4),
    brings('a', '2027-01-31', 3),
    brings('b', '2027-02-28', 5),
    moves([['a', -10]]),
    moves([['b', 2]], 'stockAdjusted'),
  ])
  expect(await held()).toEqual({ a: 0, b: 2, old: 2 })
  expect(await flags()).toEqual([])
})

test('what a broken PC moves of the batch as if it were of another stock item changes nothing of it', async () => {
  await inEveryOrder([
    brings('a', '2027-01-31', 30),
    brings('b', '2027-02-28', 40),
    moves([['a', -25]], 'expiryChecked', 'another'),
    moves([['a', -10]]),
  ])
  expect(await held()).toEqual({ a: 20, b: 40 })
})

test('a correction of a batch counts for what came after it alone', async () => {
  await inEveryOrder([
    brings('a', '2027-01-31', 1),
    brings('b', '2027-02-28', 9),
    brings('c', '2027-03-31', 9),
    moves([['a', -2]]),
    corrects('c', '2027-01-01'),
    moves([['a', -2]]),
  ])
  expect(await held()).toEqual({ a: 0, b: 8, c: 7 })
})

test('what moved before a count but was heard of after its approval changes nothing of what was counted', async () => {
  await inEveryOrder([brings('a', null, 10), moves([['a', -3]]), counts, approves([['a', 10]]), moves([['a', -12]])])
  expect(await held()).toEqual({ a: -2 })
  expect(await flags()).toEqual(['latesync:e3:i 3', 'missing:sale 4:i 2'])

  await pc.db.transaction().execute(async trx => expect(await takeBackLateSync(trx, 'e3')).toEqual(['i']))
  expect(await held()).toEqual({ a: -5 })
  expect(await flags()).toEqual(['missing:sale 4:i 2'])
})

test("missing stock that a sale's own PC recorded is not flagged again", async () => {
  const happenings = [brings('a', null, 1), approves([]), moves([['a', -2]]), moves([['a', -2]])]
  await hear(happenings, [0, 1, 2])
  expect(await flags()).toEqual(['missing:sale 2:i 1'])
  const own: Happening = {
    type: 'missingStock',
    project: async (trx, entry, position) => {
      const facts = { kind: 'missingStock', receiptNumber: 'R2', stockItemId: 'i', count: 1 } as const
      // Recorded by the sale's PC.
      await insertException(trx, entry.id, { ...entry, deviceId: 'pc 2' }, position, facts)
    },
  }
  await hear([...happenings, own], [0, 1, 4, 2])
  expect(await flags()).toEqual(['e4 1'])
})

test('what an unseen return brought back lies with the batch that was first then, but not among the expired', async () => {
  const lines = [
    { stockItemId: 'i', batchId: null },
    { stockItemId: 'other', batchId: null },
  ]
  const returns: Happening = {
    type: 'unseenSaleReturned',
    payload: { returnId: 'r' },
    project: async (trx, entry, position) => {
      const money = { total: 0, cash_refund: 0, credit_refund: 0, repaid_in_cash: 0, written_off: 0 }
      const who = { requested_by: '', approved_by: '', approval: '', repaid_in_cash_approval: null }
      const place = { pharmacy_id: 'p', device_id: 'd', sale_id: 's', till_session_id: 't', credit_account_id: null }
      const found = { waiting: 1, mismatch: null, mismatches: '[]', no_match: 0, entry_id: entry.id }
      const numbers = { return_sequence: 1, return_number: 'N', receipt_number: 'R', returned_at: 0, position }
      const row = { id: 'r', lines: JSON.stringify(lines), ...money, ...who, ...place, ...found, ...numbers }
      await trx.insertInto('sale_returns').values(row).execute()
      await trx.insertInto('return_items').values({ stock_item_id: 'i', position, entry_id: entry.id }).execute()
      await moves([[null, 2]]).project(trx, entry, position)
    },
  }
  await inEveryOrder([
    brings('old', '2026-08-31', 1),
    brings('a', '2027-01-31', 1),
    returns,
    brings('b', '2026-12-31', 1),
  ])
  expect(await held()).toEqual({ a: 3, b: 1, old: 1 })
  const { lines: told } = await pc.db.selectFrom('sale_returns').select('lines').executeTakeFirstOrThrow()
  expect(JSON.parse(told)).toEqual([{ stockItemId: 'i', batchId: 'a' }, lines[1]])
})

test('an approval that makes no sense is flagged, and what follows it is worked out', async () => {
  await hear([brings('a', null, 1), brings('b', null, 5), approves('nonsense'), moves([['a', -3]])], [0, 1, 2, 3])
  expect(await held()).toEqual({ a: 0, b: 3 })
  expect(await flags()).toEqual(['problem:stock:e2:i null'])
})
