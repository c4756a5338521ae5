import { expect, test } from 'vitest'
import { type Made, madeOrder } from './made-order.ts'

const change = (position: string, seen: Made['seen'] = []): Made => ({
  position,
  deviceId: position,
  sequence: 1,
  seen,
})

test.each([
  ['nobody saw a later one', [change('a'), change('b', [['a', 1]]), change('c')], 'abc'],
  ['the first saw the last', [change('a', [['c', 1]]), change('b'), change('c')], 'bca'],
  ['the second saw the last', [change('a'), change('b', [['c', 1]]), change('c')], 'acb'],
  ['forged, each saw the other', [change('a', [['b', 1]]), change('b', [['a', 1]])], 'ab'],
] as const)('the order in which changes were made: %s', (_, changes, made) => {
  expect(
    madeOrder(changes)
      .map(({ position }) => position)
      .join(''),
  ).toBe(made)
})
