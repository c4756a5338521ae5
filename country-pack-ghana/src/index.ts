export type * from './catalogue-copy.ts'
export type * from './country-pack.ts'
export { ghanaCountryPack, ghanaProductKinds } from './ghana.ts'
export { ghanaCatalogueFixture } from './starter-catalogue.ts'
