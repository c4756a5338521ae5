import { expect, test } from 'vitest'
import { refundRule, refundSplit, returnLinesOf, type SaleLine, steppedQuantity } from './return-choice.ts'

test.each([
  {
    paid: 'on credit, and owed',
    facts: [10_000, 10_000, 0],
    back: 4000,
    rule: 'owed',
    split: [4000, 0, 0],
    inCash: [4000, 0],
  },
  {
    paid: 'on credit, and repaid',
    facts: [10_000, 0, 10_000],
    back: 4000,
    rule: 'repaid',
    split: [4000, 0, 4000],
    inCash: [0, 4000],
  },
  {
    paid: 'partly in cash, half repaid',
    facts: [6000, 3000, 3000],
    back: 10_000,
    rule: 'mixed',
    split: [6000, 4000, 3000],
    inCash: [3000, 7000],
  },
  { paid: 'in cash', facts: [0, 0, 0], back: 4000, rule: 'cash', split: [0, 4000, 0], inCash: [0, 4000] },
])('a sale paid $paid is refunded as it was', ({ facts, back, rule, split, inCash }) => {
  const [creditLeft = 0, owed = 0, repaid = 0] = facts
  const sale = { creditLeft, owed, repaid }
  expect(refundRule(sale).rule).toBe(rule)
  const asIs = refundSplit(back, sale, 0)
  expect([asIs.credit, asIs.cash, asIs.payable]).toEqual(split)
  const paidOut = refundSplit(back, sale, asIs.payable)
  expect([paidOut.credit, paidOut.cash]).toEqual(inCash)
})

test('no more of a line comes back than can', () => {
  const sold = [2, 5].map((returnable, line) => ({ line, returnable, unitPrice: 100 }) as SaleLine)
  const choose = (...quantities: string[]) =>
    returnLinesOf(
      sold,
      quantities.map(quantity => ({ quantity, restock: true })),
    )
  expect(choose('', '0')).toEqual({ problem: 'nothing' })
  expect(choose('1', '7')).toEqual({ problem: 'tooMany', line: sold[1] })
  expect(choose('', '5')).toEqual({ problem: null, lines: [{ line: 1, quantity: 5, restock: true }], total: 500 })
  const steps = [
    ['1', -1],
    ['', -1],
    ['2', 1],
    ['7', 1],
  ] as const
  expect(steps.map(([quantity, step]) => steppedQuantity({ quantity, restock: true }, step, sold[0]!))).toEqual([
    '',
    '',
    '2',
    '2',
  ])
})
