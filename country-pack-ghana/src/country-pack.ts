/**
 * Everything about the country that the system needs. A country pack is one constant record in the program.
 *
 * The code relies on this: the default product kind is one of the kinds; no two kinds, groups or roles have the same key,
 * and no two levies the same code, since ids and tax records are made of them; each starter tile is a product of the starter
 * catalogue; rules name only classes and categories that are listed.
 */
export interface CountryPack {
  readonly countryCode: string
  /** Recorded in every sale and return. */
  readonly version: string
  readonly currency: Currency
  /** The zone of every calendar day and time of day. */
  readonly timeZone: string
  /** How a national telephone number becomes an international one. */
  readonly phone: { readonly callingCode: string; readonly trunkPrefix: string }
  readonly regions: readonly { readonly key: string; readonly name: string }[]
  readonly productKinds: readonly ProductKind[]
  readonly defaultProductKind: string
  readonly medicineClasses: readonly string[]
  readonly medicineRules: MedicineRules
  readonly taxCategories: readonly string[]
  readonly tax: TaxRules
  /** Products shown on the sale screen after pinned tiles and best sellers. */
  readonly starterTiles: readonly string[]
  /** The product groups that every pharmacy has from the start, in the order of their pills. */
  readonly starterProductGroups: readonly { readonly key: string; readonly name: string }[]
  readonly starterRoles: readonly StarterRole[]
  /** Told of each completed sale and return, after it is on record. */
  readonly fiscalHook: (document: FiscalDocument) => void | Promise<void>
}

export interface Currency {
  readonly code: string
  /** Every amount in the system is a whole number of minor units. */
  readonly minorUnitsPerMajorUnit: number
  /** The banknotes in minor units, smallest first. Coins are counted as one amount. */
  readonly notes: readonly number[]
}

export interface ProductKind {
  readonly key: string
  readonly name: string
  readonly takesMedicineClass: boolean
}

export interface MedicineRules {
  /** The class that a catalogue product sells as while nobody has confirmed one. */
  readonly unconfirmedSellsAs: string
  /** What a sale of each class must put on record. */
  readonly records: Readonly<Record<string, 'dispensing' | 'signOff' | 'none'>>
}

export interface Levy {
  readonly code: string
  /** In basis points of the value before tax; no levy is charged on another. */
  readonly rate: number
}

export interface TaxRules {
  /** The tax categories that carry the levies. */
  readonly taxed: readonly string[]
  /** The category of a product that has none, or one that is not listed. */
  readonly unsetSellsAs: string
  readonly levies: readonly Levy[]
  /** A receipt that shows tax says that it is not a VAT invoice. */
  readonly notTaxInvoice: boolean
}

export interface StarterRole {
  readonly roleId: string
  readonly name: string
  readonly permissions: readonly string[]
}

/** The tax that a line's total held when it was sold. It is never worked out again. */
export interface LineTax {
  readonly category: string
  /** The product had no category that the pack lists. */
  readonly unconfirmed: boolean
  readonly levies: readonly (Levy & { readonly amount: number })[]
}

export interface FiscalDocument {
  readonly kind: 'sale' | 'return'
  /** Whether tax was charged; a return of a sale that this PC does not hold says no. */
  readonly taxed: boolean
  readonly buyer: { readonly name: string; readonly tin: string | null } | null
  /** The sale's or the return's id, and the entry that recorded it. */
  readonly id: string
  readonly entryId: string
  /** The receipt number of a sale, or the return number. */
  readonly number: string
  readonly saleReceiptNumber: string | null
  readonly at: number
  readonly currency: string
  readonly total: number
  readonly lines: readonly FiscalLine[]
}

export interface FiscalLine {
  readonly stockItemId: string
  readonly packLevel: string
  readonly quantity: number
  readonly lineTotal: number
  readonly tax: LineTax | null
}
