/** A list about stock as the screen shows it, but whole, and with what the person who saves it may see. */
import { type Core, DomainError } from '@corvessa/domain-core'
import type {
  AbcRow,
  DeadStockRow,
  Demand,
  DemandRow,
  ExpiryRiskRow,
  MoverRow,
  ReorderRow,
  StockListQuestion,
  StockOutRow,
  StockRow,
} from '@corvessa/domain-core/rules'
import { isRecord } from '@corvessa/domain-core/signed'
import type { analyticsExport } from '../../shared/texts/analyticsExport.ts'
import { t } from '../../shared/texts/index.ts'
import { type Column, headingOf, linesOf, type Money, text, whole } from './csv.ts'
import type { FileToSave } from './exports.ts'

type Reads = Pick<Core, 'query' | 'wholeStockList'>

/** All rows are worked out at once: page by page, a sale meanwhile would move some over a page's edge. */
export const stockListFile = async (core: Reads, request: unknown, money: Money): Promise<FileToSave> => {
  const asked = checked(request)
  const person = await core.query({ type: 'session' })
  if (!person?.owner && !person?.permissions.includes('exportData')) {
    throw new DomainError('notPermitted', 'Only an Owner or a manager saves the stock analytics.')
  }
  const costs = person.owner || person.permissions.includes('viewCostsAndMargins')
  const name = t('analyticsExport.fileName', { what: nameOf(asked), day: asked.day })
  return { name, ...(await tableOf(core, asked, costs, money)) }
}

const LISTS = [
  'reorderSuggestions',
  'demand',
  'stockOuts',
  'expiryRisk',
  'abc',
  'movers',
  'deadStock',
] satisfies StockListQuestion['type'][]
const WRITTEN_DAY = /^\d{4}-\d{2}-\d{2}$/

/** Checks the name of the list and its day. The records check the rest of the question. */
const checked = (request: unknown): StockListQuestion => {
  const query = isRecord(request) && isRecord(request.query) ? request.query : {}
  const isList = LISTS.some(list => list === query.type)
  if (!isList || typeof query.day !== 'string' || !WRITTEN_DAY.test(query.day))
    throw new Error('Not an analytics export.')
  return query as unknown as StockListQuestion
}

const nameOf = (asked: StockListQuestion): string => {
  if (asked.type === 'abc') return t(`analyticsExport.name.abc.${asked.basis ?? 'sales'}`)
  if (asked.type === 'movers') return t(`analyticsExport.name.movers.${asked.kind ?? 'fast'}`)
  if (asked.type === 'expiryRisk' && asked.stock === 'expired') return t('analyticsExport.name.expiryRisk.expired')
  return t(`analytics.title.${asked.type}`)
}

const tableOf = async (core: Reads, asked: StockListQuestion, costs: boolean, money: Money) => {
  switch (asked.type) {
    case 'reorderSuggestions':
      return table(await core.wholeStockList(asked), REORDER)
    case 'demand':
      return table(await core.wholeStockList(asked), DEMAND)
    case 'stockOuts':
      return table(await core.wholeStockList(asked), stockOuts(money))
    case 'expiryRisk':
      return table(await core.wholeStockList(asked), expiryRisk(costs, money))
    case 'abc':
      return table(await core.wholeStockList(asked), abc(asked.basis === 'margin', money))
    case 'movers':
      return table(await core.wholeStockList(asked), MOVERS)
    case 'deadStock':
      return table(await core.wholeStockList(asked), deadStock(costs, money))
  }
}

const WRITTEN_AT_ONCE = 1000

const table = <Row>({ rows }: { rows: readonly Row[] }, columns: readonly Column<Row>[]) => ({
  heading: headingOf(columns),
  parts: partsOf(columns, rows),
})

async function* partsOf<Row>(columns: readonly Column<Row>[], rows: readonly Row[]) {
  for (let from = 0; from < rows.length; from += WRITTEN_AT_ONCE) {
    const part = rows.slice(from, from + WRITTEN_AT_ONCE)
    yield { lines: linesOf(columns, part), rows: part.length }
  }
}

type ColumnName = NameIn<keyof typeof analyticsExport>
type NameIn<Key> = Key extends `analyticsExport.col.${infer Name}` ? Name : never

