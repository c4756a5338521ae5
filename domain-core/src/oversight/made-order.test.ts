import { expect, test } from 'vitest'
import { firstReordered, type Made, madeRanks } from './made-order.ts'

const change = (position: string, seen: Made['seen'] = []): Made => ({
  position,
  deviceId: position,
  sequence: 1,
  seen,
})

test.each([
  ['nobody saw a later one', [change('a'), change('b', [['a', 1]]), change('c')], 'abc', null],
  ['the first saw the last', [change('a', [['c', 1]]), change('b'), change('c')], 'bca', 'a'],
  ['the second saw the last', [change('a'), change('b', [['c', 1]]), change('c')], 'acb', 'b'],
  ['forged, each saw the other', [change('a', [['b', 1]]), change('b', [['a', 1]])], 'ab', null],
] as const)('the order in which changes were made: %s', (_, changes, made, reordered) => {
  const ranks = madeRanks(changes)
  expect([...ranks.keys()].toSorted((a, b) => ranks.get(a)! - ranks.get(b)!).join('')).toBe(made)
  expect(firstReordered(ranks)).toBe(reordered)
})
