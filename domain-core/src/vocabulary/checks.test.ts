import { expect, test } from 'vitest'
import {
  attestedTimeOf,
  holdsUnsafe,
  isWholeNumber,
  malformedText,
  refuseControlCharacters,
  trimmedOrNull,
} from './checks.ts'
import { DomainError } from './refusal.ts'

test.each([
  [0, true],
  [2 ** 53 - 1, true],
  [2 ** 53, false],
  [1.5, false],
  [-1, false],
  [Number.NaN, false],
  ['5', false],
])('%s is a whole number of 0 or more: %s', (value, expected) => {
  expect(isWholeNumber(value, 0)).toBe(expected)
})

test('a text of blanks is no text', () => {
  expect([trimmedOrNull('  '), trimmedOrNull(' a b '), trimmedOrNull(undefined)]).toEqual([null, 'a b', null])
})

const deeplyNested = (innermost: string): unknown => {
  let value: unknown = innermost
  for (let depth = 0; depth < 100_000; depth++) value = [value]
  return value
}

test.each([
  ['tab, line feed and carriage return', '\t\n\r', false],
  ['the first control character', '\0', true],
  ['the last one below the blank', 'a\x1f', true],
  ['delete', '\x7f', true],
  ['one of the second set', '\x85', false],
  ['a key', { name: 'x', 'a\x01': 1 }, true],
  ['deep inside a list', [[{ a: [[['\x01']]] }]], true],
  ['lists in lists without end', deeplyNested('a'), true],
  ['numbers, yes or no and nothing', [1, true, null, { a: 2 }], false],
])('control characters: %s', (_what, value, expected) => {
  expect(holdsUnsafe(value)).toBe(expected)
})

test('a payload with a control character is refused whole', () => {
  expect(() => refuseControlCharacters({ name: 'a\x02' })).toThrow(DomainError)
  expect(() => refuseControlCharacters({ name: 'a' })).not.toThrow()
})

const entry = { id: 'a', pharmacyId: 'b', deviceId: 'c', type: 'd', signature: 'e+/=', payload: { note: 'two words' } }

test.each([
  [{}, false],
  [{ signature: 'a b' }, true],
  [{ id: '' }, true],
  [{ deviceId: 7 }, true],
  [{ type: 'sale\n' }, true],
  [{ pharmacyId: 'é' }, true],
  [{ payload: ['\0'] }, true],
])('an entry with %j is malformed: %s', (change, expected) => {
  expect(malformedText({ ...entry, ...change })).toBe(expected)
})

const minutes = 60_000

test.each([
  ['a clock 20 minutes ahead counts 10', 20 * minutes, 'proven', 10 * minutes],
  ['a clock behind stands', -5 * minutes, 'proven', -5 * minutes],
  ['an unproven proof attests nothing', 0, 'unproven', null],
  ['no proof attests nothing, whatever the keys say', 0, 'none', null],
])('%s', (_what, correctedTime, timeProof, expected) => {
  const timeProofs = { provenTime: (proof: string) => (proof === 'unproven' ? null : 0) }
  expect(attestedTimeOf({ correctedTime, timeProof }, timeProofs)).toBe(expected)
  expect(attestedTimeOf({ correctedTime, timeProof }, null)).toBeNull()
})
