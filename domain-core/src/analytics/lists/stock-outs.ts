import { type ListPage, readChoice, STOCK_OUT_SORTS } from '../../vocabulary/lists.ts'
import { type Figures, hasHistory, readFigures } from './demand-figures.ts'
import { largestSoldPack, type Pack, readPrices } from './packs.ts'
import type { StockOutRow, StockOutsQuestion } from './questions.ts'
import { askedOf, itemsAsked, mostFirst, pageOf, type Reading, type ReadOptions, rowsOf } from './stock-lists.ts'

/** Stock items that ran out, for how long, and how much would have been sold then. */
export const readStockOuts = async (
  reading: Reading,
  question: StockOutsQuestion,
  options: ReadOptions = {},
): Promise<ListPage<StockOutRow>> => {
  const sort = readChoice(STOCK_OUT_SORTS, question.sort, 'daysOut', 'order of stock-outs')
  const asked = askedOf(question, options)
  const figures = await readFigures(reading, asked.day, await itemsAsked(reading, asked))
  const found = figures.filter(({ daysOut }) => daysOut > 0)
  const inOrder = sort === 'name' ? found : mostFirst(found, ({ daysOut }) => daysOut)
  return pageOf(inOrder, asked, async page => {
    const prices = await readPrices(
      reading.db,
      page.map(({ stockItemId }) => stockItemId),
    )
    return rowsOf(reading, page, item => {
      const { stockItemId, daysOut, inStockDays } = item
      const pack = largestSoldPack(item, prices.get(stockItemId) ?? [])
      return { daysOut, inStockDays, salesLost: salesLost(item, pack, options.money === true) }
    })
  })
}

/** What would have sold on the days out, going by the days in stock. */
const salesLost = (item: Figures, { name, baseUnits, price }: Pack, money: boolean): StockOutRow['salesLost'] => {
  if (!hasHistory(item) || price === null) return null
  // Multiplied, these can be more than a number can hold.
  const lost = BigInt(item.daysOut) * BigInt(item.units)
  const perPack = BigInt(item.inStockDays) * BigInt(baseUnits)
  return {
    pack: { packLevel: name, baseUnits },
    packs: Number(lost / perPack),
    ...(money && { value: Number((lost * BigInt(price)) / perPack) }),
  }
}
