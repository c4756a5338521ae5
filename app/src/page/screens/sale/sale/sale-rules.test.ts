import { expect, test } from 'vitest'
import { scanInto } from '../../../kit/formats/barcode.ts'
import { addBasketLine, type Basket, oversoldItems, type SaleStockRecord, type SoldItem } from './basket/basket.ts'
import { lineDiscountOf, newLinePrice, pricePreviewText } from './basket/line-price.ts'
import { askedCandidate, parseBasketInput, quantityOf } from './finder/search-text.ts'

const barcode = '6031000000015'

test.each([
  ['  4   cough  syrup ', { kind: 'search', quantity: 4, text: 'cough syrup' }],
  ['12 3456', { kind: 'search', quantity: 12, text: '3456' }],
  ['10000 x', { kind: 'search', quantity: 1, text: '10000 x' }],
  ['0 aspirin', { kind: 'search', quantity: 1, text: '0 aspirin' }],
  [`2 ${barcode}`, { kind: 'scan', quantity: 2, gtin: barcode }],
  [`2${barcode}`, { kind: 'scan', quantity: 2, gtin: barcode }],
  [`500${barcode}`, { kind: 'scan', quantity: 500, gtin: barcode }],
  [`20000${barcode}`, { kind: 'search', quantity: 1, text: `20000${barcode}` }],
  ['1012345670', { kind: 'scan', quantity: 10, gtin: '12345670' }],
  ['6031000000016', { kind: 'search', quantity: 1, text: '6031000000016' }],
  [`parcetmol${barcode}`, { kind: 'scan', quantity: 1, gtin: barcode }],
  ['vitamin 12345670', { kind: 'search', quantity: 1, text: 'vitamin 12345670' }],
  [' ', { kind: 'blank' }],
])('"%s" in the search box', (text, read) => {
  expect(parseBasketInput(text)).toEqual(read)
})

test.each([
  ['7 seas', 1],
  ['7 7 seas', 7],
  ['2 seas', 2],
])('"%s" is %i of 7 Seas', (text, quantity) => {
  const input = parseBasketInput(text)
  expect(input.kind === 'search' && quantityOf(input, { name: '7 Seas', strength: null } as never)).toBe(quantity)
})

test.each([
  ['amo', null],
  ['3', 3],
  ['12 ', 12],
])('a scan behind "%s" is that scan', (before, count) => {
  expect(scanInto(before + barcode, barcode)).toEqual({ count, gtin: barcode })
})

test.each([
  ['', 1],
  ['amo', 1],
  ['2*', 2],
  [' 2 * ', 2],
  ['2x', 0],
  ['20000', 0],
  ['2 amo', 0],
])('with "%s" before it, %i of the scanned pack are sold', (before, quantity) => {
  expect(parseBasketInput(before + barcode, barcode)).toEqual({ kind: 'scan', quantity, gtin: barcode })
})

test.each([
  ['percent', '15', 1050, 893],
  ['percent', '64.4', 125, 45],
  ['percent', '100', 1050, 0],
  ['percent', '0', 1050, null],
  ['percent', '100.5', 1050, null],
  ['percent', '1.234', 1050, null],
  ['price', '12.', 1050, 1200],
  ['price', '10.50', 1050, null],
] as const)('by %s, "%s" on a list price of %i gives %s', (by, text, listPrice, price) => {
  expect(newLinePrice(listPrice, { by, text })).toBe(price)
})

test('a changed price says what it does to the line, also when it goes up or from nothing', () => {
  const said = (listPrice: number, price: number) =>
    pricePreviewText(lineDiscountOf(listPrice, price, 3), price, 'strip')
  expect([said(1000, 875), said(1000, 1100), said(0, 100)]).toEqual([
    'GHS 8.75 a strip, GHS 3.75 off the line (12.5%)',
    'GHS 11.00 a strip, GHS 3.00 more on the line (10%)',
    'GHS 1.00 a strip, GHS 3.00 more on the line',
  ])
})

const pack = (packLevel: string, baseUnitsPerPack: number) =>
  ({ stockItemId: 'zinc', packLevel, baseUnitsPerPack }) as SoldItem

test('the packs of one stock item count together against what is on record, once it was counted', () => {
  let basket: Basket = addBasketLine([], pack('box', 10), 'scan', 2)
  basket = addBasketLine(basket, pack('strip', 1), 'typed', 4)
  basket = addBasketLine(basket, pack('strip', 1), 'tapped')
  expect(basket).toMatchObject([{ quantity: 2 }, { quantity: 5, entered: 'typed' }])
  const onRecord = (sellableQuantity: number, counted = true) =>
    new Map([['zinc', { sellableQuantity, counted } as SaleStockRecord]])
  expect([onRecord(24), onRecord(25), onRecord(0, false)].map(stock => oversoldItems(basket, stock).size)).toEqual([
    1, 0, 0,
  ])
})

test('only what the pharmacy does not stock is noted as asked for', () => {
  const product = (stockItem: object | null) => ({ productId: 'p', name: 'Zinc', strength: '20mg', stockItem }) as never
  const asked = (text: string, ...matches: never[]) => askedCandidate(parseBasketInput(text), matches, 0)
  expect(asked('200 zinc', product(null))).toEqual({ word: 'Zinc 20mg', count: 99, productId: 'p' })
  expect(asked('zinc', product({}))).toBeNull()
  expect(asked('zync')).toEqual({ word: 'zync', count: 1, productId: null })
  expect(asked('603100')).toBeNull()
})
