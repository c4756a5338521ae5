import { expect, test } from 'vitest'
import { buildOpeningCount, newOpeningBatch, newOpeningForm, openingProblemText } from './opening-form.ts'

const tablets = {
  baseUnit: 'tablet',
  packLevels: [
    { name: 'strip', baseUnits: 10 },
    { name: 'box', baseUnits: 100 },
  ],
}
const batch = (typed: object) => ({ ...newOpeningBatch(tablets, 1), draft: { box: '2' }, ...typed })

test('an opening count is sent as it was typed, a batch at a time', () => {
  const full = batch({ batchNumber: ' PX1 ', expiry: '3/27', cost: '45.5' })
  expect(buildOpeningCount(tablets, { price: null, batches: [batch({ draft: { strip: '0' } }), full] })).toEqual({
    ok: true,
    prices: [],
    batches: [
      { parts: [{ packLevel: 'strip', quantity: 0 }] },
      {
        parts: [{ packLevel: 'box', quantity: 2 }],
        batchNumber: 'PX1',
        expiry: '2027-03',
        packLevel: 'box',
        costPerPack: 4550,
      },
    ],
  })
  const free = { price: { packLevel: 'strip', text: '0' }, batches: [batch({})] }
  expect(buildOpeningCount(tablets, free)).toMatchObject({ ok: true, prices: [{ packLevel: 'strip', price: 0 }] })
})

test.each([
  ['a letter in a count', { draft: { box: 'x' } }, 'Batch 2: Counts are whole numbers.'],
  ['no count', { draft: {} }, 'Batch 2: Type how many are on the shelf.'],
  ['a cost with three decimals', { cost: '1.505' }, 'Batch 2: That cost isn’t an amount.'],
  ['no such month', { expiry: '13/2027' }, 'Batch 2: Type the month and year printed on the pack, like 03/2027.'],
])('%s is said of its batch', (_, typed, text) => {
  const built = buildOpeningCount(tablets, { price: null, batches: [batch({}), batch(typed), batch({})] })
  expect(!built.ok && openingProblemText(built.problem, built.batch, 3)).toBe(text)
})

test('what has no price yet needs one first', () => {
  expect(buildOpeningCount(tablets, newOpeningForm(tablets, false))).toEqual({
    ok: false,
    problem: 'price',
    batch: null,
  })
})
