import { standardWord } from '../../catalogue/words.ts'
import type { ImportRowRead, WorkbookCell } from './import-records.ts'

/** The text of a cell; null when it is empty. */
export const cellText = (cell: WorkbookCell | undefined): string | null =>
  typeof cell === 'string' || typeof cell === 'number' ? String(cell).trim() || null : null

/** The key by which rows and own products of the same name are found. */
export const rowNameKey = (name: WorkbookCell | undefined): string =>
  (cellText(name) ?? '').toLowerCase().replace(/\s+/g, ' ')

/**
 * Names the pack in which a new product of the pharmacy's own is counted. A pack of several units is never called as its unit
 * is: a single bar of soap would be sold at the price of the twelve.
 */
export const newPackName = ({ pack, unit, unitsPerPack }: Pick<ImportRowRead, 'pack' | 'unit' | 'unitsPerPack'>) => {
  if (unitsPerPack === null || unitsPerPack === 1) return pack ?? unit ?? 'unit'
  const isUnit = (name: string) => standardWord(name) === standardWord(unit ?? 'unit')
  if (pack !== null && !isUnit(pack)) return pack
  return isUnit('pack') ? 'box' : 'pack'
}
