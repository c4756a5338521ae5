/**
 * The pack levels that a stock item keeps, whatever the Master Catalogue says of its product since. A list is kept whole.
 * What it was stocked with counts until someone chooses another, by a merge or by taking the catalogue's new packs.
 */
import { prepared } from '../../database/prepared.ts'
import type { Row } from '../../database/table.ts'
import type { Transaction } from '../../database/tables.ts'
import { isWholeNumber, type Unchecked } from '../../vocabulary/checks.ts'
import type { stockItemLevels } from '../stock-items.ts'
import { standardLevelNames } from '../words.ts'
import type { PackLevel } from './pack-levels.ts'

export const LEVELS_MAX = 50
export const LEVEL_NAME_MAX = 200

/** A list of levels as an entry may carry it, or null. */
export const readLevels = (value: unknown): PackLevel[] | null => {
  if (!Array.isArray(value) || value.length === 0 || value.length > LEVELS_MAX) return null
  const names = new Set<string>()
  const levels: PackLevel[] = []
  for (const level of value) {
    const { name, baseUnits }: Unchecked<PackLevel> = level ?? {}
    if (typeof name !== 'string' || name === '' || name.length > LEVEL_NAME_MAX) return null
    if (!isWholeNumber(baseUnits, 1)) return null
    // Compared as the database keeps them, without half characters.
    names.add(name.toWellFormed().toLowerCase())
    levels.push({ name, baseUnits })
  }
  return names.size === levels.length ? levels : null
}

/** Written as the Master Catalogue's lists are, so that equal lists are equal texts. */
export const levelsText = (levels: readonly PackLevel[]): string =>
  JSON.stringify(levels.map(({ name, baseUnits }) => ({ name, baseUnits })))

export type LevelRow = Row<typeof stockItemLevels>

export interface ItemHere {
  pharmacyId: string
  stockItemId: string
}

/** The rows of a list. Each level is also written as it is searched for in the text of another list. */
export const levelRows = (
  { pharmacyId, stockItemId }: ItemHere,
  levels: readonly (PackLevel & { position: string })[],
): LevelRow[] => {
  const standardNames = standardLevelNames(levels.map(({ name }) => name))
  return levels.map(({ name, baseUnits, position }, idx) => ({
    pharmacy_id: pharmacyId,
    stock_item_id: stockItemId,
    name,
    base_units: baseUnits,
    idx,
    token: JSON.stringify({ name, baseUnits }),
    standard_token: JSON.stringify({ name: standardNames[idx], baseUnits }),
    position,
  }))
}

const keptLevel = prepared((db, p: { pharmacy: string; item: string }) =>
  db
    .selectFrom('stock_item_levels')
    .select('position')
    .where('pharmacy_id', '=', p.pharmacy)
    .where('stock_item_id', '=', p.item),
)

/** The position of the kept list; null when none is kept. */
export const keptAt = async (trx: Transaction, { pharmacyId, stockItemId }: ItemHere): Promise<string | null> =>
  (await keptLevel.first(trx, { pharmacy: pharmacyId, item: stockItemId }))?.position ?? null

const dropKept = prepared((db, p: { pharmacy: string; item: string }) =>
  db.deleteFrom('stock_item_levels').where('pharmacy_id', '=', p.pharmacy).where('stock_item_id', '=', p.item),
)

const addKept = prepared((db, row: LevelRow) => db.insertInto('stock_item_levels').values(row))

/** Keeps a list, unless one with a later position is kept already. */
export const keepLevels = async (
  trx: Transaction,
  item: ItemHere,
  levels: readonly PackLevel[],
  position: string,
): Promise<void> => {
  const held = await keptAt(trx, item)
  if (held === null) await addLevels(trx, item, levels, position)
  else if (held < position) await putLevels(trx, item, levels, position)
}

/** Keeps a list in place of any other. */
export const putLevels = async (
  trx: Transaction,
  item: ItemHere,
  levels: readonly PackLevel[],
  position: string,
): Promise<void> => {
  await dropKept(trx, { pharmacy: item.pharmacyId, item: item.stockItemId })
  await addLevels(trx, item, levels, position)
}

const addLevels = async (
  trx: Transaction,
  item: ItemHere,
  levels: readonly PackLevel[],
  position: string,
): Promise<void> => {
  const kept = levels.map(level => ({ ...level, position }))
  for (const row of levelRows(item, kept)) await addKept(trx, row)
}
