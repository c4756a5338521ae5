import { standardWord } from '../../catalogue/words.ts'
import type { ImportRowRead, WorkbookCell } from './import-records.ts'

/** The text of a cell; null when it is empty. */
export const cellText = (cell: WorkbookCell | undefined): string | null =>
  typeof cell === 'string' || typeof cell === 'number' ? String(cell).trim() || null : null

/** By it the rows and the own products of one name are found together. */
export const rowNameKey = (name: WorkbookCell | undefined): string =>
  (cellText(name) ?? '').toLowerCase().replace(/\s+/g, ' ')

/**
 * The pack in which a product of the pharmacy's own is counted. One of several units is never called as its unit is: a
 * single bar would be sold at the price of the twelve.
 */
export const newPackName = ({ pack, unit, unitsPerPack }: Pick<ImportRowRead, 'pack' | 'unit' | 'unitsPerPack'>) => {
  if (unitsPerPack === null || unitsPerPack === 1) return pack ?? unit ?? 'unit'
  const isUnit = (name: string) => standardWord(name) === standardWord(unit ?? 'unit')
  if (pack !== null && !isUnit(pack)) return pack
  return isUnit('pack') ? 'box' : 'pack'
}
