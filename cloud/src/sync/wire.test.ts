/*
 * Checks that cutting a text and joining it again gives the same text, and that a broken or
 * oversized stream stays refused.
 */
import { expect, test } from 'vitest'
import { fragmentsOf, Reassembly } from './wire.ts'

// A cut at 16,000 would split the emoji, so the first piece stops at 15,999 and the second has 2 +
// 1 units.
test.each<[string, string, number[]]>([
  ['nothing', '', [0]],
  ['as much as fits', 'a'.repeat(16_000), [16_000]],
  ['one more', 'a'.repeat(16_001), [16_000, 1]],
  ['a character of two halves at the cut', `${'a'.repeat(15_999)}😀b`, [15_999, 3]],
  ['one that ends the text', `${'a'.repeat(15_998)}😀`, [16_000]],
])('a text is cut and put together again: %s', (_, text, lengths) => {
  const fragments = fragmentsOf(text)
  expect(fragments.map(fragment => fragment.length - 1)).toEqual(lengths)
  const reassembly = new Reassembly(text.length)
  // Through UTF-8 and back, which would garble half a character.
  const heard = fragments.map(fragment => reassembly.add(Buffer.from(fragment).toString()))
  expect(heard).toEqual([...fragments.slice(1).map(() => null), text])
})

test.each<[string, string[], string]>([
  ['no mark', ['+ab', 'c'], 'malformed'],
  ['an empty frame', [''], 'malformed'],
  ['more than agreed, however finely cut', ['+ab', '+', '+c', '.d'], 'tooLong'],
])('who breaks the rules is heard no more: %s', (_, frames, broken) => {
  const reassembly = new Reassembly(3)
  // The valid ".a" at the end must be refused too.
  for (const frame of [...frames, '.a']) expect(reassembly.add(frame)).toBeNull()
  expect(reassembly.broken).toBe(broken)
})
