import type { WorkbookRow } from '@corvessa/domain-core'
import { openStaffedPcs, type StaffedPc } from '@corvessa/testing'
import { beforeEach, expect, test } from 'vitest'
import type {
  ImportRowsQuestion,
  OpeningImportAnswer,
  OpeningImportRequestOf,
  OpeningImportType,
} from '../../shared/opening-import.ts'
import { openOpeningImport } from './opening-import.ts'
import type { WorkbookRead } from './read-workbook.ts'

let pc: StaffedPc
let imports: ReturnType<typeof openOpeningImport>
/** What is read from the workbook that the user chooses; null when they close the dialog. */
let workbook: WorkbookRead | null
/** What happens while the dialog stands open. */
let whileAsked: () => unknown
/** Resolves when the workbook is read. */
let isRead: Promise<void>
/** What happens before each command of the import. */
let beforeRows: () => unknown
let retired: boolean

beforeEach(async () => {
  ;[pc] = await openStaffedPcs('ka')
  workbook = null
  whileAsked = () => {}
  isRead = Promise.resolve()
  beforeRows = () => {}
  retired = false
  imports = openOpeningImport({
    core: {
      query: pc.core.query,
      execute: (async (command: never) => {
        await beforeRows()
        return pc.core.execute(command)
      }) as StaffedPc['core']['execute'],
    },
    ownRetirement: {
      check: () => {
        if (retired) throw new Error('retired')
      },
    },
    currency: 'GHS',
    copyLog: () => {},
    readWorkbook: async () => {
      await isRead
      return workbook!
    },
    pickFile: async () => {
      await whileAsked()
      return workbook && '/home/ama/June stock.xlsx'
    },
  })
  return async () => {
    await imports.close()
    await pc.close()
  }
})

const ask = async <Type extends OpeningImportType>(
  type: Type,
  asks: Omit<OpeningImportRequestOf<Type>, 'type'> = {} as never,
): Promise<OpeningImportAnswer<Type>> =>
  (await imports.requests.import({ kind: 'import', request: { type, ...asks } as never })) as never

const rowsOf = (cells: Partial<WorkbookRow>[]): WorkbookRead => ({
  ok: true,
  file: 'f1',
  unread: { columns: [], sheets: [] },
  rows: cells.map((row, at) => ({ row: at + 2, quantity: 1, price: 5, ...row })),
})

/** Chooses a workbook with these rows, and waits until they are matched. */
const choose = async (cells: Partial<WorkbookRow>[]) => {
  workbook = rowsOf(cells)
  await ask('chooseWorkbook')
  await imports.idle()
  return ask('importState')
}

const run = async () => {
  await ask('runImport')
  await imports.idle()
  return ask('importState')
}

const listed = async (question: ImportRowsQuestion = {}) =>
  (await ask('importRows', question)).rows.map(({ row }) => row)

const held = async () =>
  (await pc.db.selectFrom('stock_item_quantities').select('quantity').orderBy('quantity').execute()).map(
    ({ quantity }) => quantity,
  )

/** 1 box holds 100 tablets, 1 strip 10. */
const addSoap = async (name = 'Ama’s soap') => {
  const packLevels = [
    { name: 'box', baseUnits: 100 },
    { name: 'strip', baseUnits: 10 },
  ]
  return (await pc.core.execute({ type: 'addLocalProduct', name, baseUnit: 'tablet', packLevels })).productId
}

test('what nobody is sure of is settled once for all rows of a name, each in its own pack, and counts once', async () => {
  const productId = await addSoap('Adom herbal bitters strong')
  const name = 'Adom herbal'
  const rows = [
    { name, pack: 'box', quantity: 3 },
    { name, pack: 'strip', quantity: 4 },
    { name, pack: 'carton', quantity: 2 },
    { name: ' ADOM  herbal', pack: 'Carton', quantity: 1 },
    { name: 'Garden chair', quantity: 'two' },
    { name: 'Garden table', quantity: 2 },
  ]
  expect(await choose(rows)).toMatchObject({
    phase: 'review',
    fileName: 'June stock.xlsx',
    counts: { all: 6, toConfirm: 4, new: 1, problems: 1, notImported: 0 },
    unconfirmed: 4,
    toImport: 1,
  })
  await expect(ask('runImport')).rejects.toThrow('Confirm every match')

  // The two rows in cartons don't get their pack from the others. It is chosen once for both.
  const inBoxes = { kind: 'product', productId, packLevel: 'box' } as const
  expect(await ask('chooseForRow', { row: 2, choice: inBoxes })).toMatchObject({ alsoChosen: 1 })
  expect(await listed({ filter: 'toConfirm' })).toEqual([4, 5])
  expect(await ask('chooseForRow', { row: 4, choice: inBoxes })).toMatchObject({ alsoChosen: 1 })

  expect(await run()).toMatchObject({
    phase: 'done',
    done: 5,
    counts: { imported: 5, notImported: 1 },
    failure: null,
    result: { products: 2, newProducts: 1 },
  })
  expect(await held()).toEqual([2, 640])

  expect(await choose(rows)).toMatchObject({ counts: { problems: 6 }, toImport: 0 })
  expect(await run()).toMatchObject({ phase: 'done', result: { products: 0, newProducts: 0 } })
  expect(await held()).toEqual([2, 640])
})

