/** What is wrong with a row beside the others of its product. The review shows it, and the import refuses by it. */
import type { PackLevel } from '../../catalogue/pack-levels/pack-levels.ts'
import type { LevelPrice } from '../../catalogue/products.ts'
import { standardWord } from '../../catalogue/words.ts'
import type { ImportRowRead, MatchCandidate } from './import-records.ts'
import { lacksPackSizes } from './row-packs.ts'

/**
 * - "packClash": it gives another size than the first row of its pack. Only new products take their packs from the rows.
 * - "unsized": the rows of a new product leave open what its packs hold.
 * - "needsPrice": the product isn't sold here yet, and none of its rows gives a price.
 * - "otherPrice": the product isn't sold here yet, and the price isn't that of the first row of its pack, which counts.
 *
 * Only the last of them goes in.
 */
export const PRODUCT_FAULTS = ['packClash', 'unsized', 'needsPrice', 'otherPrice'] as const
export type ProductFault = (typeof PRODUCT_FAULTS)[number]

export const keepsOut = <Fault extends string>(fault: Fault | null): fault is Exclude<Fault, 'otherPrice'> =>
  fault !== null && fault !== 'otherPrice'

export interface CountingRow {
  read: ImportRowRead
  /** Null when it counts single units, of which the product has no pack. Its price is then no pack's. */
  packLevel: string | null
}

/**
 * Judges all rows of a product, which is null when it is still to be added: the fault of each row, and the packs and prices that
 * the rows give the product. Of each pack the first size and the first price stand.
 */
export const judgeRows = (rows: readonly CountingRow[], product: Pick<MatchCandidate, 'stocked'> | null) => {
  const packs = new Map<string, PackLevel>()
  const prices = new Map<string, LevelPrice>()
  const faults = rows.map(({ read: { unitsPerPack, price }, packLevel }) => {
    if (packLevel === null || product?.stocked) return null
    const word = standardWord(packLevel)
    const baseUnits = unitsPerPack ?? 1
    const pack = packs.get(word) ?? { name: packLevel, baseUnits }
    packs.set(word, pack)
    if (!product && baseUnits !== pack.baseUnits) return 'packClash'
    if (price === null) return null
    const first = prices.get(word) ?? { packLevel: pack.name, price }
    prices.set(word, first)
    return price === first.price ? null : 'otherPrice'
  })
  const isUnsized = !product && lacksPackSizes(rows.map(({ read }) => read))
  const lacksPrice = !product?.stocked && prices.size === 0
  return {
    faults: faults.map(fault => (isUnsized ? 'unsized' : (fault ?? (lacksPrice ? 'needsPrice' : null)))),
    packLevels: [...packs.values()],
    prices: [...prices.values()],
  }
}
