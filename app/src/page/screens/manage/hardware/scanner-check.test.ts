/*
 * Feeds timed key presses through the scanner check and compares the final verdict. Each row gives
 * the keys, the gap between them in milliseconds and the key that ends them, or null for none.
 */
import { expect, test } from 'vitest'
import { SCANNER_CHECK_START, scannerCheckIdle, scannerCheckStep } from './scanner-check.ts'

const PACK = '5012345678900'

test.each([
  ['a scanner with Enter', PACK, 20, 'Enter', { kind: 'ok', text: PACK }],
  ['something that is no pack', 'https://a', 20, 'Enter', { kind: 'notPack', text: 'https://a' }],
  ['a wrong check digit', '5012345678901', 20, 'Enter', { kind: 'notPack', text: '5012345678901' }],
  ['a scanner with Tab', PACK, 20, 'Tab', { kind: 'tab', text: PACK }],
  ['a scanner with nothing', PACK, 20, null, { kind: 'noEnter', text: PACK }],
  ['seven quick keys', PACK.slice(0, 7), 20, null, { kind: 'waiting' }],
  ['a person', PACK, 120, null, { kind: 'waiting' }],
  ['a person who leaves with Tab', PACK, 120, 'Tab', { kind: 'waiting' }],
  ['a person who thinks between two keys', '12', 1000, 'Enter', { kind: 'notPack', text: '2' }],
])('the check of %s', (_, keys, everyMs, end, verdict) => {
  let check = SCANNER_CHECK_START
  let now = 1000
  // Shift comes first to show that a named key adds nothing to the text.
  for (const key of ['Shift', ...keys]) {
    now += everyMs
    check = scannerCheckStep(check, key, now)
  }
  if (end) check = scannerCheckStep(check, end, now + everyMs)
  // Runs for every row, but changes only a burst still without a verdict, as a verdict empties
  // `times`.
  expect(scannerCheckIdle(check).verdict).toEqual(verdict)
})
