import { expect, test } from 'vitest'
import { ghanaCatalogueFixture, ghanaCountryPack as pack } from './index.ts'

const products = new Map(ghanaCatalogueFixture.products.map(product => [product.productId, product]))

test('the sale screen starts with products that anyone may sell', () => {
  for (const productId of pack.starterTiles) {
    expect(products.get(productId)).toMatchObject({ controlled: false, precursor: false })
  }
})

const groupKeys = pack.starterProductGroups.map(group => group.key)
const levelUnits = (levels: readonly { baseUnits: number }[]) => levels.map(level => level.baseUnits)

test('the starter catalogue agrees with the pack, and no two products share an id or a barcode', () => {
  expect(products.size).toBe(46)
  const gtins = new Set<string>()
  for (const product of products.values()) {
    expect([...pack.medicineClasses, null]).toContain(product.medicineClass)
    expect(pack.taxCategories).toContain(product.taxCategory)
    expect([...groupKeys, undefined]).toContain(product.starterGroup)
    expect(levelUnits(product.packLevels).every(units => Number.isInteger(units) && units > 0)).toBe(true)
    for (const { gtin, packLevel } of product.barcodes) {
      expect(product.packLevels.map(level => level.name)).toContain(packLevel)
      gtins.add(gtin.padStart(14, '0'))
    }
  }
  expect(gtins.size).toBe(63)
  expect([...gtins].filter(gtin => !hasCheckDigit(gtin))).toEqual([])
})

/** Whether the check digit fits: the fourteen digits, weighed 3, 1, 3, … from the left, add up to a multiple of ten. */
const hasCheckDigit = (gtin: string): boolean =>
  [...gtin].reduce((sum, digit, place) => sum + Number(digit) * (place % 2 === 0 ? 3 : 1), 0) % 10 === 0
