import type { FindStockItem } from '../../catalogue/stock-items.ts'
import { isPrice } from '../../vocabulary/ceilings.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { CheckAction } from '../approvals/protected-actions.ts'
import { levelSold } from './sale-lines.ts'

/** Checks the price that a single line of a sale is to have. */
export const openPriceChangeCheck =
  (findStockItem: FindStockItem): CheckAction<'priceChange'> =>
  async (trx, { stockItemId, packLevel, unitPrice }) => {
    const item = await findStockItem(trx, stockItemId)
    const { level, listPrice } = levelSold(item, packLevel)
    if (!isPrice(unitPrice)) {
      return refuse('invalidPriceChange', "A price is a whole number of the currency's minor units, zero or more.")
    }
    if (unitPrice === listPrice) refuse('invalidPriceChange', 'That is already its price.')
    return { kind: 'priceChange', stockItemId: item.stockItemId, packLevel: level.name, unitPrice }
  }
