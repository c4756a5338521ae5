/**
 * A product that a pharmacy added itself is merged onto its twin once the Master Catalogue lists it, or the two are kept
 * apart for good. A merge moves the stock item to the catalogue's product: its stock, batches, prices and history are the
 * stock item's, and go with it. The packs that it was sold by are kept too.
 */

import { textsIn } from '../../database/dialect.ts'
import { prepared } from '../../database/prepared.ts'
import { earliestStands } from '../../database/standing.ts'
import { index, type Row, table, text } from '../../database/table.ts'
import type { Db, Transaction } from '../../database/tables.ts'
import { byCodeUnits } from '../../log/position.ts'
import type { RequireActor, WriteAs } from '../../people/actor.ts'
import { entryType } from '../../projections/entry-type.ts'
import type { Unchecked } from '../../vocabulary/checks.ts'
import { type ListPage, optionalText, pageSize } from '../../vocabulary/lists.ts'
import { offsetPage, readOffset } from '../../vocabulary/paging.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { type ListedProduct, listedProduct, takeUpListed } from '../master-catalogue/listed-products.ts'
import { choosesLevels, settleLevels } from '../pack-levels/chosen-levels.ts'
import { type PackLevel, packLevelNamed } from '../pack-levels/pack-levels.ts'
import { findProduct, type ProductRecord, readProducts } from '../products.ts'
import { hasWords, searchWords } from '../words.ts'
import { moveBack, settleMergesOnto } from './followed-merges.ts'
import { type Twin, waitingTwins, waitingTwinsOf } from './waiting-twins.ts'

/** The earliest merge of a stock item by position stands. */
export const productMerges = table(
  'product_merges',
  {
    pharmacy_id: text,
    stock_item_id: text,
    local_product_id: text,
    /** The catalogue product that it became. */
    product_id: text,
    position: text,
  },
  ['pharmacy_id', 'stock_item_id'],
  {
    indexes: [
      index('product_merges_local', ['pharmacy_id', 'local_product_id']),
      index('product_merges_onto', ['pharmacy_id', 'product_id']),
    ],
  },
)

/** Pairs that the pharmacy said are not the same product. */
export const productMergeDeclines = table(
  'product_merge_declines',
  { pharmacy_id: text, local_product_id: text, product_id: text, position: text },
  ['pharmacy_id', 'local_product_id', 'product_id'],
)

export interface ProductMerged {
  stockItemId: string
  localProductId: string
  productId: string
  /** The packs that the local product was sold by, as this pharmacy read them. */
  levels: PackLevel[]
  listed: ListedProduct | null
  by: string
}

export interface ProductMergeDeclined {
  localProductId: string
  productId: string
  by: string
}

export interface ProductMergesDeps {
  db: Db
  scope: Scope
  writeAs: WriteAs
  requireActor: RequireActor
}

/** A stock item and the catalogue product that it may be merged onto. */
export interface MergePair {
  stockItemId: string
  productId: string
}

type MergedProduct = Pick<ProductRecord, 'productId' | 'name' | 'strength' | 'form' | 'baseUnit' | 'packLevels'>

export interface ProductMergeView {
  stockItemId: string
  local: MergedProduct
  product: MergedProduct
  via: Twin['via']
  /** In base units. */
  quantity: number
  /** The packs that the catalogue lacks, or that hold another number there. */
  keptLevels: (PackLevel & { catalogueBaseUnits: number | null })[]
}

export const openProductMerges = ({ db, scope, writeAs, requireActor }: ProductMergesDeps) => {
  const waitingPair = async (trx: Db, { stockItemId, productId }: MergePair): Promise<Twin> =>
    (await waitingTwinsOf(trx, scope, [productId])).find(twin => twin.stockItemId === stockItemId) ??
    refuse('mergeNotSuggested', "That merge isn't suggested now: it was decided, or the Products no longer match.")

  return {
    commands: {
      mergeProduct: async (pair: MergePair) => {
        await writeAs('editStockItems', async (trx, add, { staff }) => {
          const { stockItemId, localProductId, productId } = await waitingPair(trx, pair)
          const local = await findProduct(trx, scope, localProductId)
          if (!local) return refuse('mergeNotSuggested', "The Local Product isn't known here.")
          const levels = local.packLevels.map(({ name, baseUnits }) => ({ name, baseUnits }))
          const listed = await listedProduct(trx, productId)
          const by = staff.staffMemberId
          await add('productMerged', { stockItemId, localProductId, productId, levels, listed, by })
        })
        return {}
      },

      declineProductMerge: async (pair: MergePair) => {
        await writeAs('editStockItems', async (trx, add, { staff }) => {
          const { localProductId, productId } = await waitingPair(trx, pair)
          await add('productMergeDeclined', { localProductId, productId, by: staff.staffMemberId })
        })
        return {}
      },
    },

    queries: {
      productMerges: async (question: {
        text?: string
        limit?: number
        after?: string | null
      }): Promise<ListPage<ProductMergeView>> => {
        await requireActor(db, 'editStockItems')
        const offset = readOffset(question.after)
        const limit = pageSize(question.limit)
        const words = searchWords(optionalText(question.text, 'Words to find'))
        const all = await waitingTwins(db, scope)
        const locals = await namesOf(db, { ids: JSON.stringify(all.map(({ localProductId }) => localProductId)) })
        const found = locals.filter(local => hasWords(local, words))
        const nameOf = new Map(found.map(({ id, name, strength }) => [id, `${name.toLowerCase()}\n${strength ?? ''}`]))
        // Twins of the same name stay in the order of their ids.
        const twins = all
          .filter(({ localProductId }) => nameOf.has(localProductId))
          .sort((a, b) => byCodeUnits(nameOf.get(a.localProductId)!, nameOf.get(b.localProductId)!))
        const shown = twins.slice(offset, offset + limit + 1)
        const { rows, ...page } = offsetPage(shown, offset, limit, twins.length)

        const ids = rows.flatMap(({ localProductId, productId }) => [localProductId, productId])
        const products = await readProducts(db, scope, ids)
        const held = await quantitiesOf(db, { items: JSON.stringify(rows.map(({ stockItemId }) => stockItemId)) })
        const quantities = new Map(held.map(({ stock_item_id, quantity }) => [stock_item_id, quantity]))
        const views = rows.flatMap(({ stockItemId, localProductId, productId, via }): ProductMergeView[] => {
          const local = products.get(localProductId)
          const product = products.get(productId)
          if (!local || !product) return []
          const keptLevels = levelsKeptApart(local.packLevels, product.packLevels)
          const quantity = quantities.get(stockItemId) ?? 0
          return [
            { stockItemId, local: mergedProduct(local), product: mergedProduct(product), via, quantity, keptLevels },
          ]
        })
        return { ...page, rows: views }
      },
    },
  }
}

