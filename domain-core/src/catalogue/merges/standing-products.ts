import type { Db } from '../../database/tables.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { mergedHere } from './followed-merges.ts'
import { hiddenTwinsAmong } from './waiting-twins.ts'

/**
 * For each product, the one that takes its place in this pharmacy: its own product while a merge with the catalogue's waits
 * to be decided, and the catalogue's after the merge.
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
