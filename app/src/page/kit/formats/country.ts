/** The page holds the same country pack as the writer, so an amount, a day or a medicine's class is the same on both. */
import { ghanaCountryPack } from '@corvessa/country-pack-ghana'
import { medicineAttributesOf, productKindOf } from '@corvessa/domain-core/rules'

export const CURRENCY = ghanaCountryPack.currency
/** Screens show days and times in the pharmacy's time zone, whatever the PC is set to. */
export const TIME_ZONE = ghanaCountryPack.timeZone
export const MEDICINE_CLASSES = ghanaCountryPack.medicineClasses
export const MEDICINE_RULES = ghanaCountryPack.medicineRules
export const TAX_CATEGORIES = ghanaCountryPack.taxCategories
export const LEVIES = ghanaCountryPack.tax.levies
export const PRODUCT_KINDS = ghanaCountryPack.productKinds
export const DEFAULT_PRODUCT_KIND = ghanaCountryPack.defaultProductKind

type Medicine = Parameters<typeof medicineAttributesOf>[1]

export const kindOfProduct = ({ kind }: Pick<Medicine, 'kind'>) => productKindOf(ghanaCountryPack, kind)
export const productTakesClass = (product: Pick<Medicine, 'kind'>) => kindOfProduct(product).takesMedicineClass
export const productMedicineAttributes = (product: Medicine) => medicineAttributesOf(ghanaCountryPack, product)
