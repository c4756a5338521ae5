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

const READ = {
  ...{ name: 'Para', barcode: null, pack: null, unitsPerPack: null, unit: null, quantity: 3 },
  ...{ expiry: null, batchNumber: null, costPerPack: null, price: null },
}

test.each<[line: string, read: object, ImportChoice | null]>([
  ['3 strip', { pack: 'strip' }, null],
  ['Paracetamol 500mg, 3 strip', { pack: 'strip' }, product('packless')],
  ['Paracetamol 500mg, 3 strip (30 tablets)', { pack: 'strip' }, product('likeliest')],
  ['Paracetamol 500mg, 1200 tabs (12,000 tablets)', { pack: 'tabs', quantity: 1200 }, product('packless', 'strip')],
  ['Paracetamol 500mg, 1200 tabs', { pack: 'tabs', quantity: 1200 }, product('packless', 'tablet')],
  ['Paracetamol 500mg, 3 (3 tablets)', {}, product('packless', 'tablet')],
  ['A new product of our own, 3 box (36 bars)', { pack: 'box', unitsPerPack: 12, unit: 'bar' }, { kind: 'new' }],
  ['A new product of our own, 3 (36 units)', { unitsPerPack: 12 }, { kind: 'new' }],
  ['A new product of our own, 3 strip (3 tablets)', { pack: 'strip', unit: 'tablet' }, { kind: 'new' }],
  ['A new product of our own, 3 (3 bars)', { unit: 'bar' }, { kind: 'new' }],
  ['A new product of our own, 3 tin', { pack: 'tin' }, { kind: 'new' }],
  ['A new product of our own, 3', {}, { kind: 'new' }],
])('the list says what a row comes to, unless the row says so itself: %s', (line, said, choice) => {
  const read = { ...READ, ...said }
  const cells = { name: 'Para', pack: read.pack, quantity: String(read.quantity) }
  expect(rowLine({ ...rowOf({ read }, choice), cells })).toBe(line)
})

test.each<[facts: string, read: object]>([
  [
    '3, Batch B7, Expires Mar 2027, Cost unknown, Sells for GHS 9.50',
    { expiry: '2027-03', batchNumber: 'B7', price: 950 },
  ],
  ['1,200, Expires 31 Mar 2027, Cost GHS 0.00', { quantity: 1200, expiry: '2027-03-31', costPerPack: 0 }],
  // A shop's own "Unit" may name the pack, which whoever is asked for it has to see.
  ['3 strip, Expiry unknown, Cost unknown', { unit: 'strip' }],
  ['3 pack (12 bars each), Expiry unknown, Cost unknown', { unitsPerPack: 12, unit: 'bar' }],
])('a row’s facts leave out what it lacks: %s', (facts, read) => {
  expect(factsText({ ...READ, ...read })).toBe(facts)
})
