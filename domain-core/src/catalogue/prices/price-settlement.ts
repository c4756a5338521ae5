/**
 * Works out anew what a stock item is sold at, whenever something that this depends on changes: the prices given, the known
 * packs, or what the person who gave a price was allowed then.
 */
import { sql } from 'kysely'
import { prepared } from '../../database/prepared.ts'
import type { Row } from '../../database/table.ts'
import type { Db, Transaction } from '../../database/tables.ts'
import type { JudgedByRights } from '../../oversight/removal-rules.ts'
import { type Holder, type Rights, rightsAt } from '../../oversight/staff-rights.ts'
import { type LevelRow, levelRows } from '../pack-levels/kept-levels.ts'
import type { addedPackLevels } from '../products.ts'
import type { packLevelPrices } from './prices.ts'
import {
  type KnownLevels,
  levelsPriced,
  type Offer,
  priceList,
  type StandingOffer,
  standingOffers,
} from './standing-prices.ts'

const stockedItem = prepared((db, p: { id: string }) =>
  db
    .selectFrom('stock_items as item')
    .leftJoin('products as local', 'local.id', 'item.product_id')
    .select(['item.pharmacy_id', 'item.product_id', 'item.prices', 'local.pack_levels'])
    .select(({ exists, selectFrom }) =>
      exists(
        selectFrom('added_pack_levels as added')
          .select('added.position')
          .whereRef('added.product_id', '=', 'item.product_id'),
      ).as('has_added'),
    )
    .where('item.id', '=', p.id),
)

const keptOf = prepared((db, p: { pharmacy: string; item: string }) =>
  db
    .selectFrom('stock_item_levels')
    .select(['name', 'base_units', 'position'])
    .where('pharmacy_id', '=', p.pharmacy)
    .where('stock_item_id', '=', p.item)
    .orderBy('idx'),
)

const pricedOf = prepared((db, p: { pharmacy: string; item: string }) =>
  db
    .selectFrom('stock_item_priced_levels')
    .selectAll()
    .where('pharmacy_id', '=', p.pharmacy)
    .where('stock_item_id', '=', p.item)
    .orderBy('idx'),
)

/** The levels that were added to a product under the name of a pack that is priced for the stock item. */
const addedTo = prepared((db, p: { product: string; item: string }) =>
  db
    .selectFrom('added_pack_levels')
    .select(['name', 'base_units as baseUnits', 'pharmacy_id as pharmacyId'])
    .where('product_id', '=', p.product)
    .where('level_word', 'in', eb =>
      eb.selectFrom('pack_level_offers').select('pack_level_offers.level_word').where('stock_item_id', '=', p.item),
    )
    .orderBy('position'),
)

const offersOf = prepared((db, p: { item: string }) =>
  db.selectFrom('pack_level_offers').selectAll().where('stock_item_id', '=', p.item),
)

const pricesOf = prepared((db, p: { item: string }) =>
  db.selectFrom('pack_level_prices').selectAll().where('stock_item_id', '=', p.item),
)

/**
 * Works out anew at what price each pack of the stock item is sold. To be called when its packs, its product or a price has
 * changed.
 */
export const settleItem = async (trx: Transaction, stockItemId: string): Promise<void> => {
  const item = await stockedItem.first(trx, { id: stockItemId })
  if (!item) return
  const here = { pharmacy: item.pharmacy_id, item: stockItemId }
  const kept = await keptOf(trx, here)
  const levels: KnownLevels = {
    pharmacyId: item.pharmacy_id,
    own: item.pack_levels === null ? null : JSON.parse(item.pack_levels),
    kept: kept.map(({ name, base_units: baseUnits }) => ({ name, baseUnits })),
    keptAt: kept[0]?.position ?? null,
    added: item.has_added ? await addedTo(trx, { product: item.product_id, item: stockItemId }) : [],
  }
  const offers = await offersOf(trx, here)
  const priced = levelsPriced(levels, offers)
  await keepPriced(trx, here, levelRows({ pharmacyId: item.pharmacy_id, stockItemId }, priced))

  const standing = standingOffers(levels, priced, offers)
  await keepPrices(trx, stockItemId, standing)
  const prices = JSON.stringify(priceList(standing))
  if (prices !== item.prices) await listPrices(trx, { id: stockItemId, prices })
}

