import { expect, test } from 'vitest'
import { dutyLengthText } from './duty-summary.tsx'

test.each([
  [-5, '0 min'],
  [59.9, '59 min'],
  [65, '1 h 05 min'],
  [600, '10 h 00 min'],
])('a duty of %d minutes', (minutes, text) => {
  expect(dutyLengthText(0, minutes * 60_000)).toBe(text)
})
