import { expect, test } from 'vitest'
import { checkPayments } from './payment-checks.ts'

const cash = { method: 'cash' }
const momo = { method: 'momo' }
const credit = { method: 'credit', creditAccountId: 'a' }

test.each([
  [1500, [{ ...cash, tendered: 2000 }], [['cash', 1500, 2000, 500, null]]],
  [
    1500,
    [{ ...cash, amount: 1000, reference: 'x' }, momo],
    [
      ['cash', 1000, 1000, 0, null],
      ['momo', 500, 500, 0, null],
    ],
  ],
  [1500, [{ ...momo, tendered: 9999, reference: ' 1234 ' }], [['momo', 1500, 1500, 0, '1234']]],
  [1500, [{ ...momo, reference: '  ' }], [['momo', 1500, 1500, 0, null]]],
  [0, [cash], [['cash', 0, 0, 0, null]]],
])('%i is paid by %j', (total, requested, expected) => {
  const paid = checkPayments(requested, total)
  expect(
    paid.map(({ method, amount, tendered, change, reference }) => [method, amount, tendered, change, reference]),
  ).toEqual(expected)
})

test.each([
  [undefined, 'invalidPayment', 'A Sale needs at least one payment.'],
  [[], 'invalidPayment', 'A Sale needs at least one payment.'],
  [[null], 'unsupportedPaymentMethod', 'A payment is cash, MoMo or credit.'],
  [[{ ...cash, amount: 0 }], 'invalidAmount', "A payment's amount is a whole number of minor units above zero."],
  [[{ method: 'credit' }], 'invalidPayment', 'A credit payment names its Credit Account.'],
  [[credit, { ...credit, amount: 5 }], 'invalidPayment', 'A Sale goes on one Credit Account at most.'],
  [[cash, momo], 'invalidPayment', 'Only one payment can leave out its amount and pay the rest.'],
  [[{ ...cash, amount: 1500 }, momo], 'paymentsDontAddUp', "The payments don't add up to the Sale's total."],
  [[{ ...cash, amount: 1499 }], 'paymentsDontAddUp', "The payments don't add up to the Sale's total."],
  [[{ ...cash, tendered: 1000 }], 'notEnoughCashTendered', 'The cash handed over is less than its part of the total.'],
  [[{ ...cash, tendered: 5_012_345_678_900 }], 'invalidAmount', 'Cash tendered is a whole number of minor units.'],
  [[{ ...momo, reference: 'x'.repeat(65) }], 'invalidMomoReference', 'up to 64 characters.'],
])('1500 is not paid by %j', (requested, code, sentence) => {
  expect(() => checkPayments(requested, 1500)).toThrow(
    expect.objectContaining({ code, message: expect.stringContaining(sentence) }),
  )
})
