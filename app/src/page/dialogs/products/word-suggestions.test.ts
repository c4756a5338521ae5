import { expect, test } from 'vitest'
import { wordSuggestions } from './word-suggestions.ts'

test.each([
  ['Tabs', ['tablet']],
  ['sachets', ['+ sachet']],
  ['str', ['strip', 'test strip', '+ str']],
  [' test  strips ', ['test strip']],
  ['', ['tablet', 'capsule', 'strip', 'box', 'bottle']],
])('for "%s" there are %j', (typed, offered) => {
  const known = ['tablet', 'capsule', 'strip', 'box', 'bottle', 'test strip']
  expect(wordSuggestions(known, typed).map(({ word, isNew }) => (isNew ? `+ ${word}` : word))).toEqual(offered)
})
