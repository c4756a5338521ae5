/**
 * Decides by which packs a stock item is sold once somebody has chosen them, by a merge or by taking the catalogue's new ones.
 * The choice that stands counts.
 *
 * A merge may not be followed, since the catalogue's product turned out to be stocked itself. Then the stock item gets back its
 * packs from before the merge. Packs that were chosen later were the catalogue's, and nobody is asked again about those of a
 * local product, so they would stay for good.
 */
import { prepared } from '../../database/prepared.ts'
import type { Transaction } from '../../database/tables.ts'
import { entryIdAt } from '../../log/position.ts'
import { readEntry } from '../../log/reads.ts'
import type { ChangesOf, Subject } from '../../projections/entry-type.ts'
import { standingPosition } from '../../projections/standing-changes.ts'
import type { Unchecked } from '../../vocabulary/checks.ts'
import { settleItem } from '../prices/price-settlement.ts'
import { type ItemHere, putLevels, readLevels } from './kept-levels.ts'
import type { PackLevel } from './pack-levels.ts'

/** The packs that somebody chose or declined, as they were shown. */
export interface Decision {
  stockItemId: string
  levels: PackLevel[]
}

/** Reads a decision; null when it names no stock item or no list of levels. */
export const readDecision = ({ stockItemId, levels: given }: Unchecked<Decision>): Decision | null => {
  const levels = readLevels(given)
  return typeof stockItemId === 'string' && levels ? { stockItemId, levels } : null
}

export const subjectOf = (kind: string, payload: Decision): Subject | null => {
  const decision = readDecision(payload)
  return decision && { kind, id: decision.stockItemId }
}

const mergeNotFollowed = prepared((db, { pharmacyId, stockItemId }: ItemHere) =>
  db
    .selectFrom('product_merges as merge')
    .innerJoin('stock_items as item', 'item.id', 'merge.stock_item_id')
    .select('merge.position')
    .where('merge.pharmacy_id', '=', pharmacyId)
    .where('merge.stock_item_id', '=', stockItemId)
    .whereRef('item.stocked_for', '=', 'merge.local_product_id')
    .whereRef('item.product_id', '=', 'item.stocked_for'),
)

/**
 * Works out anew by which packs the stock item is sold, and at which prices. To be called when somebody has chosen packs, or a
 * merge has moved the stock item.
 */
export const settleLevels = async (trx: Transaction, item: ItemHere): Promise<void> => {
  const merge = await mergeNotFollowed.first(trx, item)
  const chosenAt = await standingPosition(trx, { kind: 'keptLevels', id: item.stockItemId })
  for (const position of [merge?.position, chosenAt]) {
    const entry = position ? await readEntry(trx, entryIdAt(position)) : null
    const decision = entry && readDecision(entry.payload as Decision)
    if (!position || !decision) continue
    await putLevels(trx, item, decision.levels, position)
    break
  }
  await settleItem(trx, item.stockItemId)
}

/** The `changes` of every entry type by which somebody chooses the packs of a stock item. */
export const choosesLevels: ChangesOf<Decision> = {
  subject: payload => subjectOf('keptLevels', payload),
  stand: (trx, { payload: { stockItemId }, pharmacyId }) => settleLevels(trx, { pharmacyId, stockItemId }),
}
