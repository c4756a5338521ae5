import type { Db } from '../../database/tables.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { mergedHere } from './followed-merges.ts'
import { hiddenTwinsAmong } from './waiting-twins.ts'

/**
 * Which product stands for each of these in this pharmacy: its own where the catalogue's copy of it waits for a merge, and the
 * catalogue's where it was merged.
 */
export const standingHere = async (
  db: Db,
  scope: Scope,
  productIds: readonly string[],
): Promise<(productId: string) => string> => {
  const hidden = await hiddenTwinsAmong(db, scope, productIds)
  const merged = await mergedHere(db, scope.pharmacyId, productIds)
  return productId => {
    const merge = merged.get(productId)
    return hidden.get(productId) ?? (merge?.listed ? merge.productId : productId)
  }
}
