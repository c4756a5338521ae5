/*
 * Answers one page of stock that sold nothing. The question fixes the day and the items,
 * `readFigures` gives their figures, and the list is filtered and put in order as a whole before
 * `pageOf` cuts the page, so that rows are built for that page alone.
 */
import { DEAD_STOCK_SORTS, type ListPage, readChoice } from '../../vocabulary/lists.ts'
import { costOf } from '../cost-rate.ts'
import { readFigures } from './demand-figures.ts'
import type { DeadStockQuestion, DeadStockRow } from './questions.ts'
import { askedOf, itemsAsked, mostFirst, pageOf, type Reading, type ReadOptions, rowsOf } from './stock-lists.ts'

/** Stock items that sold nothing in all 90 days, though there is stock of them. */
export const readDeadStock = async (
  reading: Reading,
  question: DeadStockQuestion,
  options: ReadOptions = {},
): Promise<ListPage<DeadStockRow>> => {
  const sort = readChoice(DEAD_STOCK_SORTS, question.sort, 'name', 'order of dead stock')
  const asked = askedOf(question, options)
  const figures = await readFigures(reading, asked.day, await itemsAsked(reading, asked))
  // `readFigures` raises sales below zero to zero, so an item with more units returned than sold
  // also passes.
  const found = figures.filter(({ onHand, allUnits }) => onHand > 0 && allUnits === 0)
  const inOrder = {
    name: () => found,
    onHand: () => mostFirst(found, ({ onHand }) => onHand),
    value: () => mostFirst(found, ({ onHand, rate }) => (rate === null ? null : onHand * rate)),
  }[sort]
  return pageOf(inOrder(), asked, page =>
    rowsOf(reading, page, ({ onHand, isNew, rate }) => ({
      onHand,
      newerThan90Days: isNew,
      ...(options.costs && { value: costOf(onHand, rate) }),
    })),
  )
}
