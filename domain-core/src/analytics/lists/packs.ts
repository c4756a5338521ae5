/** In which packs a stock item is sold, and came in last. */
import { type PackLevel, packLevelNamed } from '../../catalogue/pack-levels/pack-levels.ts'
import type { LevelPrice } from '../../catalogue/products.ts'
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import type { Db } from '../../database/tables.ts'
import { byCodeUnits } from '../../log/position.ts'

export interface Pack extends PackLevel {
  /** Null where nobody priced it. */
  price: number | null
}

interface Packed {
  baseUnit: string
  packLevels: readonly PackLevel[]
}

/** Priced packs that the product still has. Prices may spell them in their own way. */
export const largestSoldPack = ({ baseUnit, packLevels }: Packed, prices: readonly LevelPrice[]): Pack => {
  const packs = prices.flatMap(({ packLevel, price }) => {
    const level = packLevelNamed(packLevels, packLevel)
    return level ? [{ ...level, price }] : []
  })
  const [largest] = packs.sort((a, b) => b.baseUnits - a.baseUnits || byCodeUnits(a.name, b.name))
  return largest ?? { name: baseUnit, baseUnits: 1, price: null }
}

export const readPrices = async (db: Db, stockItemIds: readonly string[]): Promise<Map<string, LevelPrice[]>> =>
  new Map((await pricesOf(db, {}, stockItemIds)).map(({ id, prices }) => [id, JSON.parse(prices)]))

const pricesOf = preparedForTexts((db, _: object, ids) =>
  db.selectFrom('stock_items').select(['id', 'prices']).where('id', 'in', ids),
)
