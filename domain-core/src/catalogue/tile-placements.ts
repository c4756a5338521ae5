/**
 * Which products the staff pinned to the sale screen, and which they hid from it. Two products that a merge made one have
 * one placement: the latest that was set on either.
 */
import { textsIn } from '../database/dialect.ts'
import { prepared } from '../database/prepared.ts'
import { latestStands } from '../database/standing.ts'
import { type Row, table, text } from '../database/table.ts'
import type { Db } from '../database/tables.ts'
import type { WriteAs } from '../people/actor.ts'
import { entryType } from '../projections/entry-type.ts'
import { fields, isText } from '../projections/payload-fields.ts'
import type { SettingKind } from '../projections/setting-kind.ts'
import { isOneOf } from '../vocabulary/lists.ts'
import { refuse } from '../vocabulary/refusal.ts'
import type { Scope } from '../vocabulary/scope.ts'
import { idsOfProduct, mergedHere } from './merges/followed-merges.ts'
import { hiddenTwinsAmong } from './merges/waiting-twins.ts'
import { findProduct, readProducts } from './products.ts'

export const tilePlacements = table(
  'tile_placements',
  {
    pharmacy_id: text,
    product_id: text,
    /** "auto", "pinned" or "hidden". */
    placement: text,
    set_at: text,
  },
  ['pharmacy_id', 'product_id'],
)

/** Whether the tile shows when it sells well, always, or never. */
const TILE_PLACEMENTS = ['auto', 'pinned', 'hidden'] as const
export type TilePlacement = (typeof TILE_PLACEMENTS)[number]

export interface TilePlacementSet {
  pharmacyId: string
  productId: string
  placement: TilePlacement
  by: string
}

/** Tiles in the grid, and the most products that may be pinned. */
export const TILE_COUNT = 12

export const openTilePlacements = ({ scope, writeAs }: { scope: Scope; writeAs: WriteAs }) => ({
  commands: {
    setTilePlacement: async ({ productId, placement }: { productId: string; placement: TilePlacement }) => {
      if (!isOneOf(TILE_PLACEMENTS, placement)) refuse('invalidSetting', 'A tile is pinned, hidden or automatic.')
      await writeAs('editStockItems', async (trx, add, { staff }) => {
        if (!(await findProduct(trx, scope, productId))) return refuse('unknownProduct', `No Product ${productId}.`)
        const held = await placementsOf(trx, scope, productId)
        if (standingOf(held) === placement) return
        if (placement === 'pinned') {
          const pinned = await pinnedProducts(trx, scope, await readPlacements(trx, scope))
          if (pinned.length >= TILE_COUNT) {
            refuse('tooManyPinnedTiles', 'The grid holds 12 tiles, and as many are pinned. Unpin one first.')
          }
        }
        // A product that was merged with this one may have been placed at a later position, and would go on deciding.
        const others = held.filter(row => row.product_id !== productId && readPlacement(row.placement) !== placement)
        for (const id of [productId, ...others.map(row => row.product_id)]) {
          await add('tilePlacementSet', {
            pharmacyId: scope.pharmacyId,
            productId: id,
            placement,
            by: staff.staffMemberId,
          })
        }
      })
      return {}
    },
  },
})

const readPlacement = (stored: unknown): TilePlacement => (isOneOf(TILE_PLACEMENTS, stored) ? stored : 'auto')

const storedPlacements = prepared((db, p: { pharmacy: string; products: string }) =>
  db
    .selectFrom('tile_placements')
    .select(['product_id', 'placement'])
    .where('pharmacy_id', '=', p.pharmacy)
    .where('product_id', 'in', textsIn(db, p.products))
    .orderBy('set_at', 'desc'),
)

/** The placements of the product, and of one that was merged with it, the latest first. */
const placementsOf = async (db: Db, { pharmacyId: pharmacy }: Scope, productId: string) =>
  storedPlacements(db, { pharmacy, products: JSON.stringify(await idsOfProduct(db, pharmacy, productId)) })

const standingOf = ([latest]: readonly { placement: string }[]): TilePlacement => readPlacement(latest?.placement)

export const placementOf = async (db: Db, scope: Scope, productId: string): Promise<TilePlacement> =>
  standingOf(await placementsOf(db, scope, productId))

const allPlacements = prepared((db, p: { pharmacy: string }) =>
  db
    .selectFrom('tile_placements')
    .select(['product_id', 'placement'])
    .where('pharmacy_id', '=', p.pharmacy)
    .orderBy('set_at')
    .orderBy('product_id'),
)

/**
 * Every product that is pinned or hidden, in the order in which that was set. One that was merged is there as the catalogue's
 * product.
 */
export const readPlacements = async (
  db: Db,
  { pharmacyId: pharmacy }: Scope,
): Promise<ReadonlyMap<string, TilePlacement>> => {
  const rows = await allPlacements(db, { pharmacy })
  const ids = rows.map(row => row.product_id)
  const merges = await mergedHere(db, pharmacy, ids)
  const placements = new Map<string, TilePlacement>()
  for (const row of rows) {
    const productId = merges.get(row.product_id)?.productId ?? row.product_id
    placements.delete(productId)
    placements.set(productId, readPlacement(row.placement))
  }
  for (const [productId, placement] of placements) if (placement === 'auto') placements.delete(productId)
  return placements
}

/**
 * The pinned products that can be shown: those that this PC knows, without catalogue products in whose place the pharmacy's own
 * are shown.
 */
export const pinnedProducts = async (
  db: Db,
  scope: Scope,
  placements: ReadonlyMap<string, TilePlacement>,
): Promise<string[]> => {
  const pinned = [...placements].filter(([, placement]) => placement === 'pinned').map(([productId]) => productId)
  return productsToShow(db, scope, pinned)
}

export const productsToShow = async (db: Db, scope: Scope, productIds: readonly string[]): Promise<string[]> => {
  if (productIds.length === 0) return []
  const known = await readProducts(db, scope, productIds)
  const hidden = await hiddenTwinsAmong(db, scope, productIds)
  return productIds.filter(id => known.has(id) && !hidden.has(id))
}

const setPlacement = latestStands(tilePlacements, 'set_at')

const standPlacement = prepared((db, p: Omit<Row<typeof tilePlacements>, 'pharmacy_id'>) =>
  db
    .updateTable('tile_placements')
    .set({ placement: p.placement, set_at: p.set_at })
    .where('product_id', '=', p.product_id),
)

export const tilePlacementEntries = {
  tilePlacementSet: entryType<TilePlacementSet>({
    version: 2,
    carries: fields<Omit<TilePlacementSet, 'placement'> & { placement: string }>({
      pharmacyId: isText,
      productId: isText,
      placement: isText,
      by: isText,
    }),
    needs: 'editStockItems',
    settings: { kind: 'tile', id: ({ productId }) => productId },
    activity: ({ by, productId, placement }) => ({
      activityType: 'stock',
      staffMemberId: by,
      goodsId: productId,
      note: placement,
    }),
    apply: async (trx, { pharmacyId, payload: { productId, placement } }, position) => {
      await setPlacement(trx, { pharmacy_id: pharmacyId, product_id: productId, placement, set_at: position })
    },
  }),
}

export const tileSettingKind: SettingKind = {
  fields: ['placement'],
  stand: async (trx, id, _field, { value, position }) => {
    await standPlacement(trx, { product_id: id, placement: JSON.parse(value), set_at: position })
  },
  known: { by: 'productId' },
}
