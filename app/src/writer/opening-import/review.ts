/** The rows of a workbook while somebody checks them: the product that each stands for, and the rows that the list shows. */
import { DomainError, type ImportOutcome, type OpeningImportMatch, type WorkbookRow } from '@corvessa/domain-core'
import { cellText, judgeRows, keepsOut, looseUnit, newPackName, rowNameKey } from '@corvessa/domain-core/rules'
import {
  chosenCandidate,
  chosenPack,
  countsLoose,
  IMPORT_FILTERS,
  IMPORT_SORTS,
  type ImportChoice,
  type ImportFilter,
  type ImportPhase,
  type ImportRowsQuestion,
  type ImportRowView,
  type ImportSort,
  isImportable,
  isUnconfirmed,
  type RowFault,
} from '../../shared/opening-import.ts'
import { t } from '../../shared/texts/index.ts'

export interface ReviewRow {
  row: WorkbookRow
  match: OpeningImportMatch
  choice: ImportChoice | null
  /** As `findFaults` last found it. */
  fault: RowFault | null
  /** An earlier row that says exactly the same. */
  repeats: number | null
  outcome: ImportOutcome | null
}

const PAGE_ROWS = 50
const PAGE_ROWS_MAX = 200

const candidateOf = ({ match }: ReviewRow, productId: string) =>
  match.candidates.find(candidate => candidate.productId === productId)

const isWanted = (row: ReviewRow): boolean => isImportable(row) && !isUnconfirmed(row) && row.choice?.kind !== 'skip'

export const goesIn = (row: ReviewRow): boolean => isWanted(row) && !keepsOut(row.fault)

/** A key that all rows of one product share. */
export const productKey = ({ row, choice }: ReviewRow): string =>
  choice?.kind === 'product' ? `product ${choice.productId}` : `new ${rowNameKey(row.name)}`

/** Sets the `fault` of each row. It depends on all rows of the same product. */
export const findFaults = (rows: readonly ReviewRow[]): void => {
  for (const row of rows) row.fault = null
  for (const product of Map.groupBy(rows.filter(isWanted), productKey).values()) {
    const counting = product.map(row => {
      const read = row.match.read!
      return { read, packLevel: countsLoose(row) ? null : (chosenPack(row) ?? newPackName(read)) }
    })
    const { faults } = judgeRows(counting, chosenCandidate(product[0]!))
    for (const [at, row] of product.entries()) row.fault = faults[at] ?? null
  }
  const names = new Set(rows.filter(goesIn).map(({ row }) => rowNameKey(row.name)))
  for (const row of rows) {
    if (row.match.status === 'invalid' && names.has(rowNameKey(row.row.name))) row.fault = 'leftBehind'
  }
}

/**
 * The row as its review begins. `first` holds the first row that says each thing: one that was written twice would double the
 * stock, so somebody has to decide about it.
 */
export const toReview = (row: WorkbookRow, match: OpeningImportMatch, first: Map<string, number>): ReviewRow => {
  const said = JSON.stringify({ ...row, row: null })
  const repeats = match.read?.quantity ? (first.get(said) ?? null) : null
  if (repeats === null) first.set(said, row.row)
  return { row, match, choice: repeats === null ? firstChoice(match) : null, fault: null, repeats, outcome: null }
}

/** The choice that counts for a row until the user makes one. */
const firstChoice = ({ status, candidates, existingLocal }: OpeningImportMatch): ImportChoice | null => {
  const [likeliest] = candidates
  if (status === 'matched' && likeliest) return productChoice(likeliest.productId, likeliest.packLevel)
  return status === 'new' && existingLocal === null ? { kind: 'new' } : null
}

const productChoice = (productId: string, packLevel: string | null | undefined): ImportChoice =>
  packLevel ? { kind: 'product', productId, packLevel } : { kind: 'product', productId }

const isIn: Record<ImportFilter, (row: ReviewRow, phase: ImportPhase) => boolean> = {
  all: () => true,
  toConfirm: isUnconfirmed,
  matched: ({ match }) => match.status === 'matched',
  new: ({ match }) => match.status === 'new',
  problems: row => !isImportable(row) || (isWanted(row) && !goesIn(row)),
  imported: ({ outcome }) => outcome?.outcome === 'imported',
  notImported: ({ outcome }, phase) => phase === 'done' && outcome?.outcome !== 'imported',
}

export const countRows = (rows: readonly ReviewRow[], phase: ImportPhase): Record<ImportFilter, number> => {
  const count = (filter: ImportFilter) => rows.reduce((sum, row) => sum + (isIn[filter](row, phase) ? 1 : 0), 0)
  return {
    all: rows.length,
    toConfirm: count('toConfirm'),
    matched: count('matched'),
    new: count('new'),
    problems: count('problems'),
    imported: count('imported'),
    notImported: count('notImported'),
  }
}

export const viewOf = ({ row, match, choice, fault, repeats, outcome }: ReviewRow): ImportRowView => ({
  row: row.row,
  match,
  cells: { name: cellText(row.name), pack: cellText(row.pack), quantity: cellText(row.quantity) },
  choice,
  fault,
  repeats,
  outcome,
})

