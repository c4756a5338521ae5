import { expect, test } from 'vitest'
import { isPressedTwice, noteKey } from './double-presses.ts'

const SHOWN_AT = 20

/** The keys, each with the moment of its press in milliseconds. */
const PRESSES: [presses: string, answers: boolean][] = [
  ['Enter 900', true],
  ['Enter 0, Enter 100', false],
  ['Enter 0, Enter 100, Enter 200, Enter 300, Enter 450, Enter 800', false],
  ['Enter 0, Enter 100, Enter 600', true],
  ['Enter 0, 5 100, Enter 200', true],
]

let begun = 0

test.each(PRESSES)('of %s, the last is an answer to what was shown at 20 ms: %s', (presses, answers) => {
  begun += 10_000
  const keys = presses.split(', ').map(press => {
    const [key, at] = press.split(' ')
    return { key, timeStamp: begun + Number(at) } as KeyboardEvent
  })
  for (const key of keys) noteKey(key)
  expect(isPressedTwice(keys.at(-1)!, begun + SHOWN_AT)).toBe(!answers)
})
