import { expect, test } from 'vitest'
import type { ImportChoice, ImportRowView } from '../../../../shared/opening-import.ts'
import { factsText, rowLine, rowTag, warningText } from './import-words.ts'

type Match = ImportRowView['match']

const candidate = (productId: string, packLevel: string | null): Match['candidates'][number] => ({
  productId,
  source: 'catalogue',
  name: 'Paracetamol',
  strength: '500mg',
  form: 'tablet',
  baseUnit: 'tablet',
  packLevels: [{ name: 'strip', baseUnits: 10 }],
  confidence: 66,
  packLevel,
  stocked: false,
  counted: false,
})

const rowOf = (match: Partial<Match>, choice: ImportChoice | null): ImportRowView => ({
  row: 2,
  match: {
    row: 2,
    read: null,
    by: 'name',
    candidates: [candidate('likeliest', 'strip'), candidate('packless', null)],
    existingLocal: null,
    status: 'unsure',
    problem: null,
    problemValue: null,
    ...match,
  },
  cells: { name: 'Para', pack: 'strip', quantity: '3' },
  choice,
  fault: null,
  repeats: null,
  outcome: null,
})

const product = (productId: string, packLevel?: string): ImportChoice => ({
  kind: 'product',
  productId,
  ...(packLevel && { packLevel }),
})

test.each<[string, string, Partial<Match>, ImportChoice | null, warns?: RegExp]>([
  ['nobody has said what it is', 'To confirm', {}, null],
  ['its product is chosen', 'Confirmed', {}, product('likeliest')],
  ['its product is chosen, but not its pack', 'To confirm', {}, product('packless'), /say which pack/],
  ['its pack is chosen too', 'Confirmed', { problem: 'pickPack' }, product('packless', 'strip')],
  [
    'the product that it may be is counted, whose pack nobody can say',
    'To confirm',
    { problem: 'pickPack', candidates: [{ ...candidate('counted', null), counted: true }] },
    null,
  ],
  ['its barcode is none', 'To confirm', { problem: 'badBarcode', problemValue: '12' }, null, /barcode “12”/],
  ['it stays as it was matched', 'Matched', { status: 'matched' }, product('likeliest')],
  ['it is another than was matched', 'Confirmed', { status: 'matched' }, product('packless', 'strip')],
  ['it is new, but there is an own one', 'To confirm', { status: 'new', existingLocal: 'own' }, null],
  ['it is left out', 'Left out', {}, { kind: 'skip' }],
  ['it was counted', 'Counted already', { status: 'counted', problem: 'counted' }, null],
])('a row reads as it stands: %s', (_, tag, match, choice, warns) => {
  const row = rowOf(match, choice)
  expect(rowTag(row, false).text).toBe(tag)
  expect(warningText(row) ?? '').toMatch(warns ?? /^$/)
  expect(rowTag(row, true).text).toBe('Not imported')
})

test('a row’s line and facts leave out what it lacks', () => {
  expect(rowLine(rowOf({}, null))).toBe('3 strip')
  expect(rowLine(rowOf({}, product('likeliest')))).toBe('Paracetamol 500mg, 3 strip')
  const read = { name: 'Para', barcode: null, pack: null, unitsPerPack: null, unit: null, quantity: 1200 }
  const tablets = { ...read, expiry: null, batchNumber: null, costPerPack: null, price: null }
  expect(rowLine(rowOf({ read: tablets }, product('packless')))).toBe('Paracetamol 500mg, 3 strip')
  expect(rowLine(rowOf({ read: tablets }, product('packless', 'tablet')))).toBe(
    'Paracetamol 500mg, 3 strip (1,200 tablets)',
  )
  expect(rowLine(rowOf({ read: tablets }, product('packless', 'strip')))).toBe(
    'Paracetamol 500mg, 3 strip (12,000 tablets)',
  )
  expect(factsText({ ...read, expiry: '2027-03', batchNumber: 'B7', costPerPack: null, price: 950 })).toBe(
    '1,200, Batch B7, Expires Mar 2027, Cost unknown, Sells for GHS 9.50',
  )
  expect(factsText({ ...read, expiry: '2027-03-31', batchNumber: null, costPerPack: 0, price: null })).toBe(
    '1,200, Expires 31 Mar 2027, Cost GHS 0.00',
  )
  // A shop's own "Unit" may name the pack, which whoever is asked for it has to see.
  const strips = { ...read, unit: 'strip', expiry: null, batchNumber: null, costPerPack: null, price: null }
  expect(factsText(strips)).toMatch(/^1,200 strip,/)
  const dozens = { ...read, quantity: 3, unitsPerPack: 12, unit: 'bar' }
  expect(factsText({ ...dozens, expiry: null, batchNumber: null, costPerPack: null, price: null })).toMatch(
    /^3 pack \(12 bars\),/,
  )
})
