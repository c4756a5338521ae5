import { expect, test } from 'vitest'
import { packLevelFor } from './import-packs.ts'
import type { ImportRowRead, WorkbookCell, WorkbookRow } from './import-records.ts'
import { readImportRow } from './import-rows.ts'
import { nameConfidence, nameWords } from './name-likeness.ts'
import { newPackName } from './row-packs.ts'

const readRow = (cells: Partial<WorkbookRow>) =>
  readImportRow({ row: 2, name: 'Soap', quantity: 1, ...cells }, { code: 'GHS', minorUnitsPerMajorUnit: 100 })

test.each<[keyof ImportRowRead, keyof WorkbookRow, [cell: WorkbookCell, read: string | number | null][]]>([
  [
    'quantity',
    'quantity',
    [
      [0, 0],
      [12, 12],
      ['1,200', 1200],
      [' 7 ', 7],
      ['1,000,000', 1_000_000],
    ],
  ],
  [
    'unitsPerPack',
    'unitsPerPack',
    [
      [100_000, 100_000],
      ['', null],
      [null, null],
    ],
  ],
  [
    'barcode',
    'barcode',
    [
      [6031000000015, '06031000000015'],
      ['603 1000 000015', '06031000000015'],
      ['12345', null],
    ],
  ],
  [
    'costPerPack',
    'cost',
    [
      [45, 4500],
      [9.5, 950],
      [0, 0],
      ['GHS 45.00', 4500],
      ['₵ 1,250.50', 125_050],
      ['Gh¢9', 900],
      ['ghc 9', 900],
      ['10000000', 1_000_000_000],
    ],
  ],
  [
    'price',
    'price',
    [
      [60, 6000],
      ['GHS 0.05', 5],
      // At a price of 0 the product would be given away.
      [0, null],
      ['0.00', null],
    ],
  ],
  [
    'expiry',
    'expiry',
    [
      ...['03/2027', '3-27', '03 2027', '032027', 32027, '2027-3', '2027-03'].map((cell): [WorkbookCell, string] => [
        cell,
        '2027-03',
      ]),
      ...['31/03/2027', '31.3.27', '2027-03-31'].map((cell): [WorkbookCell, string] => [cell, '2027-03-31']),
    ],
  ],
  [
    'batchNumber',
    'batch',
    [
      [' PC2291 ', 'PC2291'],
      [7, '7'],
      [true, null],
    ],
  ],
])("a row's %s is read as people write it", (field, column, cells) => {
  for (const [cell, read] of cells) expect(readRow({ [column]: cell }).read?.[field], String(cell)).toBe(read)
})

test.each<[problem: string, column: keyof WorkbookRow, cells: WorkbookCell[]]>([
  ['noName', 'name', ['', ' ', null, false]],
  ['noQuantity', 'quantity', ['', null]],
  ['badQuantity', 'quantity', [1_000_001, 12.5, -3, '12.0', '1,5', '0,500', 'some', '#N/A']],
  ['badUnitsPerPack', 'unitsPerPack', [0, 100_001, 'twelve', '1,2']],
  [
    'badExpiry',
    'expiry',
    [
      '30/02/2027',
      '13/2027',
      '03/1999',
      2027,
      '27-Mar',
      'soon',
      '#VALUE!',
      '2027-02-29',
      '1930-03-31',
      `1${' '.repeat(32_000)}x`,
    ],
  ],
  ['badCost', 'cost', [45.005, '45 cedis', '45,50', ',45', -45, '-45', 'GHS', '#N/A', 10_000_000.01]],
  ['badPrice', 'price', ['US$ 3', 'per tin 3', '45,50', 603_1000_000_015]],
])('a row is refused for %s', (problem, column, cells) => {
  for (const cell of cells) {
    const value = problem.startsWith('no') ? null : String(cell)
    expect(readRow({ [column]: cell }), String(cell)).toEqual({ read: null, problem, value })
  }
})

const PARACETAMOL = 'Paracetamol 500mg tablet'
const SUSPENSION = 'Amoxicillin 125mg/5ml suspension'

test.each([
  ['Paracetamol 500mg tablets', PARACETAMOL, 100],
  ['PARACETAMOL 500 mgs TABS.', PARACETAMOL, 100],
  ['Paracetmol 500 mg', PARACETAMOL, 75],
  ['Paracetamol', PARACETAMOL, 88],
  ['Paracetamol 1g tabs', PARACETAMOL, 60],
  ['Paracetamol 1,000 milligrams', 'Paracetamol 1000mg', 100],
  ['Amoxicillin syrup', SUSPENSION, 53],
  ['Amox 125 mg / 5 mls', SUSPENSION, 75],
  ['Amoxil 125mg/5ml', SUSPENSION, 0],
  ['Vitamin B12', 'Vitamin B1', 50],
  ['Éosine', 'Éosine', 100],
  ['Shea butter soap', PARACETAMOL, 0],
  ['500mg', PARACETAMOL, 0],
])('%s is %s with %i %% confidence', (row, product, confidence) => {
  expect(nameConfidence(nameWords(row), nameWords(product))).toBe(confidence)
})

const box = { name: 'box', baseUnits: 100 }
const strip = { name: 'strip', baseUnits: 10 }
const dozen = { name: 'dozen', baseUnits: 12 }

test.each([
  [{ pack: 'Boxes' }, [strip, box], null, 'box'],
  [{ pack: 'Strips' }, [strip, box], 'box', 'strip'],
  [{ pack: 'box', unitsPerPack: 10 }, [strip, box], 'box', null],
  [{ pack: 'carton', unitsPerPack: 12 }, [strip, dozen], null, 'dozen'],
  [{ pack: 'carton', unitsPerPack: 12 }, [dozen, { ...dozen, name: 'tray' }], 'tray', null],
  [{ pack: 'carton' }, [strip], 'strip', null],
  [{}, [strip, box], 'box', 'box'],
  [{}, [strip, box], null, null],
  [{}, [strip], null, 'strip'],
  [{ unit: 'tablet' }, [strip], null, null],
  [{ unit: 'tablet', unitsPerPack: 10 }, [strip], null, 'strip'],
  [{ unit: 'Strips' }, [strip, box], null, 'strip'],
  [{ unit: 'strip' }, [strip, box], 'box', null],
  [{ unit: 'strip', unitsPerPack: 10 }, [strip, box], null, null],
])('a row of %o counts, of %o with the barcode of %s, %s', (read, levels, barcodePack, counted) => {
  expect(packLevelFor({ pack: null, unitsPerPack: null, unit: null, ...read }, levels, barcodePack)).toBe(counted)
})

test.each([
  [{ pack: 'box', unitsPerPack: 12, unit: 'bar' }, 'box'],
  [{ unitsPerPack: 12, unit: 'bar' }, 'pack'],
  [{ pack: 'Bars', unitsPerPack: 12, unit: 'bar' }, 'pack'],
  [{ unitsPerPack: 12 }, 'pack'],
  [{ unitsPerPack: 8, unit: 'packs' }, 'box'],
  [{ unitsPerPack: 1, unit: 'bar' }, 'bar'],
  [{ unit: 'bar' }, 'bar'],
  [{}, 'unit'],
])('a new product of %o is counted by the %s', (read, name) => {
  expect(newPackName({ pack: null, unitsPerPack: null, unit: null, ...read })).toBe(name)
})
