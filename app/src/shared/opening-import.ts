/** Messages between the page and the writer about a workbook that becomes opening stock. */
import type { ImportOutcome, OpeningImportMatch } from '@corvessa/domain-core'
import { looseUnit, PRODUCT_FAULTS } from '@corvessa/domain-core/rules'

export const IMPORT_BYTES_MAX = 20 * 1024 * 1024
export const IMPORT_UNZIPPED_BYTES_MAX = 16 * 1024 * 1024
export const IMPORT_ROWS_MAX = 20_000

export const IMPORT_FILTERS = ['all', 'toConfirm', 'matched', 'new', 'problems', 'imported', 'notImported'] as const
export type ImportFilter = (typeof IMPORT_FILTERS)[number]
export const IMPORT_SORTS = ['row', 'name', 'leastSure'] as const
export type ImportSort = (typeof IMPORT_SORTS)[number]

export type ImportPhase = 'none' | 'reading' | 'matching' | 'review' | 'importing' | 'done' | 'failed'

export type WorkbookFailure = 'tooBig' | 'notWorkbook' | 'noHeader' | 'empty' | 'tooMany'
export type ImportFailure = WorkbookFailure | 'unreadable' | 'refused' | 'stopped'

export type ImportChoice =
  | { kind: 'product'; productId: string; packLevel?: string }
  /** `another` adds a product even if the pharmacy has added one of that name and pack before. */
  | { kind: 'new'; another?: boolean }
  | { kind: 'skip' }

/** What the workbook has that isn't read: columns by their titles, and sheets. */
export interface Unread {
  columns: string[]
  sheets: string[]
}

export interface ImportState {
  phase: ImportPhase
  fileName: string | null
  /** How many rows are matched, or imported. */
  done: number
  total: number
  counts: Record<ImportFilter, number>
  unconfirmed: number
  /** How many rows are ready to be imported. */
  toImport: number
  /** In how many rows each fault is. */
  faults: Record<RowFault, number>
  unread: Unread
  failure: ImportFailure | null
  result: { products: number; newProducts: number } | null
}

/** "leftBehind": the row can't be read, but others of its product go in. Then this is counted, and takes no more rows. */
export const ROW_FAULTS = ['leftBehind', ...PRODUCT_FAULTS] as const
export type RowFault = (typeof ROW_FAULTS)[number]

export interface ImportRowView {
  row: number
  match: OpeningImportMatch
  cells: { name: string | null; pack: string | null; quantity: string | null }
  choice: ImportChoice | null
  fault: RowFault | null
  /** An earlier row that says exactly the same. */
  repeats: number | null
  outcome: ImportOutcome | null
}

export interface ImportRowsQuestion {
  filter?: ImportFilter | null
  sort?: ImportSort | null
  text?: string
  after?: string | null
  limit?: number
}

/** For each type of request, what it carries and what it gives. */
export interface OpeningImportOperations {
  /** `saved` is the path of the file; null when the user chose no place. */
  saveTemplate: { asks: object; gives: { saved: string | null } }
  chooseWorkbook: { asks: object; gives: ImportState }
  importState: { asks: object; gives: ImportState }
  importRows: { asks: ImportRowsQuestion; gives: { rows: ImportRowView[]; next: string | null; total: number } }
  /** `alsoChosen` is how many other rows took the same choice. */
  chooseForRow: { asks: { row: number; choice: ImportChoice }; gives: { row: ImportRowView; alsoChosen: number } }
  runImport: { asks: object; gives: ImportState }
  closeImport: { asks: object; gives: ImportState }
}

export type OpeningImportType = keyof OpeningImportOperations
export type OpeningImportRequestOf<Type extends OpeningImportType> = {
  type: Type
} & OpeningImportOperations[Type]['asks']
export type OpeningImportRequest = { [Type in OpeningImportType]: OpeningImportRequestOf<Type> }[OpeningImportType]
export type OpeningImportAnswer<Type extends OpeningImportType> = OpeningImportOperations[Type]['gives']

/** The products that a row may be, and the choice that the user, or the writer for them, has made. */
type Matched = Pick<ImportRowView, 'match' | 'choice'>

export const isImportable = ({ match: { status } }: Pick<ImportRowView, 'match'>): boolean =>
  status === 'matched' || status === 'unsure' || status === 'new'

export type Candidate = OpeningImportMatch['candidates'][number]

/** The product that was chosen for the row. */
export const chosenCandidate = ({ match, choice }: Matched): Candidate | null =>
  match.candidates.find(({ productId }) => choice?.kind === 'product' && productId === choice.productId) ?? null

/** The pack in which the row's quantity is counted; null when no product is chosen, or its pack isn't known yet. */
export const chosenPack = (row: Matched): string | null =>
  row.choice?.kind === 'product' ? (row.choice.packLevel ?? chosenCandidate(row)?.packLevel ?? null) : null

/** Whether the row counts single units of a product that is sold in packs alone. Its price and cost are then no pack's. */
export const countsLoose = (row: Matched): boolean => {
  const candidate = chosenCandidate(row)
  const loose = candidate && looseUnit(candidate)
  return loose !== null && chosenPack(row) === loose
}

/** Whether a person has to decide about the row before the import. */
export const isUnconfirmed = (row: Matched): boolean =>
  isImportable(row) && (row.choice === null || (row.choice.kind === 'product' && chosenPack(row) === null))
