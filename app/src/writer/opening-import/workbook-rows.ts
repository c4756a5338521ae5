/**
 * The rows of a filled-in workbook. They come from the first sheet that has column titles; the template's own sheet is looked
 * at before all others.
 */
import type { WorkbookCell, WorkbookRow } from '@corvessa/domain-core'
import { cellText, type ImportColumn, normalisedText } from '@corvessa/domain-core/rules'
import readExcelFile from 'read-excel-file/universal'
import {
  IMPORT_ROWS_MAX,
  IMPORT_UNZIPPED_BYTES_MAX,
  type Unread,
  type WorkbookFailure,
} from '../../shared/opening-import.ts'
import { t } from '../../shared/texts/index.ts'
import { pack, unpackCapped } from './capped-archive.ts'
import { withPlainCells } from './plain-cells.ts'
import { type Cells, type Titles, titlesAt } from './workbook-titles.ts'

export type WorkbookRows = { ok: true; rows: WorkbookRow[]; unread: Unread } | { ok: false; failure: WorkbookFailure }

const HEADER_WITHIN = 20

/** The columns in which a spreadsheet's error counts as an empty cell. In the others it must not. */
const WORDS: readonly ImportColumn[] = ['name', 'pack', 'unit', 'batch']
const isSheetError = (cell: unknown): boolean => typeof cell === 'string' && /^#[A-Z][A-Z0-9_/]*[!?]?$/.test(cell)

const cellOf = (column: ImportColumn, cell: unknown): WorkbookCell => {
  if (WORDS.includes(column) && isSheetError(cell)) return null
  // Only where the file keeps its formats in an unusual place: all other dates are texts by now.
  if (cell instanceof Date) return Number.isNaN(cell.getTime()) ? String(cell) : cell.toISOString().slice(0, 10)
  return typeof cell === 'string' || typeof cell === 'number' || typeof cell === 'boolean' ? cell : null
}

/**
 * "Amoxicillin" with the "500mg" and "caps" of the columns beside it, unless it says so itself. Where one of these is an error,
 * the name is left empty: without its strength it would be another product's.
 */
const wholeName = (name: WorkbookCell, more: readonly unknown[]): WorkbookCell => {
  if (cellText(name) === null || more.some(isSheetError)) return null
  return more.reduce<string>((whole, cell) => {
    const part = cellText(cellOf('name', cell))
    return part === null || says(whole, part) ? whole : `${whole} ${part}`
  }, String(name).trim())
}

/** Whether the words of one text stand in the other, as "500" and "TAB" do in "Paracetamol 500mg tablets". */
const says = (text: string, words: string): boolean =>
  ` ${normalisedText(text)} `.includes(` ${normalisedText(words)} `)

const isEmpty = (cell: unknown): boolean => cell === null || cell === undefined || cell === ''

const rowsUnder = (first: Titles, sheet: readonly Cells[]): WorkbookRows => {
  const rows: WorkbookRow[] = []
  const unread = new Set<string>()
  let titles = first
  let textLength = 0
  for (let index = first.next; index < sheet.length; index++) {
    const cells = sheet[index]!
    if (cells.every(isEmpty)) continue
    // Another table may follow, with its columns in another order, or the same titles on each page.
    const again = cells.some(cell => typeof cell === 'number') ? null : titlesAt(index, sheet)
    if (again) {
      titles = again
      index = again.next - 1
      continue
    }
    if (rows.length === IMPORT_ROWS_MAX) return { ok: false, failure: 'tooMany' }
    const row: WorkbookRow = { row: index + 1 }
    for (const [column, place] of titles.columns) row[column] = cellOf(column, cells[place])
    if (titles.ofTheName.length > 0) {
      const more = titles.ofTheName.map(place => cells[place])
      row.name = wholeName(row.name ?? null, more)
    }
    if (titles.pack && (row.pack ?? null) === null) row.pack = titles.pack
    for (const [place, title] of titles.unread) if (!isEmpty(cells[place])) unread.add(title)
    // The file holds a text once, and any number of cells may show it.
    for (const cell of Object.values(row)) if (typeof cell === 'string') textLength += cell.length
    if (textLength > IMPORT_UNZIPPED_BYTES_MAX) return { ok: false, failure: 'tooBig' }
    rows.push(row)
  }
  return rows.length > 0
    ? { ok: true, rows, unread: { columns: [...unread], sheets: [] } }
    : { ok: false, failure: 'empty' }
}

export const workbookRows = async (bytes: Buffer): Promise<WorkbookRows> => {
  const unpacked = unpackCapped(bytes, IMPORT_UNZIPPED_BYTES_MAX)
  if (!unpacked.ok) return { ok: false, failure: unpacked.failure === 'tooBig' ? 'tooBig' : 'notWorkbook' }
  const archive = pack(withPlainCells(unpacked.entries))
  const sheets = await readExcelFile(new Uint8Array(archive).buffer).catch(() => null)
  if (!sheets) return { ok: false, failure: 'notWorkbook' }
  const isOwn = ({ sheet }: Sheet) => sheet.toLowerCase() === t('import.template.sheet').toLowerCase()
  for (const read of [...sheets.filter(isOwn), ...sheets.filter(sheet => !isOwn(sheet))]) {
    const sheet = cellsOf(read)
    for (let index = 0; index < HEADER_WITHIN; index++) {
      const titles = titlesAt(index, sheet)
      if (!titles) continue
      const found = rowsUnder(titles, sheet)
      if (found.ok) found.unread.sheets = sheets.filter(other => other !== read && isFilled(other)).map(nameOf)
      return found
    }
  }
  return { ok: false, failure: 'noHeader' }
}

type Sheet = Awaited<ReturnType<typeof readExcelFile>>[number]

const nameOf = ({ sheet }: Sheet): string => sheet
const cellsOf = ({ data }: Sheet): readonly Cells[] => data ?? [] // a sheet that is a chart has no cells

/** Whether anything stands in a sheet, other than what the template says itself. */
const isFilled = (sheet: Sheet): boolean =>
  nameOf(sheet) !== t('import.template.instructionsSheet') && !cellsOf(sheet).every(cells => cells.every(isEmpty))
