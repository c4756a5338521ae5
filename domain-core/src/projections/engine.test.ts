import {
  bring,
  compareRows,
  exchange,
  isRebuildDue,
  openPc,
  openSqlite,
  openStaffedPcs,
  openTill,
  type PharmacyPc,
  projectedRows,
  sell,
  sha256,
  stockShelves,
} from '@corvessa/testing'
import { afterEach, expect, test } from 'vitest'
import type { Transaction } from '../database/tables.ts'
import type { Entry } from '../log/entry.ts'
import { replayPosition } from '../log/position.ts'
import { nothingDeferred } from './deferred.ts'
import { openProjectionEngine, type ProjectionRules } from './engine.ts'
import { projectionRules } from './projection-rules.ts'

const opened: PharmacyPc[] = []
const open = async (name: string) => {
  const pc = await openPc(name, { db: openSqlite() })
  opened.push(pc)
  return pc
}
afterEach(async () => {
  for (const pc of opened.splice(0)) await pc.close()
})

const flags = ({ db }: PharmacyPc) =>
  db.selectFrom('exceptions').select(['entry_id', 'kind', 'subject', 'detail', 'count']).orderBy('position').execute()

const entryOf = (change: Partial<Entry>): Entry => ({
  id: 'pc-1',
  pharmacyId: 'pharmacy',
  deviceId: 'pc',
  sequence: 1,
  rawTime: 0,
  correctedTime: 1000,
  order: 1000,
  timeProof: 'none',
  type: 'exceptionSeen',
  version: 1,
  payload: {},
  previousHash: null,
  hash: '',
  signature: '',
  ...change,
})

/** Projects entries as received ones, under the rules given. */
const project = async (pc: PharmacyPc, entries: Entry[], rules: Partial<ProjectionRules> = {}) => {
  const engine = openProjectionEngine({ ...projectionRules, ...rules }, sha256)
  await pc.db.transaction().execute(async trx => {
    const deferred = nothingDeferred()
    await engine.projectLogged(trx, entries, deferred)
    await engine.recomputeDeferred(trx, deferred, entries.at(-1)!)
  })
  return engine
}

test('of two things with one id one is flagged, and after the next start the same one on every PC', async () => {
  const [a, b, c] = [await open('a'), await open('b'), await open('c')]
  const approval = {
    approvalId: 'x',
    requestedBy: 'ama',
    approvedBy: 'kofi',
    approvedAt: 1,
    reason: 'other',
    note: null,
  }
  for (const [pc, amount] of [[a, 5] as const, [b, 7] as const]) {
    pc.clock.now += amount
    await pc.write((_, add) => add('cashPayout', { payoutId: 'same', tillSessionId: 'till', amount, approval }))
  }
  await exchange(a, b, c)
  expect((await flags(c)).filter(flag => flag.kind === 'unprojectable')).toMatchObject([{ detail: 'cashPayout@1' }])
  const shown = ({ db }: PharmacyPc) => db.selectFrom('cash_payouts').select('amount').execute()
  expect(await shown(b)).toEqual([{ amount: 7 }])
  for (const [name, { db }] of Object.entries({ a, b, c })) {
    expect(await shown(await openPc(name, { db }))).toEqual([{ amount: 5 }])
  }
})

test.each(['after', 'before'])(
  'a copy heard %s what it copies is flagged, and leaves nothing to be worked out anew',
  async heard => {
    const [a] = await openStaffedPcs('a')
    const [b, c] = [await open('b'), await open('c')]
    const [soap] = await stockShelves(a, ['Soap'])
    await openTill(a)
    await sell(a, [{ ...soap, quantity: 1 }])
    await a.core.execute({ type: 'addPatient', name: 'Adwoa Sarpong', phone: '024 555 0101' })
    const copied = (await a.core.query({ type: 'entries' })).filter(({ type }) =>
      ['delivery', 'sale', 'salePayment', 'patientAdded'].includes(type),
    )
    b.clock.now = a.clock.now + 1
    await b.write(async (_, add) => {
      for (const { type, payload } of copied) await add(type as 'sale', payload as never)
    })
    for (const pc of heard === 'after' ? [a, b] : [b, a]) await bring(pc, c)
    const flagged = (await flags(c)).filter(({ kind }) => kind === 'unprojectable').map(({ subject }) => subject)
    expect(flagged).toEqual((await b.core.query({ type: 'entries' })).map(({ id }) => id))
    expect(await isRebuildDue(c)).toBe(false)
    const shown = await projectedRows(c)
    await c.core.rebuildProjections()
    compareRows('Worked out anew, and as heard', await projectedRows(c), shown)
    await a.close()
  },
)

