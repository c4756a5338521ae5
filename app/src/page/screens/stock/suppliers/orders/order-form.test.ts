import { expect, test } from 'vitest'
import { addOrderLine, checkOrderDraft, newOrderForm, purchaseOrderCommand } from './order-form.ts'

const packLevels = [
  { name: 'strip', baseUnits: 10 },
  { name: 'box', baseUnits: 100 },
]
const paracetamol = { productId: 'para', name: 'Paracetamol', strength: '500mg', baseUnit: 'tablet', packLevels }
const osu = { supplierId: 'osu', name: 'Osu Wholesale', balance: 0 }
const form = { ...addOrderLine(newOrderForm(osu), paracetamol), note: ' Soon ' }
const quantity = (quantityText: string) => ({ ...form, lines: form.lines.map(line => ({ ...line, quantityText })) })

test('a product stands on an order once, in its largest pack', () => {
  expect(addOrderLine(form, paracetamol)).toBe(form)
  expect(purchaseOrderCommand(form)).toEqual({
    order: {
      purchaseOrderId: form.purchaseOrderId,
      supplierId: 'osu',
      lines: [{ productId: 'para', packLevel: 'box', quantity: 1 }],
      note: 'Soon',
    },
  })
})

test.each([
  ['supplier', { ...form, supplier: null, lines: [] }],
  ['noLines', newOrderForm(osu)],
  ['quantity', quantity('0')],
  ['quantity', quantity('')],
])('the first thing that is wrong is %s', (problem, wrong) =>
  expect(purchaseOrderCommand(wrong)).toMatchObject({ problem }),
)

test.each([
  ['whole', form, true],
  ['without a note', { ...form, note: undefined }, false],
  ['with a pack that has no size', { ...form, lines: [{ ...form.lines[0], packLevels: [{ name: 'box' }] }] }, false],
])('a form that was kept %s', (_, body, taken) => expect(checkOrderDraft(body)).toEqual(taken ? body : null))
