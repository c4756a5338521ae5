import { expect, test } from 'vitest'
import { CURRENCY } from '../formats/country.ts'
import { itemsThatFit } from './fitting-row.ts'
import { keypadEdit } from './keypad-edit.ts'
import { pinDigits, pinWithKey } from './pin.ts'

test('a PIN keeps its first six digits', () => {
  expect([...'1234567'].reduce(pinWithKey, '')).toBe('123456')
  expect(pinDigits('PIN 12-34 567')).toBe('123456')
  expect([pinWithKey('12', 'Backspace'), pinWithKey('12', 'a'), pinWithKey('', 'Backspace')]).toEqual(['1', '12', ''])
})

test.each([
  [['.', '5', '.', '0', '9'], '0.50'],
  [['1', '2', 'Backspace', 'Enter', '0'], '10'],
  [[...'1234567890123'], '123456789012'],
])('the number keys %s make %s', (keys, text) => {
  expect(keys.reduce((typed, key) => keypadEdit(typed, key, CURRENCY), '')).toBe(text)
})

test('an amount of whole cedis takes no point', () => {
  expect(keypadEdit('12', '.', CURRENCY, true)).toBe('12')
})

test.each([
  [324, 3],
  [323, 2],
  [262, 2],
  [261, 1],
  [40, 0],
])('a row of %i pixels holds %i of three items', (room, count) => {
  expect(itemsThatFit({ room, more: 50, gap: 2, items: [100, 108, 112] })).toBe(count)
})