test('a row without a price isn’t ready to go in, and one with another price than its product says so', async () => {
  const productId = await addSoap()
  await pc.core.execute({ type: 'addStockItem', productId, prices: [{ packLevel: 'box', price: 5 }] })
  const rows = [
    { name: 'Stool', price: 0 },
    { name: 'Table', price: null },
    { name: 'Ama’s soap', pack: 'box', price: null },
    { name: 'TABLE', pack: 'pair', unitsPerPack: 2 },
    { name: 'table', pack: 'pairs', unitsPerPack: 2, price: 8 },
    { name: 'Total', quantity: 4 },
  ]
  const state = await choose(rows)
  expect(state).toMatchObject({ counts: { toConfirm: 1, problems: 1 }, toImport: 4 })
  expect(state.faults).toEqual({ leftBehind: 0, packClash: 0, unsized: 0, needsPrice: 1, otherPrice: 1 })
  expect(await listed({ filter: 'problems' })).toEqual([2])
  // The row with the total becomes a product unless somebody skips it.
  await ask('chooseForRow', { row: 7, choice: { kind: 'skip' } })
  expect(await run()).toMatchObject({ counts: { imported: 4, notImported: 2 }, total: 4 })
})

test('rows that would be shut out by others of their product are told of before these go in', async () => {
  const state = await choose([
    { name: 'Stool' },
    { name: 'STOOL', quantity: 'two' },
    { name: 'Chair', quantity: 'two' },
    { name: 'Syrup', unitsPerPack: 30 },
    { name: 'Syrup', unitsPerPack: 100, price: 9 },
    { name: 'Syrup', unitsPerPack: 30, batch: 'B2' },
  ])
  expect(state).toMatchObject({ toImport: 3, faults: { leftBehind: 1, packClash: 1, otherPrice: 0 } })
  expect(await listed({ filter: 'problems' })).toEqual([3, 4, 6])
  await ask('chooseForRow', { row: 2, choice: { kind: 'skip' } })
  expect(await ask('importState')).toMatchObject({ faults: { leftBehind: 0 } })
  expect(await run()).toMatchObject({ counts: { imported: 2, notImported: 4 }, total: 2 })
})

test('a row may count single tablets, whose price is no pack’s, and packs without a size are asked for', async () => {
  const productId = await addSoap()
  const rows = [
    { name: 'Ama’s soap', pack: 'tablets', quantity: 305 },
    { name: 'Water', pack: 'carton' },
    { name: 'Water', pack: 'bottle' },
  ]
  expect(await choose(rows)).toMatchObject({ faults: { unsized: 2, needsPrice: 0 }, toImport: 0 })
  await ask('chooseForRow', { row: 2, choice: { kind: 'product', productId, packLevel: 'tablet' } })
  expect(await ask('importState')).toMatchObject({ faults: { unsized: 2, needsPrice: 1 }, toImport: 0 })
  await pc.core.execute({ type: 'addStockItem', productId, prices: [{ packLevel: 'box', price: 5 }] })
  await choose(rows)
  await ask('chooseForRow', { row: 2, choice: { kind: 'product', productId, packLevel: 'tablet' } })
  await run()
  expect(await held()).toEqual([305])
})

test('the pack chosen for a row isn’t taken for one with another price', async () => {
  const productId = await addSoap()
  await choose([5, 5, 48].map((price, at) => ({ name: 'Ama’s soap', price, batch: `B${at}` })))
  const strip = { kind: 'product', productId, packLevel: 'strip' } as const
  expect(await ask('chooseForRow', { row: 2, choice: strip })).toMatchObject({ alsoChosen: 1 })
  expect(await listed({ filter: 'toConfirm' })).toEqual([4])
})

test('a row that was written twice counts once, unless somebody says otherwise', async () => {
  const productId = await addSoap()
  const rows = [{ quantity: 3 }, { quantity: 3 }, { quantity: 4 }, { quantity: 0 }, { quantity: 0 }]
  await choose(rows.map(row => ({ name: 'Ama’s soap', ...row })))
  // What is chosen for the first holds for all but its repetition, and the other way round.
  const box = { kind: 'product', productId, packLevel: 'box' } as const
  expect(await ask('chooseForRow', { row: 2, choice: box })).toMatchObject({ alsoChosen: 3 })
  expect((await ask('importRows', { filter: 'toConfirm' })).rows).toMatchObject([{ row: 3, repeats: 2 }])
  await ask('chooseForRow', { row: 3, choice: { kind: 'skip' } })
  await run()
  expect(await held()).toEqual([700])
})

