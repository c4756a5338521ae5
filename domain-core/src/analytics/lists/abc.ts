/**
 * The stock items ranked by what they brought in, in sales or in margin: A makes the first 80 % of it, B the next 15 %, and
 * C the rest.
 */
import { byCodeUnits } from '../../log/position.ts'
import { ABC_BASES, ABC_CLASSES, ABC_SORTS, readChoice } from '../../vocabulary/lists.ts'
import { windowUpTo } from './days.ts'
import type { AbcPage, AbcQuestion } from './questions.ts'
import {
  askedOf,
  itemsAsked,
  leastFirst,
  mostFirst,
  pageOf,
  type Reading,
  type ReadOptions,
  rowsOf,
} from './stock-lists.ts'
import { readTakings, type Takings } from './takings.ts'

export const readAbc = async (reading: Reading, question: AbcQuestion, options: ReadOptions = {}): Promise<AbcPage> => {
  const basis = readChoice(ABC_BASES, question.basis, 'sales', 'basis of ABC')
  const abc = readChoice(ABC_CLASSES, question.abc, null, 'class of ABC')
  const sort = readChoice(ABC_SORTS, question.sort, 'rank', 'order of ABC')
  const asked = askedOf(question, options)
  const { costs = false, money = false } = options
  const showsValue = basis === 'sales' ? money : costs

  const takings = await readTakings(reading.db, reading.scope.pharmacyId, windowUpTo(asked.day))
  const { ranked, grand } = rankBy(basis, takings)
  const items = await itemsAsked(reading, asked)
  const found = items.flatMap(item => {
    const place = ranked.get(item.stockItemId)
    return place && (abc === null || place.abc === abc) ? [{ ...item, ...place }] : []
  })
  const inOrder = sort === 'name' ? found : leastFirst(found, item => item.rank)
  const page = await pageOf(inOrder, asked, page =>
    rowsOf(reading, page, item => ({
      rank: item.rank,
      abc: item.abc,
      ...(showsValue && { value: item.value }),
      ...(money && { sales: item.sales }),
      ...(basis === 'margin' && costs && { cost: item.cost }),
    })),
  )
  return {
    ...page,
    basis,
    ...(showsValue && { grandValue: grand }),
    unknownCost: basis === 'sales' ? null : unknownCostOf(takings, money),
  }
}

type Basis = (typeof ABC_BASES)[number]

/** An item is in class A while those ranked before it make less than 80 % of the whole, and in B up to 95 %. */
const A_BEFORE = 80
const B_BEFORE = 95

/** By margin, items of which no sale has a known cost are left out, and of the others the sales without one. */
const rankBy = (basis: Basis, takings: readonly Takings[]) => {
  const valued = takings.flatMap(item => {
    const { stockItemId, cost } = item
    if (basis === 'sales') return [{ stockItemId, sales: item.sales, cost, value: item.sales }]
    const sales = item.sales - item.unknownSales
    return item.lines > item.unknownLines ? [{ stockItemId, sales, cost, value: sales - cost }] : []
  })
  const byId = valued.sort((a, b) => byCodeUnits(a.stockItemId, b.stockItemId))
  const grand = valued.reduce((sum, { value }) => sum + Math.max(value, 0), 0)
  let ahead = 0
  const ranked = mostFirst(byId, ({ value }) => value).map((item, at) => {
    const abc = ahead * 100 < grand * A_BEFORE ? 'A' : ahead * 100 < grand * B_BEFORE ? 'B' : 'C'
    ahead += Math.max(item.value, 0)
    return { ...item, rank: at + 1, abc } as const
  })
  return { grand, ranked: new Map(ranked.map(item => [item.stockItemId, item])) }
}

const unknownCostOf = (takings: readonly Takings[], money: boolean): AbcPage['unknownCost'] => {
  const sumOf = (of: (item: Takings) => number) => takings.reduce((sum, item) => sum + of(item), 0)
  return {
    stockItems: takings.filter(({ unknownLines }) => unknownLines > 0).length,
    lines: sumOf(({ unknownLines }) => unknownLines),
    ...(money && { sales: sumOf(({ unknownSales }) => unknownSales) }),
  }
}
