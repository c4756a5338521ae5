import { expect, test } from 'vitest'
import { CURRENCY } from '../../kit/formats/country.ts'
import { checkTillCount, countedOf, emptyCashCount } from './cash-count.ts'

const counting = (typed: Record<number, string>, coinsText = '') => {
  const { notes } = emptyCashCount(CURRENCY)
  const form = { notes: notes.map(({ note }) => ({ note, text: typed[note] ?? '' })), coinsText }
  return { byNote: true, form, total: '' }
}
const totalled = (total: string) => ({ ...counting({}), byNote: false, total })

test('notes and coins add up to what the till is closed with, highest notes first', () => {
  expect(countedOf(counting({ 500: '2', 20000: '3', 100: '0' }, '12.50'), CURRENCY)).toEqual({
    countedCash: 62_250,
    count: {
      notes: [
        { note: 20000, count: 3 },
        { note: 500, count: 2 },
      ],
      coins: 1250,
    },
  })
})

test.each([
  ['nothing', counting({}), 'Count the cash in the drawer first. Type 0 if it’s empty.', 20000],
  ['a zero', counting({ 100: '0' }), null, null],
  ['no coins', counting({}, '0'), null, null],
  ['a part of a pesewa', counting({ 100: '4' }, '12.505'), 'The coins aren’t an amount, like 12.50.', 'coins'],
  [
    'more notes than there are',
    counting({ 500: '9'.repeat(20) }),
    'The count of GHS 5 notes isn’t a whole number.',
    500,
  ],
  ['a barcode', counting({ 500: '5449000000996' }), 'That was a barcode, not a count. Count the drawer.', 500],
  ['no total', totalled(''), 'Type the cash in the drawer, like 512.50.', 'total'],
  ['an empty drawer', totalled('0'), null, null],
  ['a scanned total', totalled('5449000000996'), 'That was a barcode, not a count. Count the drawer.', 'total'],
])('a count of %s', (_, count, text, box) => {
  expect(checkTillCount(count, CURRENCY)).toEqual(text && { text, box })
})
