import { expect, test } from 'vitest'
import { dayRange, optionalText, pageSize, readChoice, TILL_SESSION_RESULTS, textWords } from './lists.ts'

const refusal = (sentence: string) => expect.objectContaining({ code: 'invalidFilter', message: sentence })

test('a choice that is left out takes its default, and an unknown one is refused', () => {
  const read = (value: unknown) => readChoice(TILL_SESSION_RESULTS, value, 'open', 'result of a Till Session')
  expect([read(null), read(undefined), read('short')]).toEqual(['open', 'open', 'short'])
  for (const value of ['toString', '', 0, ['short']]) {
    expect(() => read(value)).toThrow(refusal('No such result of a Till Session.'))
  }
})

test.each([
  [20, 20],
  [1000, 200],
  [0, 50],
  [-5, 50],
  [2.5, 50],
  ['20', 50],
  [undefined, 50],
])('a page asked for with %j rows has %i', (limit, rows) => {
  expect(pageSize(limit)).toBe(rows)
})

test('days become the instants from the first one to the end of the last', () => {
  const lagos = { from: '2024-01-01', to: '2024-01-01' }
  expect(dayRange(lagos, 'Africa/Lagos')).toEqual({ from: 1704063600000, before: 1704063600000 + 86_400_000 })
  expect(dayRange({ from: '', to: null }, 'Africa/Accra')).toEqual({ from: null, before: null })
  expect(dayRange({ to: '9999-12-31' }, 'Africa/Accra').before).toBe(253402300800000)
  expect(() => dayRange({ to: '2024-02-30' }, 'Africa/Accra')).toThrow(
    refusal('To is a calendar date, written YYYY-MM-DD.'),
  )
  expect(() => optionalText(7, 'The search')).toThrow(refusal('The search is text.'))
})

test.each([
  ['Para-cetamol 500mg', ['para', 'cetamol', '500mg']],
  ['  ', []],
  ['Ɛkɔm 80/480', ['ɛkɔm', '80', '480']],
  [500, []],
])('the words of %j', (text, words) => {
  expect(textWords(text)).toEqual(words)
})
