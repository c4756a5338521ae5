/*
 * Checks the share and average functions at their edges: a whole or count of zero, exact halves on
 * both sides of zero, a negative share that rounds to plain zero, and products too large for a
 * number to hold exactly.
 */
import { expect, test } from 'vitest'
import { averageCostOf, averageOf, shareOf } from './share.ts'

test('shares and averages are exact, with halves away from zero', () => {
  const shares = [
    [5, 0],
    [0, 7],
    [7, 7],
    [1, 3],
    [1, 20_000],
    [-1, 20_000],
    [-1, 30_000],
    [2 ** 53 - 1, 2 ** 53 - 1],
  ] as const
  expect(shares.map(([part, whole]) => shareOf(part, whole))).toEqual([null, 0, 10_000, 3333, 1, -1, 0, 10_000])
  expect([averageCostOf(1, 3), averageCostOf(1, 2_000_000), averageCostOf(9, 0)]).toEqual([333_333, 1, null])
  expect([averageOf(1000, 3), averageOf(5, 2), averageOf(0, 0)]).toEqual([333, 3, null])
})
