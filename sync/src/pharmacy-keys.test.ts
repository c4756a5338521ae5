/*
 * Checks how key lists merge, and what the merged list then lets a PC do. The table runs
 * `mergeKeys` on one held key, the next tests go through `PharmacyKeys`, and the last covers time
 * keys. `key` builds an unretired PC of pharmacy `p`, and the fixed clock makes the retirement
 * times predictable.
 */
import { expect, test } from 'vitest'
import { type DeviceKey, mergeKeys, PharmacyKeys, withTimeKeys } from './pharmacy-keys.ts'

const key = (deviceId: string, change: Partial<DeviceKey> = {}): DeviceKey => ({
  deviceId,
  pharmacyId: 'p',
  publicKey: `key of ${deviceId}`,
  retiredAt: null,
  ...change,
})
const EARLY = '2026-01-01T00:00:00.000Z'
const LATE = '2026-05-01T00:00:00.000Z'
const NOW = '2026-09-01T00:00:00.000Z'
const now = () => Date.parse(NOW)

test.each<[string, DeviceKey[], number, DeviceKey[]]>([
  ['an older list', [key('b')], 4, [key('a', { retiredAt: LATE })]],
  ['another public key', [key('a', { publicKey: 'x' })], 5, [key('a', { retiredAt: LATE })]],
  ['an earlier retirement', [key('a', { retiredAt: EARLY })], 6, [key('a', { retiredAt: EARLY })]],
  [
    'a prefix that was unknown',
    [key('a', { receiptPrefix: 'AB' })],
    6,
    [key('a', { receiptPrefix: 'AB', retiredAt: LATE })],
  ],
  ['a new PC, twice', [key('b'), key('b', { publicKey: 'x' })], 6, [key('a', { retiredAt: LATE }), key('b')]],
])('the key list held, of version 5, after %s', (_, list, version, keys) => {
  // Version 4 is below 5, so that list is ignored whole, while an equal version still merges. The
  // key `x` can't replace the held one, and its null retirement can't lift LATE.
  expect(mergeKeys({ version: 5, keys: [key('a', { retiredAt: LATE })] }, list, version, NOW).keys).toEqual(keys)
})

test("a PC that the list no longer names is retired for good, but this PC's own never", () => {
  const keys = new PharmacyKeys({ pharmacyId: 'p', now, own: key('me') }, [key('a'), key('me')], 1)
  // The stranger is of another pharmacy and drops out, which leaves a list without `a`: it is
  // retired at NOW, while `own` is put back in.
  expect(keys.replace([key('stranger', { pharmacyId: 'x' })], 2)).toBe(true)
  expect([keys.mayProve('a'), keys.mayProve('me'), keys.mayProve('stranger')]).toEqual([false, true, false])
  // Naming `a` again keeps its retirement, so nothing is new, though the held version moves to 3.
  expect(keys.replace([key('a')], 3)).toBe(false)
  expect([keys.mayProve('a'), keys.proofs.keyOf('a')]).toEqual([false, null])
  expect(keys.entries.keyOf('a')).toMatchObject({ publicKey: 'key of a', retiredAt: now() })
})

test("a retirement without a time keeps the PC off the LAN, and its entries' signatures hold", () => {
  const keys = new PharmacyKeys({ pharmacyId: 'p', now }, [key('a', { retiredAt: 'some day' })])
  // `mayProve` looks at the raw text, which isn't null; only the parsed time becomes null.
  expect(keys.mayProve('a')).toBe(false)
  expect(keys.entries.keyOf('a')).toEqual({ pharmacyId: 'p', publicKey: 'key of a', retiredAt: null })
})

test('time keys are held once each, and the newest thousand of them', () => {
  const timeKeys = (from: number, to: number) =>
    Array.from({ length: to - from }, (_, at) => ({ kid: `k${from + at}`, publicKey: '' }))
  const held = withTimeKeys({ version: 0, keys: [] }, timeKeys(0, 1000))
  expect(withTimeKeys(held, timeKeys(5, 10))).toBe(held)
  // k999 is known and k1000 is new, so 1001 keys are cut to the last 1000 and k0 goes.
  expect(withTimeKeys(held, timeKeys(999, 1001)).timeKeys).toEqual(timeKeys(1, 1001))
})