test('a choice is one that the row is offered', async () => {
  const productId = await addSoap()
  await choose([
    { name: 'Ama’s soap', pack: 'box' },
    { name: 'Stool', quantity: -1 },
    { name: 'Ama’s soap', pack: 'tin' },
  ])
  const refusals = [
    { row: 9, choice: { kind: 'skip' } },
    { row: 3, choice: { kind: 'skip' } },
    { row: 2, choice: { kind: 'product', productId: 'x' } },
    { row: 2, choice: { kind: 'product', productId, packLevel: 'tin' } },
    { row: 2, choice: { kind: 'gift' } },
    { row: 2, choice: null },
  ] as never[]
  for (const asked of refusals)
    await expect(ask('chooseForRow', asked)).rejects.toThrow('That row can’t be changed now.')
  await expect(ask('chooseForRow', { row: 2, choice: { kind: 'new' } })).rejects.toThrow('confirm adding another')
  const another = { kind: 'new', another: true } as const
  expect(await ask('chooseForRow', { row: 2, choice: another })).toMatchObject({
    row: { choice: another },
    alsoChosen: 0,
  })
  await expect(ask('eat' as never)).rejects.toThrow('doesn’t understand')
})

test('rows are found by what they say, and come in pages', async () => {
  await choose([
    ...['Zinc', 'apron', 'Bowl'].map(name => ({ name, batch: 'LOT 7' })),
    ...Array.from({ length: 247 }, () => ({ name: 'Cup' })),
  ])
  expect(await listed({ sort: 'name', limit: 3 })).toEqual([3, 4, 5])
  expect(await listed({ text: ' lot  7 B' })).toEqual([4])
  expect(await listed({ filter: 'new', after: '249' })).toEqual([251])
  expect(await ask('importRows', { limit: 900 })).toMatchObject({ rows: { length: 200 }, next: '200', total: 250 })
  expect(await ask('importRows', { sort: 'x', filter: 'y', after: 'z', limit: -4, text: 5 } as never)).toMatchObject({
    rows: [{ row: 2 }],
    next: '1',
  })
})

test('a workbook is seen by nobody but whoever chose it', async () => {
  await choose([{ name: 'Stool' }])
  await pc.signIn('storekeeper')
  expect(await ask('importState')).toMatchObject({ phase: 'none', fileName: null })
  await pc.signIn('owner')
  expect(await ask('importState')).toMatchObject({ phase: 'none' })

  whileAsked = () => pc.core.execute({ type: 'signOut' })
  workbook = rowsOf([{ name: 'Stool' }])
  await expect(ask('chooseWorkbook')).rejects.toThrow('Nobody is signed in.')
})

test('an import stops where another person takes over, and goes on in nobody else’s name', async () => {
  await choose(Array.from({ length: 200 }, (_, at) => ({ name: `Stool ${at}` })))
  let calls = 0
  beforeRows = async () => {
    if (++calls === 2) await pc.signIn('storekeeper')
  }
  await ask('runImport')
  await imports.idle()
  await pc.signIn('owner')
  const { phase, failure, result, ...state } = await ask('importState')
  expect({ phase, failure }).toEqual({ phase: 'done', failure: 'refused' })
  expect(state.counts.imported).toBe(result!.products)
  expect(await held()).toHaveLength(result!.products)
  const entries = await pc.core.query({ type: 'entries' })
  const counts = entries.filter(({ type }) => type === 'openingCount')
  expect(new Set(counts.map(({ payload }) => (payload as { by: string }).by))).toEqual(
    new Set([pc.people.owner.staffMemberId]),
  )
})

test('a retired PC brings in nothing more, whenever it hears of it', async () => {
  workbook = rowsOf([{ name: 'Stool' }])
  whileAsked = () => {
    retired = true
  }
  await expect(ask('chooseWorkbook')).rejects.toThrow('retired')
  whileAsked = () => expect.unreachable()
  await expect(ask('chooseWorkbook')).rejects.toThrow('retired')
  retired = false
  whileAsked = () => {}
  await choose([{ name: 'Stool' }])
  retired = true
  await expect(ask('runImport')).rejects.toThrow('retired')
  expect(await held()).toEqual([])
})

test('a second dialog opens neither beside the first nor while a workbook is read', async () => {
  const second: unknown[] = []
  const reading = Promise.withResolvers<void>()
  isRead = reading.promise
  whileAsked = async () => second.push(await ask('chooseWorkbook'))
  workbook = rowsOf([{ name: 'Stool' }])
  expect(await ask('chooseWorkbook')).toMatchObject({ phase: 'reading' })
  expect(imports.busy()).toBe(true)
  expect(second).toMatchObject([{ phase: 'none' }])
  whileAsked = () => expect.unreachable()
  expect(await ask('chooseWorkbook')).toMatchObject({ phase: 'reading' })
  reading.resolve()
  await imports.idle()
  expect(imports.busy()).toBe(false)
  whileAsked = () => {}
  workbook = null
  expect(await ask('chooseWorkbook')).toMatchObject({ phase: 'review' })
  expect(await ask('closeImport')).toMatchObject({ phase: 'none' })
})
