import { ghanaCountryPack } from '@corvessa/country-pack-ghana'
import { expect, test } from 'vitest'
import { backOutTax, lineTaxOf, returnedTax, taxMatchesLine } from './tax-back-out.ts'

const { levies } = ghanaCountryPack.tax
const amounts = (tax: { levies: readonly { amount: number }[] }) => tax.levies.map(({ amount }) => amount)

test.each([
  [1200, [150, 25, 25]],
  [100, [13, 2, 2]],
  [32, [4, 1, 0]],
  [2800, [350, 59, 58]],
  [3, [1, 0, 0]],
  [1, [0, 0, 0]],
  [0, [0, 0, 0]],
  [Number.MAX_SAFE_INTEGER, [1_125_899_906_842_624, 187_649_984_473_771, 187_649_984_473_770]],
])('of %i, VAT, NHIL and GETFund are %j', (gross, expected) => {
  const tax = lineTaxOf(gross, 'standard', ghanaCountryPack)
  expect(amounts(tax)).toEqual(expected)
  expect(taxMatchesLine(tax, gross)).toBe(true)
})

test('levies without a rate take nothing', () => {
  expect(backOutTax(500, [{ code: 'vat', rate: 0 }])).toEqual([{ code: 'vat', rate: 0, amount: 0 }])
})

test('a product without a category that the country lists is taxed, and an exempt one is not', () => {
  expect(lineTaxOf(1200, 'exemptPharmaceutical', ghanaCountryPack)).toEqual({
    category: 'exemptPharmaceutical',
    unconfirmed: false,
    levies: [],
  })
  for (const category of [null, 'of another country']) {
    const tax = lineTaxOf(1200, category, ghanaCountryPack)
    expect(tax).toMatchObject({ category: 'standard', unconfirmed: true })
    expect(amounts(tax)).toEqual([150, 25, 25])
  }
})

test('however a line comes back, its returns take the whole tax that it held', () => {
  const tax = lineTaxOf(2800, 'standard', ghanaCountryPack)
  const back = (returnedBefore: number, returnedNow: number) =>
    amounts(returnedTax(tax, { sold: 3, returnedBefore, returnedNow }))
  expect([back(0, 1), back(1, 2), back(0, 3), back(3, 1)]).toEqual([
    [116, 19, 19],
    [234, 40, 39],
    [350, 59, 58],
    [0, 0, 0],
  ])
})

test.each([
  ['an amount one off', 1200, [{ ...levies[0]!, amount: 151 }]],
  ['a levy twice', 0, [levies[0]!, levies[0]!].map(levy => ({ ...levy, amount: 0 }))],
  ['a rate below zero', 0, [{ code: 'vat', rate: -1, amount: 0 }]],
  ['more than the whole', 0, [{ code: 'vat', rate: 10_001, amount: 0 }]],
  ['a total that is none', -5, []],
])('tax with %s does not match its line', (_, total, made) => {
  expect(taxMatchesLine({ category: 'standard', unconfirmed: false, levies: made }, total)).toBe(false)
})
