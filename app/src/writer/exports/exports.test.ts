import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { ghanaCountryPack } from '@corvessa/country-pack-ghana'
import { openStaffedPcs, openTill, type StaffedPc, sell, stockShelves } from '@corvessa/testing'
import { parse } from 'csv-parse/sync'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openExports } from './exports.ts'

let folder: string
let pc: StaffedPc
let exports: ReturnType<typeof openExports>
/** The names that were suggested. */
let asked: string[]
/** Where the user wants the file, in the folder; null when they close the dialog. */
let place: string | null
/** What happens as the records are read the next time. */
let onRead: () => void

beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'exports-'))
  ;[pc] = await openStaffedPcs('ka')
  asked = []
  place = 'list.csv'
  onRead = () => {}
  exports = openExports({
    core: {
      ...pc.core,
      query: (...question) => {
        onRead()
        return pc.core.query(...question)
      },
    },
    countryPack: ghanaCountryPack,
    pickFile: async name => {
      asked.push(name)
      return place === null ? null : path.join(folder, place)
    },
  })
})
afterEach(async () => {
  await exports.close()
  await pc.close()
  await rm(folder, { recursive: true })
})

/** Fails unless each line has as many cells as the heading. */
const readSaved = async (): Promise<string[][]> => {
  const written = await readFile(path.join(folder, 'list.csv'), 'utf8')
  expect(written.endsWith('\r\n')).toBe(true)
  return parse(written, { record_delimiter: '\r\n' })
}

const { taxExport, analyticsExport } = {
  taxExport: (request: object) => exports.requests.taxExport({ kind: 'taxExport', request } as never),
  analyticsExport: (query: object) =>
    exports.requests.analyticsExport({ kind: 'analyticsExport', request: { query } } as never),
}

test('the tax office gets every sale before every return, and each day of the span', async () => {
  const [soap] = await stockShelves(pc, ['Soap'])
  await openTill(pc)
  await pc.core.execute({ type: 'setTaxRegistration', vatRegistered: true, from: '2026-01-01', tin: 'C1' })
  const { saleId } = await sell(pc, [{ ...soap, quantity: 3 }], { buyer: { name: '=Osu "Clinic", Ltd', tin: 'C-7' } })
  const lines = [{ line: 0, quantity: 1, restock: true }]
  const approvalId = await pc.approve({ kind: 'return', saleId, lines })
  await pc.core.execute({ type: 'returnSale', saleId, lines, approvalId })
  pc.clock.now += 60_000
  await sell(pc, [{ ...soap, quantity: 1 }])

  const span = { from: '2026-09-01', to: '2026-09-12' }
  expect(await taxExport({ kind: 'documents', ...span })).toEqual({ saved: true, rows: 3 })
  const amounts = ['Taxable (tax included)', 'Before tax', 'VAT', 'NHIL', 'GETFund', 'Tax', 'Exempt']
  expect(await readSaved()).toEqual([
    ['Kind', 'Number', 'For receipt', 'Date', 'Time', 'Buyer', 'Buyer TIN', ...amounts],
    [
      'Sale',
      'KA-000001',
      '',
      '2026-09-01',
      '08:00',
      `'=Osu "Clinic", Ltd`,
      'C-7',
      '15.00',
      '12.50',
      '1.88',
      '0.31',
      '0.31',
      '2.50',
      '0.00',
    ],
    ['Sale', 'KA-000002', '', '2026-09-01', '08:01', '', '', '5.00', '4.17', '0.63', '0.10', '0.10', '0.83', '0.00'],
    [
      'Return',
      'KA-R000001',
      'KA-000001',
      '2026-09-01',
      '08:00',
      `'=Osu "Clinic", Ltd`,
      'C-7',
      '-5.00',
      '-4.18',
      '-0.62',
      '-0.10',
      '-0.10',
      '-0.82',
      '0.00',
    ],
  ])
  expect(await taxExport({ kind: 'days', ...span })).toEqual({ saved: true, rows: 12 })
  const [heading, first, ...others] = await readSaved()
  expect(heading).toEqual(['Date', 'Sales', 'Returns', ...amounts])
  expect(first?.slice(0, 4)).toEqual(['2026-09-01', '2', '1', '15.00'])
  expect(others.at(-1)).toEqual(['2026-09-12', '0', '0', ...amounts.map(() => '0.00')])
  expect(asked).toEqual(['Taxable sales 2026-09-01 to 2026-09-12.csv', 'Daily tax totals 2026-09-01 to 2026-09-12.csv'])
})

