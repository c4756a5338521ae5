/** A workbook's rows on their way into opening stock: the types that the page, the writer and the records share. */
import type { PackLevel } from '../../catalogue/pack-levels/pack-levels.ts'
import type { ProductFault } from './row-faults.ts'

/** The columns, in the order of the template. */
export const IMPORT_COLUMNS = [
  'name',
  'barcode',
  'pack',
  'unitsPerPack',
  'unit',
  'quantity',
  'expiry',
  'batch',
  'cost',
  'price',
] as const
export type ImportColumn = (typeof IMPORT_COLUMNS)[number]

/**
 * What a cell holds. A date is the text "YYYY-MM-DD", or "YYYY-MM" where only the month was meant. An error is its text, such
 * as "#N/A". A date that no calendar has, or that is shown without its year, is the text that the sheet shows. So none of these
 * is taken for an empty cell.
 */
export type WorkbookCell = string | number | boolean | null

/** `row` is its number in the sheet, from 1. A column that the sheet lacks is absent. */
export type WorkbookRow = { row: number } & { [Column in ImportColumn]?: WorkbookCell }

/** The contents of a row that could be read. */
export interface ImportRowRead {
  name: string
  /** Of 14 digits. */
  barcode: string | null
  pack: string | null
  unitsPerPack: number | null
  unit: string | null
  /** In packs. */
  quantity: number
  /** "YYYY-MM" or "YYYY-MM-DD". */
  expiry: string | null
  batchNumber: string | null
  costPerPack: number | null
  /** The price of one pack. */
  price: number | null
}

export type ReadProblem =
  'noName' | 'noQuantity' | 'badQuantity' | 'badUnitsPerPack' | 'badExpiry' | 'badCost' | 'badPrice'

export interface MatchCandidate {
  productId: string
  source: 'catalogue' | 'local'
  name: string
  strength: string
  form: string
  baseUnit: string
  packLevels: PackLevel[]
  /** 0 to 100. */
  confidence: number
  /** The pack that the row's quantity is in; null when that isn't clear. */
  packLevel: string | null
  stocked: boolean
  counted: boolean
}

export type MatchStatus = 'invalid' | 'imported' | 'new' | 'counted' | 'unsure' | 'matched'
export type MatchProblem = ReadProblem | 'badBarcode' | 'pickPack' | 'counted' | 'imported' | 'isTotal'

/** The products that a row may stand for, before somebody has looked at it. */
export interface OpeningImportMatch {
  row: number
  /** Null when it can't be read. */
  read: ImportRowRead | null
  by: 'barcode' | 'name' | null
  /** The likeliest first. */
  candidates: MatchCandidate[]
  /** An own product of the same name that has the row's pack already. */
  existingLocal: string | null
  status: MatchStatus
  problem: MatchProblem | null
  /** The text of the cell that the problem is about. */
  problemValue: string | null
}

/** What somebody decided for a row. */
export interface ImportDecision {
  row: WorkbookRow
  /** Null for a product of the pharmacy's own. */
  productId: string | null
  packLevel?: string
  /** Adds a product even where an own one of that name has the row's pack. */
  addAnother?: boolean
}

export type OutcomeProblem =
  ReadProblem | 'imported' | 'unknownProduct' | 'pickPack' | Exclude<ProductFault, 'otherPrice'> | 'counted' | 'refused'

export interface ImportOutcome {
  row: number
  outcome: 'imported' | 'refused'
  problem: OutcomeProblem | null
  /** The sentence of the refusal that stopped its product. */
  detail: string | null
  productId: string | null
  /** Whether the product was added with it. */
  newProduct: boolean
}