const column = <Row>(title: ColumnName, cell: Column<Row>['cell']): Column<Row> => ({
  title: t(`analyticsExport.col.${title}`),
  cell,
})

const PRODUCT = column<StockRow>('product', ({ name, strength }) => text(strength ? `${name} ${strength}` : name))
const NAMED = [PRODUCT, column<StockRow>('baseUnit', ({ baseUnit }) => text(baseUnit))]
const ON_HAND = column<{ onHand: number }>('onHand', ({ onHand }) => whole(onHand))
const IN_DATE = column<{ unexpired: number }>('unexpired', ({ unexpired }) => whole(unexpired))
/** The units sold, and in how many days in stock. Without enough history the units are left empty. */
const SOLD = [
  column<{ demand: Demand }>('unitsSold', ({ demand }) => whole(demand.state === 'enough' ? demand.units : null)),
  column<{ demand: Demand }>('inStockDays', ({ demand }) => whole(demand.inStockDays)),
]

const REORDER: readonly Column<ReorderRow>[] = [
  ...NAMED,
  ON_HAND,
  IN_DATE,
  column('daysOfCover', ({ daysOfCover }) => whole(daysOfCover)),
  column('rule', ({ target }) => text(t(`analyticsExport.rule.${target.kind}`))),
  column('target', ({ target }) => whole(target.kind === 'reorderLevel' ? target.baseUnits : target.days)),
  column('shortBy', ({ shortBy }) => whole(shortBy)),
  column('packsToOrder', ({ order }) => whole(order.packs)),
  column('packLevel', ({ order }) => text(order.packLevel)),
  column('baseUnitsPerPack', ({ order }) => whole(order.baseUnits)),
]

const DEMAND: readonly Column<DemandRow>[] = [
  ...NAMED,
  ON_HAND,
  IN_DATE,
  ...SOLD,
  column('daysOfCover', ({ demand }) => whole(demand.state === 'enough' ? demand.daysOfCover : null)),
]

const stockOuts = (money: Money): readonly Column<StockOutRow>[] => [
  ...NAMED,
  column('daysOut', ({ daysOut }) => whole(daysOut)),
  column('inStockDays', ({ inStockDays }) => whole(inStockDays)),
  column('packsLost', ({ salesLost }) => whole(salesLost?.packs)),
  column('packLevel', ({ salesLost }) => text(salesLost?.pack.packLevel)),
  column('salesLost', ({ salesLost }) => money(salesLost?.value)),
]

const valueAtCost = (costs: boolean, money: Money): readonly Column<{ value?: number | null }>[] =>
  costs ? [column('valueAtCost', ({ value }) => money(value))] : []

const expiryRisk = (costs: boolean, money: Money): readonly Column<ExpiryRiskRow>[] => [
  ...NAMED,
  column('batch', ({ batchNumber }) => text(batchNumber ?? t('batch.noNumber'))),
  column('expiry', ({ expiry }) => text(expiry)),
  column('daysLeft', ({ daysLeft }) => whole(daysLeft)),
  column('inBatch', ({ quantity }) => whole(quantity)),
  column('atRisk', ({ atRisk }) => whole(atRisk)),
  ...valueAtCost(costs, money),
]

const abc = (byMargin: boolean, money: Money): readonly Column<AbcRow>[] => [
  column('rank', ({ rank }) => whole(rank)),
  PRODUCT,
  column('class', ({ abc }) => text(abc)),
  column('sales', ({ sales }) => money(sales)),
  ...(byMargin
    ? [column<AbcRow>('cost', ({ cost }) => money(cost)), column<AbcRow>('margin', ({ value }) => money(value))]
    : []),
]

const MOVERS: readonly Column<MoverRow>[] = [
  ...NAMED,
  ON_HAND,
  ...SOLD,
  column('place', ({ rank }) => whole(rank?.place)),
  column('ranked', ({ rank }) => whole(rank?.of)),
]

const deadStock = (costs: boolean, money: Money): readonly Column<DeadStockRow>[] => [
  ...NAMED,
  ON_HAND,
  column('newerThan90Days', ({ newerThan90Days }) =>
    text(t(newerThan90Days ? 'analyticsExport.yes' : 'analyticsExport.no')),
  ),
  ...valueAtCost(costs, money),
]