const listPrices = prepared((db, p: { id: string; prices: string }) =>
  db.updateTable('stock_items').set({ prices: p.prices }).where('id', '=', p.id),
)

const isSameRow = <R extends object>(a: R, b: R | undefined): boolean =>
  b !== undefined && Object.entries(a).every(([column, value]) => value === b[column as keyof R])

const dropPriced = prepared((db, p: { pharmacy: string; item: string }) =>
  db.deleteFrom('stock_item_priced_levels').where('pharmacy_id', '=', p.pharmacy).where('stock_item_id', '=', p.item),
)

const addPriced = prepared((db, row: LevelRow) => db.insertInto('stock_item_priced_levels').values(row))

const keepPriced = async (
  trx: Transaction,
  here: { pharmacy: string; item: string },
  rows: readonly LevelRow[],
): Promise<void> => {
  const held = await pricedOf(trx, here)
  if (held.length === rows.length && rows.every((row, place) => isSameRow(row, held[place]))) return
  await dropPriced(trx, here)
  for (const row of rows) await addPriced(trx, row)
}

type StandingPrice = Row<typeof packLevelPrices>

const dropPrice = prepared((db, p: { item: string; level: string }) =>
  db.deleteFrom('pack_level_prices').where('stock_item_id', '=', p.item).where('pack_level', '=', p.level),
)

const addPrice = prepared((db, row: StandingPrice) => db.insertInto('pack_level_prices').values(row))

const keepPrices = async (trx: Transaction, item: string, standing: readonly StandingOffer[]): Promise<void> => {
  const held = new Map((await pricesOf(trx, { item })).map(row => [row.pack_level, row]))
  // The prices of one entry were all set by the same person at the same time.
  const judged = new Map<string, number>()
  for (const { offer, state } of standing) {
    const { pharmacy_id, pack_level, price, base, staff_member_id, at, entry_position } = offer
    const at_sale = judged.get(entry_position) ?? Number(await setAtSale(trx, offer))
    judged.set(entry_position, at_sale)
    const row: StandingPrice = {
      stock_item_id: item,
      pack_level,
      pharmacy_id,
      price,
      base,
      at_sale,
      staff_member_id,
      at,
      entry_position,
      state,
      review: Number(at_sale === 1 || state.includes('/')),
    }
    const before = held.get(pack_level)
    held.delete(pack_level)
    if (isSameRow(row, before)) continue
    if (before) await dropPrice(trx, { item, level: pack_level })
    await addPrice(trx, row)
  }
  for (const level of held.keys()) await dropPrice(trx, { item, level })
}

const itemsOfProduct = prepared((db, p: { product: string }) => itemsOf(db, p.product))

const itemsOf = (db: Db, productId: string) =>
  db
    .selectFrom('stock_items as item')
    .select('item.id')
    .where('item.pharmacy_id', 'in', eb => eb.selectFrom('stock_item_pharmacies').select('pharmacy_id'))
    .where('item.product_id', '=', productId)

/** To be called when a product's own levels have changed. */
export const settleProductPrices = async (trx: Transaction, productId: string): Promise<void> => {
  for (const { id } of await itemsOfProduct(trx, { product: productId })) await settleItem(trx, id)
}

type AddedLevelRow = Row<typeof addedPackLevels>

/**
 * The stock items whose prices an added level may change. They have a price under its name that was given for a pack of just
 * its size. If it is the first level of that name by its pharmacy, the price's size doesn't matter.
 */
