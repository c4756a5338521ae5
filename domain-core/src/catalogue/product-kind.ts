import type { CountryPack, ProductKind } from '@corvessa/country-pack-ghana'

/** The kind of a product. Without one, or with one that this country doesn't know, it is the default kind. */
export const productKindOf = (
  { productKinds, defaultProductKind }: Pick<CountryPack, 'productKinds' | 'defaultProductKind'>,
  kind: string | null | undefined,
): ProductKind => {
  const found =
    productKinds.find(({ key }) => key === kind) ?? productKinds.find(({ key }) => key === defaultProductKind)
  if (!found)
    throw new Error(`The Country Pack's default Product kind "${defaultProductKind}" is not one of its kinds.`)
  return found
}
