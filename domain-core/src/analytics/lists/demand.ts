/*
 * Answers a page of stock items with what they hold and how they sell. Items are read first and
 * figures derived from them, but the order of paging and figures differs. For the plain list by
 * name `pageOf` cuts the items and figures follow for that page; a filter, another order or a
 * request for the whole list needs the figures of every item asked for first.
 */
import { DEMAND_HISTORY_FILTERS, DEMAND_SORTS, type ListPage, readChoice } from '../../vocabulary/lists.ts'
import { daysOfCover, demandOf, type Figures, hasHistory, rateOfSale, readFigures } from './demand-figures.ts'
import type { DemandQuestion, DemandRow } from './questions.ts'
import {
  askedOf,
  type Item,
  itemsAsked,
  leastFirst,
  mostFirst,
  pageOf,
  type Reading,
  type ReadOptions,
  rowsOf,
} from './stock-lists.ts'

/** How fast each stock item sells, and how long what is there will last. */
export const readDemand = async (
  reading: Reading,
  question: DemandQuestion,
  options: ReadOptions = {},
): Promise<ListPage<DemandRow>> => {
  const filter = readChoice(DEMAND_HISTORY_FILTERS, question.filter, 'all', 'filter of demand')
  const sort = readChoice(DEMAND_SORTS, question.sort, 'name', 'order of demand')
  const asked = askedOf(question, options)
  const items = await itemsAsked(reading, asked)
  const figuresOf = (some: readonly Item[]) => readFigures(reading, asked.day, some)
  const show = (figures: readonly Figures[]) =>
    rowsOf(reading, figures, item => {
      const { onHand, unexpired } = item
      return { onHand, unexpired, demand: demandOf(item) }
    })
  // As the screen first shows it, the list needs only the figures of its own page.
  if (filter === 'all' && sort === 'name' && !options.whole) {
    return pageOf(items, asked, async page => show(await figuresOf(page)))
  }
  const figures = await figuresOf(items)
  const found = figures.filter(item => filter === 'all' || hasHistory(item) === (filter === 'enough'))
  const inOrder = {
    name: () => found,
    // Without enough history there may be no day in stock at all, and `rateOfSale` would throw on
    // dividing by zero. 30 units over 60 days give 500,000.
    demand: () => mostFirst(found, item => (hasHistory(item) ? rateOfSale(item) : null)),
    cover: () => leastFirst(found, daysOfCover),
  }[sort]
  return pageOf(inOrder(), asked, show)
}