test('an entry that adds one thing twice is flagged, and leaves nothing to be worked out anew', async () => {
  const pc = await open('a')
  const packs = { packLevel: 'strip', quantity: 1, baseUnitsPerPack: 10, baseUnitQuantity: 10, costPerPack: 0 }
  const line = { batchId: 'twice', stockItemId: 'soap', batchNumber: 'B1', expiry: '2027-01-31', ...packs }
  const payload = { deliveryId: 'd', supplierInvoiceNumber: 'INV 1', lines: [line, line] }
  await project(pc, [entryOf({ type: 'delivery', version: 3, payload })])
  expect(await flags(pc)).toMatchObject([{ kind: 'unprojectable', subject: 'pc-1' }])
  expect(await isRebuildDue(pc)).toBe(false)
})

test('entries of newer programs are held and told once for each PC and type, at the earliest', async () => {
  const pc = await open('a')
  const newer = (sequence: number, version: number) =>
    entryOf({ id: `pc-${sequence}`, sequence, order: 10_000 - sequence, type: 'packLevelAdded', version })
  const engine = await project(pc, [newer(1, 7), newer(2, 5), entryOf({ type: 'somethingNew', version: 1 })])
  expect(engine.knownVersion('somethingNew')).toBeNull()
  expect(await flags(pc)).toEqual([
    { entry_id: 'newer:pc:somethingNew', kind: 'newerVersion', subject: 'somethingNew', detail: '1', count: 1 },
    { entry_id: 'newer:pc:packLevelAdded', kind: 'newerVersion', subject: 'packLevelAdded', detail: '5–7', count: 2 },
  ])
})

test('a rule that fails is flagged and taken back alone; a failure of the database fails everything', async () => {
  const pc = await open('a')
  const breaking = (code: string) => ({
    merge: {
      ...projectionRules.merge,
      settings: async (trx: Transaction) => {
        await trx.insertInto('core_meta').values({ key: 'written by the rule', value: '' }).execute()
        throw Object.assign(new Error('broken'), { code })
      },
    },
  })
  await project(
    pc,
    [entryOf({ type: 'clockChanged', payload: { change: 'drift', by: 60_000, source: 'own' } })],
    breaking('ERR'),
  )
  expect(await flags(pc)).toMatchObject([
    { entry_id: 'pc-1', kind: 'clockDrift' },
    { entry_id: 'problem:merge:pc-1', kind: 'mergeProblem', subject: 'merge', detail: 'clockChanged' },
  ])
  const next = entryOf({
    id: 'pc-2',
    sequence: 2,
    type: 'clockChanged',
    payload: { change: 'drift', by: 0, source: 'own' },
  })
  for (const code of ['SQLITE_FULL', 'SQLITE_IOERR_WRITE', '53100']) {
    await expect(project(pc, [next], breaking(code))).rejects.toThrow('broken')
  }
  expect(await flags(pc)).toHaveLength(2)
  const written = pc.db.selectFrom('core_meta').select('key').where('key', '=', 'written by the rule')
  expect(await written.execute()).toEqual([])
})

test('a received batch recomputes each stock item once, from the earliest position that it touched', async () => {
  const pc = await open('a')
  const recomputed: [string, string][] = []
  const later = entryOf({ order: 2000, type: 'clockChanged', payload: { change: 'drift', by: 0, source: 'own' } })
  const earlier = { ...later, id: 'other-1', deviceId: 'other', order: 1500 }
  await project(pc, [later, earlier], {
    stock: {
      touched: async () => ['item b', 'item a'],
      judgedFrom: async () => null,
      judgeDays: async () => {},
      cost: async () => {},
      recompute: async (_, item, from) => {
        recomputed.push([item, from])
        if (item === 'item a') throw new Error('broken')
      },
    },
  })
  expect(recomputed).toEqual([
    ['item a', replayPosition(earlier)],
    ['item b', replayPosition(earlier)],
  ])
  expect((await flags(pc)).filter(flag => flag.kind === 'mergeProblem')).toMatchObject([
    { entry_id: 'problem:stock:item a', subject: 'stock', detail: 'clockChanged' },
  ])
})
