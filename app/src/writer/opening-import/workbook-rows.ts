/**
 * The rows of a filled-in workbook. They come from the first sheet that has column titles; the template's own sheet is looked
 * at before all others.
 */
import type { WorkbookRow } from '@corvessa/domain-core'
import type { ImportColumn } from '@corvessa/domain-core/rules'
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

const cellOf = (column: ImportColumn, cell: unknown): string | number | boolean | null => {
  if (WORDS.includes(column) && isSheetError(cell)) return null
  // Only where the file keeps its formats in an unusual place: all other dates are texts by now.
  if (cell instanceof Date) return Number.isNaN(cell.getTime()) ? String(cell) : cell.toISOString().slice(0, 10)
  return typeof cell === 'string' || typeof cell === 'number' || typeof cell === 'boolean' ? cell : null
}

/** "Amoxicillin" with the "500mg" and "caps" of the columns beside it, unless the name says so itself. */
const wholeName = (name: unknown, more: readonly unknown[]): string =>
  more.reduce<string>((whole, cell) => {
    const text = typeof cell === 'string' || typeof cell === 'number' ? String(cell).trim() : ''
    return whole.toLowerCase().includes(text.toLowerCase()) || isSheetError(cell) ? whole : `${whole} ${text}`
  }, String(name).trim())

const rowsUnder = (first: Titles, sheet: readonly Cells[]): WorkbookRows => {
  const rows: WorkbookRow[] = []
  let titles = first
  let textLength = 0
  for (let index = first.next; index < sheet.length; index++) {
    const cells = sheet[index]!
    if (cells.every(cell => cell === null || cell === '')) continue
    // Another table may follow, with its columns in another order, or the same titles on each page.
    const again = cells.some(cell => typeof cell === 'number') ? null : titlesAt(index, sheet)
    if (again) {
      titles = again
      index = again.next - 1
      continue
    }
    if (rows.length === IMPORT_ROWS_MAX) return { ok: false, failure: 'tooMany' }
    const row: WorkbookRow = { row: index + 1 }
    for (const [column, place] of titles.columns) {
      const cell = cellOf(column, cells[place])
      row[column] = cell
      // The file holds a text once, and any number of cells may show it.
      if (typeof cell === 'string') textLength += cell.length
    }
    if (row.name && titles.ofTheName.length > 0)
      row.name = wholeName(
        row.name,
        titles.ofTheName.map(place => cells[place]),
      )
    if (textLength > IMPORT_UNZIPPED_BYTES_MAX) return { ok: false, failure: 'tooBig' }
    rows.push(row)
  }
  return rows.length > 0
    ? { ok: true, rows, unread: { columns: [...first.unread], sheets: [] } }
    : { ok: false, failure: 'empty' }
}

export const workbookRows = async (bytes: Buffer): Promise<WorkbookRows> => {
  const unpacked = unpackCapped(bytes, IMPORT_UNZIPPED_BYTES_MAX)
  if (!unpacked.ok) return { ok: false, failure: unpacked.failure === 'tooBig' ? 'tooBig' : 'notWorkbook' }
  const archive = pack(withPlainCells(unpacked.entries))
  const sheets = await readExcelFile(new Uint8Array(archive).buffer).catch(() => null)
  if (!sheets) return { ok: false, failure: 'notWorkbook' }
  const ownName = t('import.template.sheet').toLowerCase()
  const isOwn = ({ sheet }: { sheet: string }) => sheet.toLowerCase() === ownName
  const tables = [...sheets.filter(isOwn), ...sheets.filter(sheet => !isOwn(sheet))].flatMap(
    ({ sheet: name, data }) => {
      const sheet: readonly Cells[] = data ?? [] // a sheet that is a chart has no cells
      for (let index = 0; index < HEADER_WITHIN; index++) {
        const titles = titlesAt(index, sheet)
        if (titles) return [{ name, titles, sheet }]
      }
      return []
    },
  )
  const [first, ...others] = tables
  if (!first) return { ok: false, failure: 'noHeader' }
  const read = rowsUnder(first.titles, first.sheet)
  if (read.ok) read.unread.sheets = others.map(({ name }) => name)
  return read
}