const searchText = ({ row, match: { candidates } }: ReviewRow): string =>
  [row.row, cellText(row.name), cellText(row.batch), candidates[0]?.name, candidates[0]?.strength]
    .join(' ')
    .toLowerCase()

const collator = new Intl.Collator('en')

const inOrder: Record<ImportSort, (rows: readonly ReviewRow[]) => readonly ReviewRow[]> = {
  row: rows => rows,
  name: rows =>
    rows
      .map(row => ({ row, name: cellText(row.row.name) ?? '' }))
      .sort((a, b) => collator.compare(a.name, b.name) || a.row.row.row - b.row.row.row)
      .map(({ row }) => row),
  leastSure: rows => rows.toSorted((a, b) => sureness(a) - sureness(b) || a.row.row - b.row.row),
}

/**
 * The rows in each order, kept. To sort thousands of names takes longer than a sale should wait, and the list is read again
 * after each row that is settled.
 */
const orders = new WeakMap<readonly ReviewRow[], Partial<Record<ImportSort, readonly ReviewRow[]>>>()

const orderOf = (rows: readonly ReviewRow[], sort: ImportSort): readonly ReviewRow[] => {
  const known = orders.get(rows) ?? {}
  orders.set(rows, known)
  // While the workbook is being matched, there are more rows each time.
  if (known[sort]?.length !== rows.length) known[sort] = inOrder[sort](rows)
  return known[sort] ?? rows
}

const sureness = ({ match }: ReviewRow): number => match.candidates[0]?.confidence ?? -1

/** A page of the list. The question comes from the page, and may hold anything. */
export const pageOf = (rows: readonly ReviewRow[], phase: ImportPhase, question: ImportRowsQuestion) => {
  const filter = IMPORT_FILTERS.find(known => known === question.filter) ?? 'all'
  const sort = IMPORT_SORTS.find(known => known === question.sort) ?? 'row'
  const words = typeof question.text === 'string' ? question.text.toLowerCase().split(/\s+/).filter(Boolean) : []
  const isFound = (row: ReviewRow) => {
    if (!isIn[filter](row, phase)) return false
    if (words.length === 0) return true
    const text = searchText(row)
    return words.every(word => text.includes(word))
  }
  const found = orderOf(rows, sort).filter(isFound)
  const from = Math.max(Math.trunc(Number(question.after ?? 0)), 0) || 0
  const limit = Math.min(Math.max(Math.trunc(Number(question.limit)) || PAGE_ROWS, 1), PAGE_ROWS_MAX)
  const end = from + limit
  return {
    rows: found.slice(from, end).map(viewOf),
    next: end < found.length ? String(end) : null,
    total: found.length,
  }
}

/**
 * Sets the user's choice for a row, and for the other rows of its name that nobody has settled yet. These take the product,
 * never the pack: 3 boxes and 4 strips stay that. Answers how many other rows are settled by it.
 */
export const choose = (rows: readonly ReviewRow[], chosen: ReviewRow, choice: ImportChoice): number => {
  requireOffered(chosen, choice)
  const alike = isUnconfirmed(chosen)
    ? rows.filter(
        row =>
          row !== chosen &&
          isUnconfirmed(row) &&
          row.match.status === chosen.match.status &&
          (row.repeats === null) === (chosen.repeats === null) &&
          rowNameKey(row.row.name) === rowNameKey(chosen.row.name),
      )
    : []
  chosen.choice = choice
  for (const row of alike) row.choice = sameFor(row, chosen, choice) ?? row.choice
  findFaults(rows)
  return alike.filter(row => !isUnconfirmed(row)).length
}

const requireOffered = (row: ReviewRow, choice: ImportChoice): void => {
  if (choice.kind === 'product') {
    const candidate = candidateOf(row, choice.productId)
    const { packLevel } = choice
    if (!candidate || candidate.counted) throw cantChoose()
    const packs = [...candidate.packLevels.map(({ name }) => name), looseUnit(candidate)]
    if (packLevel !== undefined && !packs.includes(packLevel)) throw cantChoose()
  } else if (choice.kind === 'new' && choice.another !== true && row.match.existingLocal !== null) {
    throw new DomainError('invalidImport', t('import.error.addAnother'))
  }
}

/** The same choice for another row; null when that row isn't offered it. */
const sameFor = (row: ReviewRow, chosen: ReviewRow, choice: ImportChoice): ImportChoice | null => {
  if (choice.kind === 'new') return choice.another || row.match.existingLocal === null ? choice : null
  if (choice.kind === 'skip') return choice
  const candidate = candidateOf(row, choice.productId)
  if (!candidate) return null
  // Two rows that write their pack and price alike mean the same one, also where neither writes any.
  const saysTheSame = packAndPrice(row) === packAndPrice(chosen)
  return productChoice(choice.productId, candidate.packLevel ?? (saysTheSame ? choice.packLevel : null))
}

const packAndPrice = ({ row, match }: ReviewRow): string =>
  [rowNameKey(row.pack), cellText(row.unitsPerPack), rowNameKey(row.unit), match.read?.price].join('|')

export const isChoosable = (row: ReviewRow | undefined): row is ReviewRow => row !== undefined && isImportable(row)

export const cantChoose = () => new DomainError('invalidImport', t('import.error.cantChoose'))
