/** What a row says of the pack that it counts. The page asks by the same rules. */
import { standardWord } from '../../catalogue/words.ts'
import type { ImportRowRead, MatchCandidate } from './import-records.ts'

export type PackRead = Pick<ImportRowRead, 'pack' | 'unitsPerPack' | 'unit'>

/**
 * Names the pack in which a new product of the pharmacy's own is counted. A pack of several units is never called as its unit
 * is: a single bar of soap would be sold at the price of the twelve.
 */
export const newPackName = ({ pack, unit, unitsPerPack }: PackRead): string => {
  if (unitsPerPack === null || unitsPerPack === 1) return pack ?? unit ?? 'unit'
  const isUnit = (name: string) => standardWord(name) === standardWord(unit ?? 'unit')
  if (pack !== null && !isUnit(pack)) return pack
  return isUnit('pack') ? 'box' : 'pack'
}

/**
 * Whether the rows of a new product leave open what its packs hold, as "3 cartons" and "7 bottles" do, or "3 boxes of 100 tablets"
 * and "5 strips". One pack without a size is the single unit. Of two, one would be recorded as the other.
 */
export const lacksPackSizes = (rows: readonly PackRead[]): boolean => {
  const isSingle = ({ unitsPerPack }: PackRead) => unitsPerPack === null || unitsPerPack === 1
  const units = rows.flatMap(row => (isSingle(row) ? newPackName(row) : (row.unit ?? [])))
  return new Set(units.map(standardWord)).size > 1 && rows.some(({ unitsPerPack }) => unitsPerPack === null)
}

/** What a single unit of the product is called, if no pack of it is one. A row may count these too: "300 tablets". */
export const looseUnit = ({ packLevels, baseUnit }: Pick<MatchCandidate, 'packLevels' | 'baseUnit'>): string | null => {
  const isUnit = (name: string) => standardWord(name) === standardWord(baseUnit)
  return packLevels.some(({ name, baseUnits }) => baseUnits === 1 || isUnit(name)) ? null : baseUnit
}