const namesOf = prepared((db, p: { ids: string }) =>
  db.selectFrom('products').select(['id', 'name', 'strength']).where('id', 'in', textsIn(db, p.ids)),
)

const mergedProduct = ({ productId, name, strength, form, baseUnit, packLevels }: ProductRecord): MergedProduct => ({
  productId,
  name,
  strength,
  form,
  baseUnit,
  packLevels,
})

const levelsKeptApart = (local: readonly PackLevel[], listed: readonly PackLevel[]): ProductMergeView['keptLevels'] =>
  local.flatMap(({ name, baseUnits }) => {
    const catalogueBaseUnits = packLevelNamed(listed, name)?.baseUnits ?? null
    return catalogueBaseUnits === baseUnits ? [] : [{ name, baseUnits, catalogueBaseUnits }]
  })

const quantitiesOf = prepared((db, p: { items: string }) =>
  db.selectFrom('stock_item_quantities').selectAll().where('stock_item_id', 'in', textsIn(db, p.items)),
)

const mergeOf = prepared((db, p: { pharmacy: string; item: string }) =>
  db.selectFrom('product_merges').selectAll().where('pharmacy_id', '=', p.pharmacy).where('stock_item_id', '=', p.item),
)

const putMerge = prepared((db, row: Row<typeof productMerges>) =>
  db
    .insertInto('product_merges')
    .values(row)
    .onConflict(conflict =>
      conflict.columns(['pharmacy_id', 'stock_item_id']).doUpdateSet(({ ref }) => ({
        local_product_id: ref('excluded.local_product_id'),
        product_id: ref('excluded.product_id'),
        position: ref('excluded.position'),
      })),
    ),
)

/** Follows the merge of a stock item that came to this PC before the stock item did. */
export const followMergeOf = async (trx: Transaction, pharmacy: string, item: string): Promise<void> => {
  const merge = await mergeOf.first(trx, { pharmacy, item })
  if (!merge) return
  await settleMergesOnto(trx, pharmacy, merge.product_id)
  await settleLevels(trx, { pharmacyId: pharmacy, stockItemId: item })
}

const putDecline = earliestStands(productMergeDeclines, 'position')

export const productMergeEntries = {
  productMerged: entryType<ProductMerged>({
    version: 1,
    needs: 'editStockItems',
    changes: choosesLevels,
    activity: ({ by, stockItemId }) => ({ activityType: 'stock', staffMemberId: by, goodsId: stockItemId }),
    apply: async (trx, { payload, pharmacyId: pharmacy }, position) => {
      const { stockItemId: item, localProductId: local, productId: product }: Unchecked<ProductMerged> = payload
      if (typeof item !== 'string' || typeof local !== 'string' || typeof product !== 'string') return
      const held = await mergeOf.first(trx, { pharmacy, item })
      if (!held || position < held.position) {
        await takeUpListed(trx, product, payload.listed)
        await putMerge(trx, {
          pharmacy_id: pharmacy,
          stock_item_id: item,
          local_product_id: local,
          product_id: product,
          position,
        })
        if (held) {
          // The stock item leaves the product of the later merge. Another one may be due there now.
          await moveBack(trx, { item })
          await settleLevels(trx, { pharmacyId: pharmacy, stockItemId: item })
          await settleMergesOnto(trx, pharmacy, held.product_id)
        }
        await settleMergesOnto(trx, pharmacy, product)
      }
    },
  }),

  productMergeDeclined: entryType<ProductMergeDeclined>({
    version: 1,
    needs: 'editStockItems',
    activity: ({ by, localProductId }) => ({ activityType: 'stock', staffMemberId: by, goodsId: localProductId }),
    apply: async (trx, { payload, pharmacyId }, position) => {
      const { localProductId, productId }: Unchecked<ProductMergeDeclined> = payload
      if (typeof localProductId !== 'string' || typeof productId !== 'string') return
      await putDecline(trx, {
        pharmacy_id: pharmacyId,
        local_product_id: localProductId,
        product_id: productId,
        position,
      })
    },
  }),
}
