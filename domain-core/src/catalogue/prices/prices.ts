/**
 * What a pack costs the customer. PCs that are apart may each price the same pack level: one price stands everywhere,
 * and the others are shown for review.
 */

import { prepared } from '../../database/prepared.ts'
import { bigint, index, integer, orNull, table, text } from '../../database/table.ts'
import type { Transaction } from '../../database/tables.ts'
import type { Entry } from '../../log/entry.ts'
import { asAdded } from '../../log/position.ts'
import type { WriteAs } from '../../people/actor.ts'
import { entryType } from '../../projections/entry-type.ts'
import { isWholeNumber, type Unchecked } from '../../vocabulary/checks.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { keptAt, LEVEL_NAME_MAX } from '../pack-levels/kept-levels.ts'
import { packLevelNamed, samePackLevel } from '../pack-levels/pack-levels.ts'
import { sellingPrice } from '../product-checks.ts'
import { findProduct, type LevelPrice } from '../products.ts'
import { standardWord } from '../words.ts'
import { settleItem } from './price-settlement.ts'
import type { Offer } from './standing-prices.ts'

/** Every price that was ever given. If a second one comes with the same key, the first stays. */
export const packLevelOffers = table(
  'pack_level_offers',
  {
    stock_item_id: text,
    pack_level: text,
    entry_position: text,
    /** Its place among the prices of its entry. */
    idx: integer,
    pharmacy_id: text,
    price: bigint,
    /** 1 for a price given when the stock item was added. */
    base: integer,
    at_sale: integer,
    staff_member_id: orNull(text),
    at: bigint,
    base_units: orNull(bigint),
    /** The pack level's name in standard spelling. */
    level_word: text,
    /**
     * The position of the list of packs that was kept when the price was given. Null when the entry doesn't say, as when a
     * product is stocked.
     */
    kept_at: orNull(text),
  },
  ['stock_item_id', 'pack_level', 'entry_position'],
  { indexes: [index('pack_level_offers_maker', ['staff_member_id', 'pharmacy_id', 'entry_position'])] },
)

/** The standing price of each pack level that has one. */
export const packLevelPrices = table(
  'pack_level_prices',
  {
    stock_item_id: text,
    pack_level: text,
    pharmacy_id: text,
    price: bigint,
    base: integer,
    at_sale: integer,
    staff_member_id: orNull(text),
    at: bigint,
    entry_position: text,
    /** The standing price, then the differing ones from low to high, joined by "/": a review holds for this state only. */
    state: text,
    /** 1 when the price is one to review. */
    review: integer,
  },
  ['stock_item_id', 'pack_level'],
  { indexes: [index('pack_level_prices_review', ['pharmacy_id', 'at'], 'review = 1')] },
)

/** A price set at a sale for a pack that had none. */
export interface PackLevelPriced {
  pharmacyId: string
  stockItemId: string
  packLevel: string
  price: number
  /** How many base units the pack held when it was priced. */
  baseUnits: number
  /** The position of the packs that the stock item kept then, if it kept any. */
  keptAt: string | null
  by: string
}

export interface PricesDeps {
  scope: Scope
  writeAs: WriteAs
}

