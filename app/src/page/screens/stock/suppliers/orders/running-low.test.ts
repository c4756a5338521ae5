import { expect, test } from 'vitest'
import { coverReasonText, suggestedPacks } from './running-low.ts'

const packLevels = [
  { name: 'strip', baseUnits: 10 },
  { name: 'box', baseUnits: 100 },
]

test.each([
  ['as it was delivered', { packLevel: 'strip', baseUnits: 10, packs: 12 }, { packLevel: 'strip', packs: 12 }],
  [
    'in the largest pack what comes in none',
    { packLevel: 'tablet', baseUnits: 1, packs: 101 },
    { packLevel: 'box', packs: 2 },
  ],
])('what runs low is ordered %s', (_, order, packs) => expect(suggestedPacks({ order, packLevels })).toEqual(packs))

test.each([
  [{ kind: 'reorderLevel', baseUnits: 5 }, 3, 'Below its reorder level'],
  [{ kind: 'coverTarget', days: 14 }, null, 'Below its reorder level'],
  [{ kind: 'coverTarget', days: 14 }, 1, '1 day of cover'],
  [{ kind: 'coverTarget', days: 14 }, 0, '0 days of cover'],
] as const)('a target of %j with %s days left: %s', (target, daysOfCover, text) =>
  expect(coverReasonText({ target, daysOfCover })).toBe(text),
)
