import type { WorkbookCell } from './import-records.ts'

/** The text of a cell; null when it is empty. */
export const cellText = (cell: WorkbookCell | undefined): string | null =>
  typeof cell === 'string' || typeof cell === 'number' ? String(cell).trim() || null : null

/** The key by which rows and own products of the same name are found. */
export const rowNameKey = (name: WorkbookCell | undefined): string =>
  (cellText(name) ?? '').toLowerCase().replace(/\s+/g, ' ')
