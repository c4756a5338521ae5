import type { WorkbookCell } from './import-records.ts'

/** A cell as it reads; null where it says nothing. */
export const cellText = (cell: WorkbookCell | undefined): string | null =>
  typeof cell === 'string' || typeof cell === 'number' ? String(cell).trim() || null : null

/** By it the rows and the own products of one name are found together. */
export const rowNameKey = (name: WorkbookCell | undefined): string =>
  (cellText(name) ?? '').toLowerCase().replace(/\s+/g, ' ')
