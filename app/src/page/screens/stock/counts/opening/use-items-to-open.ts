/** The list of the opening count: stock items without one, and products that aren't stocked yet. */
import { COUNT_ITEM_FILTERS, COUNT_ITEM_SORTS, calledAs, namesFirst, searchWords } from '@corvessa/domain-core/rules'
import { type RowOf, writerClient } from '../../../../kit/clients/writer-client.ts'
import { useGrowingList } from '../../../../kit/lists/growing-list.ts'
import { useListFilter } from '../../../../kit/lists/list-filter.ts'
import { useRead, useReadRows } from '../../../../kit/reads/use-read.ts'
import { type ItemToOpen, itemOfProduct } from './items-to-open.ts'

const { query } = writerClient

const PRODUCTS_LOOKED_AT = 20
const NOT_STOCKED_SHOWN = 5

export const idOfItem = ({ stockItemId, productId }: ItemToOpen): string => stockItemId ?? productId

/**
 * Puts the item first that has the typed name, since people type a name, Enter and a count at once. For "warfarin 1" that is
 * the one of 1mg, not that of 10mg, even if it was counted already and isn't listed.
 */
const meantFirst = (
  listed: readonly ItemToOpen[],
  found: ItemToOpen | undefined,
  text: string,
): readonly ItemToOpen[] => {
  if (text === '') return listed
  const typed = namesFirst(searchWords(text))
  const isListed = listed.some(({ stockItemId }) => stockItemId === found?.stockItemId)
  const all = found && found.stockItemId !== null && !isListed ? [...listed, found] : [...listed]
  const [first] = all.toSorted((one, other) => calledAs(other, typed) - calledAs(one, typed))
  return first ? [first, ...listed.filter(item => item !== first)] : []
}

export const useItemsToOpen = () => {
  const filter = useListFilter('stock.opening', {
    narrows: { filter: COUNT_ITEM_FILTERS },
    keeps: { sort: COUNT_ITEM_SORTS },
    starts: { filter: 'notYetCounted' },
  })
  const { text } = filter.asked
  const stocked = useGrowingList<typeof filter.asked, ItemToOpen>(
    filter.asked,
    question => query({ type: 'countItems', ...question }),
    idOfItem,
  )
  const products = useRead(async () => {
    if (text === '') return []
    const found = await query({ type: 'searchProducts', text, limit: PRODUCTS_LOOKED_AT })
    const meant = found[0]?.stockItem ? [await itemToOpen(found[0])] : []
    const notStocked = found.filter(({ stockItem }) => !stockItem).slice(0, NOT_STOCKED_SHOWN)
    return [...meant, ...notStocked.map(product => itemOfProduct(product))]
  }, text)
  const found = useReadRows(products, idOfItem)
  const progress = useRead(() => query({ type: 'countProgress' }))
  const notStocked = (products.latest ?? []).filter(({ stockItemId }) => stockItemId === null)
  const rows = [...meantFirst(stocked.rows, products.latest?.[0], text), ...notStocked]
  const firstNew = rows.find(({ stockItemId }) => stockItemId === null)
  const list = {
    ...stocked,
    rows,
    total: stocked.total + rows.length - stocked.rows.length,
    settled: stocked.settled && found.settled,
    refresh: () => {
      stocked.refresh()
      found.refresh()
      void progress.refresh()
    },
  }
  return { filter, list, firstNew, progress: progress.latest }
}

export const isCountedNow = async ({ productId }: ItemToOpen): Promise<boolean> =>
  (await itemToOpen(await query({ type: 'product', productId }))).counted

/**
 * A product as an item of the opening count. Its batches say whether it was counted, though not when. If they can't be read, a
 * count can be typed in, and the writer refuses a second opening count.
 */
export const itemToOpen = async (product: RowOf<'searchProducts'>): Promise<ItemToOpen> => {
  const { stockItemId } = product.stockItem ?? {}
  if (stockItemId === undefined) return itemOfProduct(product)
  const batches = await query({ type: 'stockItemBatches', stockItemId }).catch(() => null)
  return itemOfProduct(product, batches?.counted)
}
