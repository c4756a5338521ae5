import { packLevelNamed, samePackLevel } from '../catalogue/pack-levels/pack-levels.ts'
import type { FindStockItem } from '../catalogue/stock-items.ts'
import { isPrice } from '../vocabulary/ceilings.ts'
import { refuse } from '../vocabulary/refusal.ts'
import type { CheckAction } from './protected-actions.ts'

/** A price that only one sale is to have. The pack is named as the product spells it now, however it was asked for. */
export const openPriceChangeCheck =
  (findStockItem: FindStockItem): CheckAction<'priceChange'> =>
  async (trx, { stockItemId: asked, packLevel, unitPrice }) => {
    const { stockItemId, packLevels, prices } = await findStockItem(trx, asked)
    const name = typeof packLevel === 'string' ? packLevel.trim() : ''
    const level = packLevelNamed(packLevels, name)
    const listed = prices.find(price => samePackLevel(price.packLevel, name))
    if (!level || !listed) return refuse('packLevelNotSold', `This Stock Item isn't sold by the ${name}.`)
    if (!isPrice(unitPrice)) {
      return refuse('invalidPriceChange', "A price is a whole number of the currency's minor units, zero or more.")
    }
    if (unitPrice === listed.price) refuse('invalidPriceChange', 'That is already its price.')
    return { kind: 'priceChange', stockItemId, packLevel: level.name, unitPrice }
  }