test('a list about stock is saved whole, with the columns that its reader may see', async () => {
  const { core } = pc
  const names = ['=1+1, "Zinc"', ...Array.from({ length: 250 }, (_, at) => `Thing ${at}`)]
  const [zinc] = await stockShelves(pc, names, { quantity: 0 })
  const lines = [{ ...zinc!, quantity: 2, batchNumber: '-B\n1', expiry: '2026-09-11', costPerPack: 1234 }]
  await core.execute({ type: 'recordDelivery', supplierInvoiceNumber: '1', lines })
  pc.clock.now += 20 * 86_400_000

  const day = '2026-09-21'
  expect(await analyticsExport({ type: 'demand', day, limit: 3, after: '50' })).toEqual({ saved: true, rows: 251 })
  const [heading, ...rows] = await readSaved()
  expect(heading).toHaveLength(7)
  expect(new Set(rows.map(([product]) => product)).size).toBe(251)
  expect(rows[0]).toEqual([`'=1+1, "Zinc"`, 'tablet', '20', '0', '0', '20', ''])

  const expired = { type: 'expiryRisk', stock: 'expired', day }
  await analyticsExport(expired)
  const batch = [`'=1+1, "Zinc"`, 'tablet', "'-B\n1", '2026-09-11', '-10', '20', '20']
  const columns = ['Product', 'Base Unit', 'Batch', 'Expiry', 'Days left', 'In the Batch', 'At risk']
  expect(await readSaved()).toEqual([
    [...columns, 'Value at cost'],
    [...batch, '24.68'],
  ])
  const exporting = { name: 'Exporter', permissions: ['viewStockAnalytics', 'exportData'] } as const
  const { roleId } = await core.execute({ type: 'defineRole', ...exporting, permissions: [...exporting.permissions] })
  await core.execute({ type: 'setStaffRoles', staffMemberId: pc.people.seller.staffMemberId, roleIds: [roleId] })
  await pc.signIn('seller')
  await analyticsExport(expired)
  expect(await readSaved()).toEqual([columns, batch])
  for (const [query, cells] of [
    [{ type: 'reorderSuggestions' }, 11],
    [{ type: 'stockOuts' }, 7],
    [{ type: 'abc' }, 4],
    [{ type: 'movers', kind: 'notEnoughHistory' }, 7],
    [{ type: 'deadStock' }, 4],
  ] as const) {
    await analyticsExport({ ...query, day })
    expect((await readSaved())[0], query.type).toHaveLength(cells)
  }
  expect(asked).toEqual([
    `Demand and Days of Cover ${day}.csv`,
    ...Array.from({ length: 2 }, () => `Expired stock ${day}.csv`),
    `Reorder suggestions ${day}.csv`,
    `Stock-outs ${day}.csv`,
    `Sales ranking ${day}.csv`,
    `Movers without enough history ${day}.csv`,
    `Dead stock ${day}.csv`,
  ])
})

test('whoever may not is told so before they choose a place', async () => {
  const span = { from: '2026-09-01', to: '2026-09-02' }
  const list = { type: 'demand', day: '2026-09-01' }
  const refusals: [() => Promise<unknown>, string][] = [
    [() => taxExport({ kind: 'documents', ...span, from: '2026-02-30' }), 'An export runs from one calendar day'],
    [() => taxExport({ kind: 'days', ...span, to: '2026-08-31' }), "An export's last day can't be before its first."],
    [() => taxExport({ kind: 'all', ...span }), 'Not a tax export.'],
    [() => taxExport({ kind: 'days', ...span, to: '../x' }), 'Not a tax export.'],
    [() => analyticsExport({ ...list, day: '2026-02-30' }), 'The day is a calendar date, written YYYY-MM-DD.'],
    [() => analyticsExport({ ...list, filter: 'most' }), 'No such filter of demand.'],
    [() => analyticsExport({ ...list, type: 'entries' }), 'Not an analytics export.'],
  ]
  for (const [save, refusal] of refusals) await expect(save(), refusal).rejects.toThrow(refusal)
  await pc.signIn('seller')
  await expect(taxExport({ kind: 'documents', ...span })).rejects.toMatchObject({ code: 'notPermitted' })
  await expect(analyticsExport(list)).rejects.toThrow('Only an Owner or a manager saves the stock analytics.')
  expect(asked).toEqual([])
})

test('whatever stops a file leaves the older one whole, and nothing beside it', async () => {
  const days = { kind: 'days', from: '2026-01-01', to: '2026-12-31' }
  await writeFile(path.join(folder, 'list.csv'), 'older')
  place = null
  expect(await taxExport(days)).toEqual({ saved: false })
  // A folder of this name can't be replaced by the file.
  place = 'taken'
  await mkdir(path.join(folder, 'taken', 'by others'), { recursive: true })
  await expect(taxExport(days)).rejects.toThrow()
  place = 'list.csv'
  // The program closes once a part of the file is written.
  onRead = () => {
    if (asked.length === 3) void exports.close()
  }
  await expect(taxExport(days)).rejects.toThrow()
  expect((await readdir(folder)).toSorted()).toEqual(['list.csv', 'taken'])
  expect(await readFile(path.join(folder, 'list.csv'), 'utf8')).toBe('older')
})
