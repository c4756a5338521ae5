/** Finds the pack of a product that a row of the workbook counts. */
import { type PackLevel, samePackLevel } from '../../catalogue/pack-levels/pack-levels.ts'
import { rowNameKey } from './cell-text.ts'
import type { ImportRowRead } from './import-records.ts'
import { newPackName, type PackRead } from './row-packs.ts'

/** A pack's name without its plural "s". */
const packKey = (name: string): string => name.trim().toLowerCase().replace(/e?s$/, '')

/**
 * The name of the pack that the row counts, or null where that isn't clear. What the row says goes before what its barcode
 * stands for. A pack of another size than the row says is a different one: the stock would be wrong many times over, and sold
 * at another pack's price.
 */
export const packLevelFor = (
  { pack, unitsPerPack, unit }: PackRead,
  packLevels: readonly PackLevel[],
  barcodePack: string | null = null,
): string | null => {
  const holdsAsMany = ({ baseUnits }: PackLevel) => baseUnits === (unitsPerPack ?? baseUnits)
  const only = (levels: readonly PackLevel[]) => (levels.length === 1 ? levels[0] : undefined)
  const called = (written: string) => packLevels.find(({ name }) => packKey(name) === packKey(written))
  if (pack !== null) {
    const level = called(pack) ?? (unitsPerPack === null ? undefined : only(packLevels.filter(holdsAsMany)))
    return level && holdsAsMany(level) ? level.name : null
  }
  // A shop's own "Unit" may name the pack: a strip is nobody's single unit. The barcode may be that of the box around it.
  const inUnit = unit !== null && unitsPerPack === null ? called(unit) : undefined
  if (inUnit && inUnit.baseUnits > 1) return (barcodePack ?? inUnit.name) === inUnit.name ? inUnit.name : null
  const scanned = packLevels.find(({ name }) => name === barcodePack)
  const level = scanned ?? only(packLevels)
  if (!level || !holdsAsMany(level)) return null
  // "300, unit: tablet" may well mean single tablets, where the only pack is a strip.
  const isSure = scanned || unit === null || unitsPerPack !== null || level.baseUnits === 1
  return isSure ? level.name : null
}

export interface OwnProduct {
  productId: string
  packLevels: readonly PackLevel[]
}

/** Finds an own product with the row's name that has the row's pack already. A new product would repeat it. */
export const existingLocalFor = (
  byName: ReadonlyMap<string, readonly OwnProduct[]>,
  read: Pick<ImportRowRead, 'name' | 'pack' | 'unit' | 'unitsPerPack'>,
): { productId: string; packLevel: string } | null => {
  const wanted = newPackName(read)
  for (const { productId, packLevels } of byName.get(rowNameKey(read.name)) ?? []) {
    const level = packLevels.find(
      ({ name, baseUnits }) => samePackLevel(name, wanted) && (read.unitsPerPack ?? baseUnits) === baseUnits,
    )
    if (level) return { productId, packLevel: level.name }
  }
  return null
}
