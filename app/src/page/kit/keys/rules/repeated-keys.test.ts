import { expect, test } from 'vitest'
import { newPress, otherPressedSince } from '../presses.ts'
import { counts } from './repeated-keys.ts'

/** The presses, each with its moment in milliseconds and what it would do, "!" after a warning; "shown" is when that came up. */
const PRESSES: [presses: string, shown: number, counts: boolean][] = [
  ['Enter 0 save', 0, true],
  // Nobody has read yet what the first one brought up.
  ['Enter 0 save, Enter 100 open', 20, false],
  ['Enter 0 save, Enter 100 open, Enter 450 open', 20, false],
  ['Enter 0 save, Enter 100 open, Enter 600 open', 20, true],
  // It came up late: pressed while nothing had come of it, or just then.
  ['Enter 0 save, Enter 700 open', 900, false],
  ['Enter 0 save, Enter 1200 open', 900, false],
  ['Enter 0 save, Enter 1400 open', 900, true],
  // What still means the same counts as often as it is pressed.
  ['Enter 0 add, Enter 100 add, Enter 200 add', 0, true],
  ['Enter 0 add, Enter 100 add, Enter 200 open', 0, false],
  ['Enter 0 pay, Enter 450 pay!', 0, false],
  ['Enter 0 pay, Enter 1050 pay!', 0, true],
  ['Enter 0 pay!, Enter 450 next', 0, true],
  // Steps that are known by heart need no reading, but a pause between the presses.
  ['Enter 0 step1, Enter 300 step2', 900, false],
  ['Enter 0 step1, Enter 450 step2', 900, true],
  ['Enter 0 row, Enter 450 step1', 900, false],
  ['Enter 0 step1, Enter 450 row', 900, false],
  // Who types ahead presses one key after another.
  ['Enter 0 save, 5 100 open, Enter 200 open', 20, true],
  ['F2 0 pay, Enter 100 confirm', 20, true],
  // A function key that is pressed twice prints one paper, however long that took.
  ['F7 0 print, F7 400 print', 0, false],
  ['F7 0 print, F7 450 print', 0, true],
]

let begun = 0

test.each(PRESSES)('of %s, with the last shown at %i ms, the last counts: %s', (presses, shown, last) => {
  begun += 10_000
  newPress('Tab', begun - 1000)
  const typed = presses.split(', ').map(press => {
    const [key = '', at, meaning] = press.split(' ')
    return { press: newPress(key, begun + Number(at)), meaning }
  })
  const counted = typed.map(({ press, meaning = '' }) =>
    counts(
      press,
      meaning.startsWith('step') ? meaning : { text: meaning, ...(meaning.endsWith('!') && { warns: '!' }) },
      begun + shown,
    ),
  )
  expect(counted.at(-1)).toBe(last)
})

test('whoever only presses the same key again has not moved on', () => {
  begun += 10_000
  const shownAt = begun + 20
  newPress('m', begun)
  for (const at of [100, 220]) newPress('Enter', begun + at)
  expect(otherPressedSince(shownAt)).toBe(false)
  newPress('ArrowDown', begun + 300)
  newPress('Enter', begun + 400)
  expect(otherPressedSince(shownAt)).toBe(true)
})