const itemsPricedBy = prepared((db, added: AddedLevelRow) =>
  itemsOf(db, added.product_id).where(({ exists, selectFrom }) =>
    exists(
      selectFrom('pack_level_offers as offer')
        .select('offer.price')
        .whereRef('offer.stock_item_id', '=', 'item.id')
        .where('offer.level_word', '=', added.level_word)
        .where(({ or, eb, not }) =>
          or([
            eb('offer.base_units', '=', added.base_units),
            not(
              exists(
                selectFrom('added_pack_levels as earlier')
                  .select('earlier.position')
                  .where('earlier.product_id', '=', added.product_id)
                  .where('earlier.level_word', '=', added.level_word)
                  .where('earlier.position', '<', added.position)
                  .where('earlier.pharmacy_id', '=', added.pharmacy_id),
              ),
            ),
          ]),
        ),
    ),
  ),
)

export const settlePricesOfAdded = async (trx: Transaction, added: AddedLevelRow): Promise<void> => {
  for (const { id } of await itemsPricedBy(trx, added)) await settleItem(trx, id)
}

/**
 * Answers whether the price counts as set at a sale. It does if the person may not edit stock items, even where their PC
 * believed that they may.
 */
const setAtSale = async (trx: Transaction, offer: Offer): Promise<boolean> => {
  if (offer.at_sale === 1) return true
  if (offer.staff_member_id === null) return false
  const { staff_member_id: staff, pharmacy_id: pharmacy, entry_position: at } = offer
  return !couldEditStockItems(await rightsAt(trx, { staff, pharmacy, at }))
}

const couldEditStockItems = ({ added, owner, held }: Rights): boolean => added && (owner || held.has('editStockItems'))

/** Sets whether the prices that someone gave between two positions count as set at a sale. */
const judgePrices = prepared((db, p: Holder & { from: string; upTo: string; atSale: number }) =>
  db
    .updateTable('pack_level_prices')
    .set(({ eb, or, lit }) => ({
      at_sale: p.atSale,
      review: eb
        .case()
        .when(or([eb(sql`${p.atSale}`, '=', 1), eb('state', 'like', '%/%')]))
        .then(lit(1))
        .else(lit(0))
        .end(),
    }))
    .where('at_sale', '!=', p.atSale)
    .where(({ eb, refTuple, selectFrom }) =>
      eb(
        refTuple('stock_item_id', 'pack_level', 'entry_position'),
        'in',
        selectFrom('pack_level_offers as offer')
          .select(['offer.stock_item_id', 'offer.pack_level', 'offer.entry_position'])
          .where('offer.staff_member_id', '=', p.staff)
          .where('offer.pharmacy_id', '=', p.pharmacy)
          .where('offer.entry_position', '>=', p.from)
          .where('offer.entry_position', '<', p.upTo)
          .where('offer.at_sale', '=', 0)
          .$asTuple('stock_item_id', 'pack_level', 'entry_position'),
      ),
    ),
)

const firstStocked = prepared((db, p: Holder & { from: string }) =>
  db
    .selectFrom('pack_level_offers')
    .select('entry_position')
    .where('staff_member_id', '=', p.staff)
    .where('pharmacy_id', '=', p.pharmacy)
    .where('entry_position', '>=', p.from)
    .where('at_sale', '=', 0)
    .orderBy('entry_position')
    .limit(sql.lit(1)),
)

/**
 * Judges anew the prices with which somebody stocked products, from the position on, when it turns out that they had other
 * rights then.
 */
export const settleFirstPricesBy: JudgedByRights = async (trx, holder, from) => {
  let next = await firstStocked.first(trx, { ...holder, from })
  while (next) {
    const rights = await rightsAt(trx, { ...holder, at: next.entry_position })
    const stretch = { ...holder, from: next.entry_position, upTo: rights.upTo }
    await judgePrices(trx, { ...stretch, atSale: Number(!couldEditStockItems(rights)) })
    next = await firstStocked.first(trx, { ...holder, from: rights.upTo })
  }
}
