import { expect, test } from 'vitest'
import { normalizeGtin } from './gtin.ts'
import { countedUnit, normalisedText, rankedWords, searchWords, standardLevelNames, standardWord } from './words.ts'

test.each([
  [' Boxes ', 'box'],
  ['TABS', 'tablet'],
  ['pack of 6', 'pack of 6'],
  ['blue  Pouches', 'blue pouch'],
  ['ampules', 'ampoule'],
  ['pre-filled syringes', 'pre-filled syringe'],
  ['pessaries', 'pessary'],
  ['  ', ''],
])('%j is written %j', (text, standard) => {
  expect(standardWord(text)).toBe(standard)
})

test('level names are brought to standard spelling unless two would be one', () => {
  expect(standardLevelNames(['Strips', 'Boxes'])).toEqual(['strip', 'box'])
  expect(standardLevelNames(['Box', 'boxes', 'Strips'])).toEqual(['Box', 'boxes', 'Strips'])
})

test.each([
  ['Amoxicillin 0.5g', 'amoxicillin 500 mg'],
  ['2.50ml', '2.5 ml'],
  ['5mg/5ml', '5 mg / 5 ml'],
  ['Syr.', 'syrup'],
  ['1,000mg', '1000 mg'],
  ['1,25 %', '1 25 %'],
  ['0.1 mcg', '0.1 mcg'],
  ['50 µg', '50 mcg'],
  ['Vitamin B12, 1L', 'vitamin b 12 1000 ml'],
  ['v1.2.', 'v 1.2'],
])('%j is compared as %j', (text, compared) => {
  expect(normalisedText(text)).toBe(compared)
})

test.each([
  ['box', 2, 'boxes'],
  ['bottle', 3, 'bottles'],
  ['ml', 5, 'ml'],
  ['tablets', 5, 'tablets'],
  ['Drops', 1, 'drop'],
  ['drops', 2, 'drops'],
  ['pessary', 2, 'pessaries'],
  ['tray', 2, 'trays'],
  ['glass', 2, 'glasses'],
  ['patch', 1, 'patch'],
  ['Box of 24 sachets', 2, 'Boxes of 24 sachets'],
])('%j for %i is %j', (unit, count, word) => {
  expect(countedUnit(unit, count)).toBe(word)
})

test('what someone types is cut as the names of products are', () => {
  expect(searchWords("St. John's-wort (0.3%)")).toEqual(['st.', "john's", 'wort', '0.3%'])
  expect(searchWords(' +/ ')).toEqual([])
})

test('the most used words come first, spellings taken together', () => {
  const uses: [string, number][] = [
    ['strip', 2],
    ['Boxes', 1],
    ['', 9],
    ['vial', 2],
    ['box', 2],
  ]
  expect(rankedWords(uses)).toEqual(['box', 'strip', 'vial'])
  expect(rankedWords(uses, 1)).toEqual(['box'])
})

test.each([
  ['6031000000015', '06031000000015'],
  ['036000291452', '00036000291452'],
  ['96385074', '00000096385074'],
  ['16031000000012', '16031000000012'],
  ['6031000000016', null],
  [' 6031000000015', null],
  ['6031000000015\n', null],
  ['360002914', null],
])('the barcode %j is %j', (text, gtin) => {
  expect(normalizeGtin(text)).toBe(gtin)
})
