/**
 * What a product and its prices must be before anything about them is recorded. Each check answers the value as it is
 * to be written, or refuses with the first thing that is wrong.
 */
import type { CountryPack } from '@corvessa/country-pack-ghana'
import { isPrice, isQuantity } from '../vocabulary/ceilings.ts'
import { isWholeNumber, type Unchecked } from '../vocabulary/checks.ts'
import { refuse } from '../vocabulary/refusal.ts'
import { type PackLevel, packLevelNamed } from './pack-levels/pack-levels.ts'
import { productKindOf } from './product-kind.ts'
import type { LevelPrice, RegulatoryAttributes } from './products.ts'
import { standardWord } from './words.ts'

export const trimmedText = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')

/** The standard word of a text, or null when it is blank. */
export const standardOrNull = (value: unknown): string | null => standardWord(trimmedText(value)) || null

/** The levels with their names in standard spelling, so that two spellings of one level are seen to be one. */
export const standardLevels = (levels: unknown): unknown =>
  Array.isArray(levels)
    ? levels.map((level: Unchecked<PackLevel> | null) =>
        typeof level?.name === 'string' ? { ...level, name: standardWord(level.name) } : level,
      )
    : levels

interface NameRefusals {
  readonly code: RefusalCode
  readonly blank: string
  readonly twice: (name: string) => string
}

/** Answers the name trimmed, and adds it to those seen. A blank name is refused, and one that was seen. */
const claimUniqueName = (value: unknown, seen: Set<string>, { code, blank, twice }: NameRefusals): string => {
  const name = trimmedText(value)
  if (name === '') refuse(code, blank)
  if (seen.has(name)) refuse(code, twice(name))
  seen.add(name)
  return name
}

/** The value, when it is null or one of those listed. */
export const listedOrNull = (value: unknown, listed: readonly string[], what: string): string | null => {
  if (value === null) return null
  if (typeof value !== 'string') return refuse('invalidProduct', `A ${what} is text, not ${typeof value}.`)
  return listed.includes(value) ? value : refuse('invalidProduct', `There is no ${what} "${value}".`)
}

const yesOrNo = (value: unknown, field: string): boolean =>
  typeof value === 'boolean' ? value : refuse('invalidProduct', `"${field}" is yes or no.`)

/** Only the attributes that were given. */
export const validateRegulatoryAttributes = (
  { medicineClass, taxCategory, controlled, precursor }: Unchecked<RegulatoryAttributes>,
  { medicineClasses, taxCategories }: CountryPack,
): Partial<RegulatoryAttributes> => ({
  ...(medicineClass !== undefined && {
    medicineClass: listedOrNull(medicineClass, medicineClasses, 'Medicine Class'),
  }),
  ...(taxCategory !== undefined && { taxCategory: listedOrNull(taxCategory, taxCategories, 'Tax Category') }),
  ...(controlled !== undefined && { controlled: yesOrNo(controlled, 'controlled') }),
  ...(precursor !== undefined && { precursor: yesOrNo(precursor, 'precursor') }),
})

/** Answers null for the country's usual kind, since products of that kind have none on record. */
export const validateKind = (kind: unknown, { productKinds, defaultProductKind }: CountryPack): string | null => {
  const listed = listedOrNull(
    kind ?? null,
    productKinds.map(({ key }) => key),
    'Kind',
  )
  return listed === defaultProductKind ? null : listed
}

/**
 * Refuses a medicine class, Controlled and Precursor for kinds that take none, as cosmetics. To say that a cosmetic has no
 * class, or isn't controlled, is allowed.
 */
export const refuseClassOnKind = (
  kind: string | null,
  { medicineClass, controlled, precursor }: Partial<RegulatoryAttributes>,
  countryPack: CountryPack,
): void => {
  if (productKindOf(countryPack, kind).takesMedicineClass) return
  if ((medicineClass ?? null) === null && !controlled && !precursor) return
  refuse('invalidProduct', 'This kind of Product takes no Medicine Class, Controlled or Precursor.')
}

export const validatePackLevels = (levels: unknown): PackLevel[] => {
  if (!Array.isArray(levels) || levels.length === 0) {
    return refuse('invalidProduct', 'A Product needs at least one Pack Level.')
  }
  const seen = new Set<string>()
  return levels.map((level: Unchecked<PackLevel> | null) => {
    const name = claimUniqueName(level?.name, seen, {
      code: 'invalidProduct',
      blank: 'Every Pack Level needs a name.',
      twice: name => `Pack Level "${name}" is listed twice.`,
    })
    return { name, baseUnits: packSize(name, level?.baseUnits) }
  })
}

/** What a pack holds. One larger than any quantity, such as a barcode, could never be received, sold or put right. */
export const packSize = (name: string, baseUnits: unknown): number => {
  if (!isWholeNumber(baseUnits, 1)) {
    return refuse('invalidProduct', `Pack Level "${name}" must hold a whole number of Base Units above zero.`)
  }
  if (isQuantity(baseUnits)) return baseUnits
  return refuse('invalidProduct', `Pack Level "${name}" holds more than a pack can: look at its Base Units again.`)
}

/** Refuses a price that is too high for a sale. Mostly it is a barcode that was scanned into the price's field. */
export const sellingPrice = (price: number): number =>
  isPrice(price) ? price : refuse('invalidPrice', 'That is more than a Sale can take: look at the price again.')

/** Prices for a product's pack levels, under the levels' own names and with their sizes. */
export const validatePrices = (
  prices: unknown,
  packLevels: readonly PackLevel[],
): (LevelPrice & { baseUnits: number })[] => {
  if (!Array.isArray(prices) || prices.length === 0) {
    return refuse('invalidPrice', 'A Stock Item needs a price for at least one Pack Level.')
  }
  const pricedTwice = (name: string) => `Pack Level "${name}" is priced twice.`
  const seen = new Set<string>()
  const priced = new Set<PackLevel>()
  return prices.map((given: Unchecked<LevelPrice> | null) => {
    const name = claimUniqueName(given?.packLevel, seen, {
      code: 'invalidPrice',
      blank: 'Every price names a Pack Level.',
      twice: pricedTwice,
    })
    const level = packLevelNamed(packLevels, name)
    if (!level) return refuse('invalidPrice', `The Product has no Pack Level "${name}".`)
    if (priced.has(level)) refuse('invalidPrice', pricedTwice(level.name))
    priced.add(level)
    const price = given?.price
    if (!isWholeNumber(price, 0)) {
      return refuse('invalidPrice', "Prices are whole numbers of the currency's minor units, zero or more.")
    }
    return { packLevel: level.name, price: sellingPrice(price), baseUnits: level.baseUnits }
  })
}
