import { byCodeUnits } from '../../log/position.ts'
import { type ListPage, MOVER_KINDS, readChoice } from '../../vocabulary/lists.ts'
import { demandOf, type Figures, hasHistory, rateOfSale, readFigures } from './demand-figures.ts'
import type { MoverRow, MoversQuestion } from './questions.ts'
import {
  type Asked,
  askedOf,
  itemsAsked,
  mostFirst,
  pageOf,
  type Reading,
  type ReadOptions,
  rowsOf,
} from './stock-lists.ts'

type MoverKind = (typeof MOVER_KINDS)[number]

type Ranked = Figures & Pick<MoverRow, 'rank'>

/** Of all items in stock, the fifth that sells fastest and the fifth that sells slowest. */
export const readMovers = async (
  reading: Reading,
  question: MoversQuestion,
  options: ReadOptions = {},
): Promise<ListPage<MoverRow>> => {
  const kind = readChoice(MOVER_KINDS, question.kind, 'fast', 'kind of mover')
  const asked = askedOf(question, options)
  const moversOf = await readEveryMover(reading, asked)
  return pageOf(moversOf(kind), asked, page =>
    rowsOf(reading, page, item => {
      const { onHand, rank } = item
      return { onHand, demand: demandOf(item), rank }
    }),
  )
}

/**
 * Ranks all items in stock once. Answers a function that gives the movers of one kind, of the stock items asked for. Their
 * places are among all, whatever is searched for.
 */
export const readEveryMover = async (reading: Reading, asked: Pick<Asked, 'day' | 'words' | 'only'>) => {
  const all = await readFigures(reading, asked.day, await itemsAsked(reading, { words: [], only: {} }))
  const movers = rankMovers(all.filter(({ onHand }) => onHand > 0))
  const wanted = new Set((await itemsAsked(reading, asked)).map(({ stockItemId }) => stockItemId))
  return (kind: MoverKind): Ranked[] => movers[kind]().filter(({ stockItemId }) => wanted.has(stockItemId))
}

const rankMovers = (holding: readonly Figures[]): Record<MoverKind, () => Ranked[]> => {
  const byId = holding.filter(hasHistory).sort((a, b) => byCodeUnits(a.stockItemId, b.stockItemId))
  const ranked = mostFirst(byId, rateOfSale).map((item, at) => ({ ...item, rank: { place: at + 1, of: byId.length } }))
  const fifth = Math.floor(ranked.length / 5)
  return {
    // When only few items sell, the first fifth also holds some that nobody bought.
    fast: () => ranked.slice(0, fifth).filter(item => rateOfSale(item) > 0),
    slow: () => ranked.slice(ranked.length - fifth).reverse(),
    notEnoughHistory: () => holding.filter(item => !hasHistory(item)).map(item => ({ ...item, rank: null })),
  }
}
