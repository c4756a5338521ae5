/*
 * Checks `freshnessOf` against a table of cases, each giving the PCs, the expected age of the
 * figures and the PCs that are behind, in order. Ages are written in minutes before a fixed `now`,
 * turned into instants by `pc` and back into minutes before comparing.
 */
import { expect, test } from 'vitest'
import { freshnessOf, type PcSync } from './freshness.ts'

const MINUTE = 60_000
const now = 1_000 * MINUTE
const pc = (deviceId: string, minutesAgo: number | null, since: number | null = null): PcSync => ({
  deviceId,
  lastSyncAt: minutesAgo === null ? null : now - minutesAgo * MINUTE,
  since: since === null ? null : now - since * MINUTE,
})

// Exactly 60 minutes isn't behind but 61 is, equal ages go by id, and a clock 10 minutes ahead
// gives 0, not -10.
test.each<[string, PcSync[], asOf: number | null, behind: [string, minutes: number | null][]]>([
  ['no PC', [], null, []],
  ['an hour ago to the minute', [pc('a', 60), pc('b', 0)], 60, []],
  [
    'a little more',
    [pc('b', 61), pc('a', 61), pc('c', 70)],
    70,
    [
      ['c', 70],
      ['a', 61],
      ['b', 61],
    ],
  ],
  [
    'a PC that never synced, since it was added',
    [pc('a', 61), pc('b', null, 5)],
    61,
    [
      ['a', 61],
      ['b', 5],
    ],
  ],
  [
    'a PC of which nobody knows',
    [pc('a', 90), pc('c', null), pc('b', null)],
    null,
    [
      ['b', null],
      ['c', null],
      ['a', 90],
    ],
  ],
  ['a PC whose clock is ahead', [pc('a', -10)], 0, []],
])('%s', (_, pcs, asOf, behind) => {
  const fresh = freshnessOf(pcs, now)
  expect(fresh.asOf === null ? null : (now - fresh.asOf) / MINUTE).toBe(asOf)
  expect(fresh.behind.map(one => [one.deviceId, one.behindMs === null ? null : one.behindMs / MINUTE])).toEqual(behind)
})
