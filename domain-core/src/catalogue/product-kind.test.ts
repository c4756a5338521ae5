import { ghanaCountryPack } from '@corvessa/country-pack-ghana'
import { expect, test } from 'vitest'
import { productKindOf } from './product-kind.ts'

test('a product without a known kind is a medicine', () => {
  const names = [null, 'vitamin', 'medicine', 'cosmetic'].map(kind => productKindOf(ghanaCountryPack, kind).name)
  expect(names).toEqual(['Medicine', 'Medicine', 'Medicine', 'Cosmetic'])
})

test('a pack without its own default kind is a fault', () => {
  expect(() => productKindOf({ productKinds: [], defaultProductKind: 'medicine' }, 'cosmetic')).toThrow(
    `The Country Pack's default Product kind "medicine" is not one of its kinds.`,
  )
})
