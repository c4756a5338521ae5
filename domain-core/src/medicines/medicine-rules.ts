/**
 * What the country's rules ask for when a medicine is sold: whether the sale is put on record with its patient and
 * prescriber, whether the pharmacist on duty signs the line off, and whether a pharmacist must authorise the sale with their
 * PIN. The sale screen goes by the same rules as the records.
 *
 * The product's kind decides first: a kind that takes no medicine class needs nothing, whatever else is marked on the
 * product.
 */
import type { CountryPack, MedicineRules } from '@corvessa/country-pack-ghana'
import { productKindOf } from '../catalogue/product-kind.ts'

export const PATIENT_NAME_MAX = 80
export const PATIENT_PHONE_MAX = 20
export const PRESCRIBER_MAX = 80
export const PRESCRIPTION_REFERENCE_MAX = 40
export const REGISTRATION_NUMBER_MAX = 30
/** A pharmacist on duty confirms that they are still there this long after they started or last confirmed. */
export const DUTY_CONFIRM_AFTER_MS = 36_000_000
/** A registration with this many days left, or fewer, shows as running out. */
export const REGISTRATION_WARNING_DAYS = 30

export interface MedicineAttributes {
  /** Whether the product's kind takes a medicine class at all. */
  readonly takesClass: boolean
  readonly medicineClass: string | null
  /** From the Master Catalogue, or the pharmacy's own. */
  readonly source: 'catalogue' | 'local'
  readonly controlled: boolean
  readonly precursor: boolean
}

export type MedicineRecord = 'dispensing' | 'signOff'

export const medicineAttributesOf = (
  pack: Pick<CountryPack, 'productKinds' | 'defaultProductKind'>,
  product: Omit<MedicineAttributes, 'takesClass'> & { readonly kind?: string | null },
): MedicineAttributes => ({
  takesClass: productKindOf(pack, product.kind).takesMedicineClass,
  medicineClass: product.medicineClass,
  source: product.source,
  controlled: product.controlled,
  precursor: product.precursor,
})

/**
 * The class by whose rules a product sells. A catalogue product without a class sells as a prescription medicine, so that a
 * gap in the catalogue never records too little. One that the pharmacy added itself sells without a class as an ordinary
 * product.
 */
const sellsAs = (
  { takesClass, medicineClass, source }: MedicineAttributes,
  { unconfirmedSellsAs }: MedicineRules,
): string | null => {
  if (!takesClass) return null
  return medicineClass ?? (source === 'catalogue' ? unconfirmedSellsAs : null)
}

export const medicineRecordOf = (attributes: MedicineAttributes, rules: MedicineRules): MedicineRecord | null => {
  if (!attributes.takesClass) return null
  if (attributes.controlled) return 'dispensing'
  const medicineClass = sellsAs(attributes, rules)
  const record = medicineClass !== null && Object.hasOwn(rules.records, medicineClass) && rules.records[medicineClass]
  return record && record !== 'none' ? record : null
}

export const needsPharmacist = (
  attributes: MedicineAttributes,
  rules: MedicineRules,
  requirePharmacistForClassA: boolean,
): boolean =>
  attributes.takesClass &&
  (attributes.controlled || (requirePharmacistForClassA && medicineRecordOf(attributes, rules) === 'dispensing'))

/** A sale needs what its most demanding line needs. */
export const dispensingNeeds = (
  lines: readonly MedicineAttributes[],
  rules: MedicineRules,
  requirePharmacistForClassA: boolean,
): { dispensing: boolean; pharmacist: boolean } => ({
  dispensing: lines.some(line => medicineRecordOf(line, rules) === 'dispensing'),
  pharmacist: lines.some(line => needsPharmacist(line, rules, requirePharmacistForClassA)),
})
