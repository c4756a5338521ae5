/** A Master Catalogue copy: the country's shared list of products as it is published. */
export interface MasterCatalogueCopy {
  readonly version: string
  /** Published copies count from 1; one without a serial is older than all of them. */
  readonly serial?: number
  readonly products: readonly CatalogueProduct[]
}

export interface CatalogueProduct {
  /** The product's identity in every copy: stock, prices and sales refer to it. */
  readonly productId: string
  readonly name: string
  readonly strength: string | null
  readonly form: string | null
  /** The smallest unit that is counted and sold. */
  readonly baseUnit: string
  readonly packLevels: readonly { readonly name: string; readonly baseUnits: number }[]
  /** Null while no class is confirmed. */
  readonly medicineClass: string | null
  readonly controlled: boolean
  readonly precursor: boolean
  readonly taxCategory: string | null
  readonly starterGroup?: string
  /** Left out for the country's default kind. */
  readonly kind?: string
  readonly barcodes: readonly { readonly gtin: string; readonly packLevel: string }[]
}
