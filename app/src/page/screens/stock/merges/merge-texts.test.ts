import { expect, test } from 'vitest'
import { countedInText, keptLevelText, stockText } from './merge-texts.ts'

const local = { productId: 'ors', name: 'ORS', strength: null, form: null, baseUnit: 'suppository', packLevels: [] }

test.each([
  [0, '0 suppositories in stock'],
  [1, '1 suppository in stock'],
  [1200, '1,200 suppositories in stock'],
])('a stock of %i is said as "%s"', (quantity, text) => {
  expect(stockText({ stockItemId: 'a', local, product: local, via: 'product', quantity, keptLevels: [] })).toBe(text)
})

test.each([
  [null, 'Still sells box of 24 suppositories'],
  [1, "Still sells box of 24 suppositories. The catalogue's box holds 1 suppository."],
  [20, "Still sells box of 24 suppositories. The catalogue's box holds 20 suppositories."],
])('where the catalogue has a box of %s, it says "%s"', (catalogueBaseUnits, text) => {
  expect(keptLevelText({ name: 'box', baseUnits: 24, catalogueBaseUnits }, 'suppository')).toBe(text)
})

test('units are counted as everywhere else', () => {
  expect(countedInText(local)).toBe('Counted in suppositories')
  expect(countedInText({ ...local, form: 'powder', baseUnit: 'box' })).toBe('powder, counted in boxes')
})