export const openPrices = ({ scope, writeAs }: PricesDeps) => ({
  commands: {
    /** The first price of a pack. To change one takes a manager's approval at the sale. */
    priceStockItemLevel: async (priced: { stockItemId: string; packLevel: string; price: number }) => {
      const { stockItemId, packLevel, price }: Unchecked<typeof priced> = priced
      if (typeof stockItemId !== 'string' || typeof packLevel !== 'string' || !isWholeNumber(price, 0)) {
        return refuse('invalidPrice', 'Name a Stock Item, one of its Pack Levels and a price in whole minor units.')
      }
      sellingPrice(price)
      await writeAs('sell', async (trx, add, { staff }) => {
        const item = await itemHere.first(trx, { id: stockItemId, pharmacy: scope.pharmacyId })
        if (!item) return refuse('unknownStockItem', `No Stock Item ${stockItemId} here.`)
        const product = await findProduct(trx, scope, item.product_id)
        const level = packLevelNamed(product?.packLevels ?? [], packLevel)
        if (!level) return refuse('invalidPrice', `The Product has no Pack Level "${packLevel}".`)
        const prices: LevelPrice[] = JSON.parse(item.prices)
        if (prices.some(listed => samePackLevel(listed.packLevel, level.name))) {
          refuse(
            'priceAlreadySet',
            "That Pack Level has a price already: changing it needs a manager's approval at a Sale.",
          )
        }
        await add('packLevelPriced', {
          pharmacyId: scope.pharmacyId,
          stockItemId,
          packLevel: level.name,
          price,
          baseUnits: level.baseUnits,
          keptAt: await keptAt(trx, { pharmacyId: scope.pharmacyId, stockItemId }),
          by: staff.staffMemberId,
        })
      })
      return {}
    },
  },
})

const itemHere = prepared((db, p: { id: string; pharmacy: string }) =>
  db
    .selectFrom('stock_items')
    .select(['product_id', 'prices'])
    .where('id', '=', p.id)
    .where('pharmacy_id', '=', p.pharmacy),
)

const addOffer = prepared((db, row: Offer) =>
  db
    .insertInto('pack_level_offers')
    .values(row)
    .onConflict(conflict => conflict.doNothing()),
)

/**
 * The longest position that is accepted. All offers of a stock item are read whenever one is settled, so none may be without
 * end.
 */
const POSITION_MAX = 250

const sizeOrNull = (baseUnits: unknown): number | null => (isWholeNumber(baseUnits, 1) ? baseUnits : null)

/** The prices that a product was stocked with. Entries of the first version lack `by` and the packs' sizes. */
export interface BasePrices {
  stockItemId: string
  prices: (LevelPrice & { baseUnits?: number })[]
  atSale?: true
  by?: string
}

export const applyBasePrices = async (trx: Transaction, entry: Entry<BasePrices>, position: string): Promise<void> => {
  const { stockItemId, prices, atSale, by } = entry.payload
  for (const [idx, { packLevel, price, baseUnits }] of prices.entries()) {
    await addOffer(trx, {
      stock_item_id: stockItemId,
      pack_level: packLevel,
      entry_position: position,
      idx,
      pharmacy_id: entry.pharmacyId,
      price,
      base: 1,
      at_sale: Number(atSale === true),
      staff_member_id: by ?? null,
      at: entry.correctedTime,
      base_units: sizeOrNull(baseUnits),
      level_word: standardWord(packLevel),
      kept_at: null,
    })
  }
  await settleItem(trx, stockItemId)
}

export const priceEntries = {
  packLevelPriced: entryType<PackLevelPriced>({
    version: 1,
    needs: 'sell',
    activity: ({ by }) => ({ activityType: 'stock', staffMemberId: by }),
    apply: async (trx, { payload, pharmacyId, correctedTime }, position) => {
      const { stockItemId, packLevel, price, baseUnits, keptAt: kept, by }: Unchecked<PackLevelPriced> = payload
      if (payload.pharmacyId !== pharmacyId || typeof stockItemId !== 'string' || typeof by !== 'string') return
      if (typeof packLevel !== 'string' || packLevel === '' || packLevel.length > LEVEL_NAME_MAX) return
      if (!isWholeNumber(price, 0)) return
      await addOffer(trx, {
        stock_item_id: stockItemId,
        pack_level: packLevel,
        entry_position: position,
        idx: 0,
        pharmacy_id: pharmacyId,
        price,
        base: 0,
        at_sale: 1,
        staff_member_id: by,
        at: correctedTime,
        base_units: sizeOrNull(baseUnits),
        level_word: standardWord(packLevel),
        // No packs were kept, as for a local product. So packs that are chosen later count as chosen after this price, whatever
        // the clocks say.
        kept_at: kept === null ? asAdded('') : typeof kept === 'string' && kept.length <= POSITION_MAX ? kept : null,
      })
      await settleItem(trx, stockItemId)
    },
  }),
}
