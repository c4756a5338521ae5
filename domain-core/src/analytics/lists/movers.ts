import { byCodeUnits } from '../../log/position.ts'
import { type ListPage, MOVER_KINDS, readChoice } from '../../vocabulary/lists.ts'
import { demandOf, type Figures, hasHistory, rateOfSale, readFigures } from './demand-figures.ts'
import type { MoverRow, MoversQuestion } from './questions.ts'
import { askedOf, itemsAsked, mostFirst, pageOf, type Reading, type ReadOptions, rowsOf } from './stock-lists.ts'

type Ranked = Figures & Pick<MoverRow, 'rank'>

/** Of all that holds stock, the fifth that sells fastest and the fifth that sells slowest. */
export const readMovers = async (
  reading: Reading,
  question: MoversQuestion,
  options: ReadOptions = {},
): Promise<ListPage<MoverRow>> => {
  const kind = readChoice(MOVER_KINDS, question.kind, 'fast', 'kind of mover')
  const asked = askedOf(question, options)
  // Whatever is searched for, each has its place among all.
  const all = await readFigures(reading, asked.day, await itemsAsked(reading, { words: [], only: {} }))
  const holding = all.filter(({ onHand }) => onHand > 0)
  const wanted = new Set((await itemsAsked(reading, asked)).map(({ stockItemId }) => stockItemId))
  const found = moversOf(holding)
    [kind]()
    .filter(({ stockItemId }) => wanted.has(stockItemId))
  return pageOf(found, asked, page =>
    rowsOf(reading, page, item => {
      const { onHand, rank } = item
      return { onHand, demand: demandOf(item), rank }
    }),
  )
}

const moversOf = (holding: readonly Figures[]): Record<(typeof MOVER_KINDS)[number], () => Ranked[]> => {
  const byId = holding.filter(hasHistory).sort((a, b) => byCodeUnits(a.stockItemId, b.stockItemId))
  const ranked = mostFirst(byId, rateOfSale).map((item, at) => ({ ...item, rank: { place: at + 1, of: byId.length } }))
  const fifth = Math.floor(ranked.length / 5)
  return {
    // Where little sells, the first fifth holds what nobody bought.
    fast: () => ranked.slice(0, fifth).filter(item => rateOfSale(item) > 0),
    slow: () => ranked.slice(ranked.length - fifth).reverse(),
    notEnoughHistory: () => holding.filter(item => !hasHistory(item)).map(item => ({ ...item, rank: null })),
  }
}
