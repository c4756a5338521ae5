import { expect, test } from 'vitest'
import { type DeliveryDraft, deliveryCommand, deliveryTotal, restoreDeliveryDraft } from './delivery-form.ts'

const line = {
  key: 7,
  stockItemId: 'item',
  name: 'Paracetamol 500mg',
  baseUnit: 'tablet',
  packLevels: [{ name: 'box', baseUnits: 100 }],
  packLevel: 'box',
  quantityText: ' 3 ',
  batchNumber: ' PX1 ',
  expiry: '2020-01-31',
  costText: '14.50',
}
const osu = { supplierId: 'osu', name: 'Osu Wholesale', balance: 0 }
const form: DeliveryDraft = {
  deliveryId: 'form',
  supplierInvoiceNumber: ' INV 1 ',
  supplier: osu,
  onCredit: true,
  lines: [line],
}

test('what was typed is sent as it was meant', () => {
  const { stockItemId, packLevel, expiry } = line
  const sent = { stockItemId, packLevel, expiry, quantity: 3, batchNumber: 'PX1', costPerPack: 1450 }
  const named = { deliveryId: 'form', supplierInvoiceNumber: 'INV 1', supplierId: 'osu' }
  expect(deliveryCommand(form)).toEqual({ delivery: { ...named, onCredit: true, lines: [sent] } })
  expect(deliveryCommand({ ...form, onCredit: false })).toEqual({ delivery: { ...named, lines: [sent] } })
})

test.each([
  ['invoiceNumber', 'invoiceNumber', { supplierInvoiceNumber: ' ', supplier: null }, {}],
  ['supplier', 'supplier', { supplier: null, lines: [] }, {}],
  ['noLines', 'find', { lines: [] }, {}],
  ['quantity', 'quantityText 8', {}, { quantityText: '0', batchNumber: '' }],
  ['quantity', 'quantityText 8', {}, { quantityText: '1.5' }],
  ['quantity', 'quantityText 8', {}, { quantityText: '9'.repeat(17) }],
  ['batchNumber', 'batchNumber 8', {}, { batchNumber: ' ', expiry: '' }],
  ['batchNumberLong', 'batchNumber 8', {}, { batchNumber: 'a'.repeat(41) }],
  ['expiry', 'expiry 8', {}, { expiry: '', costText: '' }],
  ['cost', 'costText 8', {}, { costText: '' }],
  ['cost', 'costText 8', {}, { costText: '15.505' }],
  ['creditTotal', 'costText 7', { lines: [{ ...line, costText: '0' }] }, null],
] as const)('the first thing that is wrong is %s, in the box %s', (problem, box, more, second) => {
  const lines = second ? [line, { ...line, key: 8, ...second }] : [line]
  const found = deliveryCommand({ ...form, lines, ...more } as DeliveryDraft)
  const inLine = box.endsWith(' 8') ? 2 : null
  expect(found).toEqual({ problem, box, line: inLine })
})

test('an invoice that is half typed comes to what can be read of it', () => {
  const lines = [line, { ...line, quantityText: 'x' }, { ...line, costText: '' }]
  expect(deliveryTotal({ lines })).toBe(4350)
})

test.each([
  ['whole', form, true],
  ['without a supplier', { ...form, supplier: null }, true],
  ['with another balance', { ...form, supplier: { ...osu, balance: '0' } }, false],
  ['with a line that lacks something', { ...form, lines: [line, { ...line, expiry: null }] }, false],
  ['of an older build', { ...form, deliveryId: undefined }, false],
  ['that is none', [form], false],
])('a form that was kept %s', (_, body, taken) => expect(restoreDeliveryDraft(body)).toEqual(taken ? body : null))
