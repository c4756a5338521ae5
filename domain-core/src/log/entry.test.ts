import { describe, expect, test } from 'vitest'
import { type HeldOrders, orderOf } from './append.ts'
import { canonicalJson, utf8Length, writeOutAhead } from './canonical-json.ts'
import { orderAt, replayPosition } from './position.ts'

describe('the text that is hashed', () => {
  test.each<[unknown, string]>([
    [{ b: 1, a: [true, null], c: undefined }, '{"a":[true,null],"b":1}'],
    [{ 10: 'ten', 9: 'nine', a: 1, B: 2 }, '{"10":"ten","9":"nine","B":2,"a":1}'],
    [{ é: '\n\u0001"\\/é', '\ud800': null }, '{"é":"\\n\\u0001\\"\\\\/é","\\ud800":null}'],
    [[1e21, 1e-7, -0, Number.NaN, 2 ** 53 - 1, undefined], '[1e+21,1e-7,0,null,9007199254740991,null]'],
    [{ z: { b: 1, a: {} } }, '{"z":{"a":{},"b":1}}'],
  ])('%o', (value, text) => {
    expect(canonicalJson(value)).toBe(text)
  })

  test('is the same where a part was written out ahead, which nobody can change any more', () => {
    const line = writeOutAhead({ b: [{ d: 1, c: 2 }], a: 'x' })
    expect(canonicalJson({ lines: [line], by: 'y' })).toBe('{"by":"y","lines":[{"a":"x","b":[{"c":2,"d":1}]}]}')
    expect(() => Object.assign(line.b[0]!, { c: 3 })).toThrow()
  })

  test.each(['', 'abc', 'é', '₵', '😀a', '\ud800x', 'x\udc00'])('takes as many bytes as UTF-8 gives %o', text => {
    expect(utf8Length(text)).toBe(Buffer.byteLength(text))
  })
})

test.each([
  [0, '09007199254740992|d1|000000000001'],
  [-1, '09007199254740991|d1|000000000001'],
  [1_700_000_000_000, '09008899254740992|d1|000000000001'],
  [2 ** 53 - 1, '18014398509481983|d1|000000000001'],
  [-(2 ** 53 - 1), '00000000000000001|d1|000000000001'],
])('an entry of order %d stands at %s', (order, position) => {
  expect(replayPosition({ order, deviceId: 'd1', sequence: 1 })).toBe(position)
  expect(orderAt(position)).toBe(order)
})

const NOW = 1_000_000
const MINUTE = 60_000
const HOUR = 60 * MINUTE

test.each<[string, Partial<HeldOrders>, number]>([
  ['nothing held', {}, NOW],
  ['a later entry of a greater PC', { heldLast: { order: 1_200_000, deviceId: 'z' } }, 1_200_001],
  ['a later entry of a smaller PC', { heldLast: { order: 1_200_000, deviceId: 'a' } }, 1_200_000],
  ['an entry far ahead', { heldLast: { order: NOW + 10 * MINUTE, deviceId: 'z' } }, NOW + 5 * MINUTE],
  ['its own report, ahead', { reportedUpTo: NOW + 2 * HOUR }, NOW + 2 * HOUR + 1],
  ['its own report, days ahead', { reportedUpTo: NOW + 30 * HOUR }, NOW + 24 * HOUR],
  ['its own last entry, whatever the clock', { ownLast: 9_000_000_000 }, 9_000_000_000],
])('a new entry is ordered after %s', (_, held, order) => {
  expect(orderOf(NOW, 'm', { ownLast: null, heldLast: null, reportedUpTo: null, ...held })).toBe(order)
})
