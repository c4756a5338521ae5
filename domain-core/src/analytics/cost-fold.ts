/**
 * Works out what each movement of a stock item was worth, at the moving average of what the item had cost.
 *
 * This starts at a position. For a new movement at the end only the last rate is read. For one that comes late, all later
 * movements of the item are worked out again. Voids and returns put goods back at the rate of their sale, whatever the stock
 * costs by then.
 */
import { sql } from 'kysely'
import { prepared } from '../database/prepared.ts'
import { remembered } from '../database/remembered.ts'
import { put } from '../database/standing.ts'
import type { Row } from '../database/table.ts'
import type { Transaction } from '../database/tables.ts'
import { entryBehind } from '../log/reads.ts'
import { readStockQuantity, type stockMovements } from '../stock/stock-movements.ts'
import { analyticsDayOf } from './analytics-day.ts'
import { type CostEvent, type CostState, stepCost } from './cost-rate.ts'
import { compareMovements, derivedKind, sourceEntryId } from './movement-order.ts'
import type { factReturnLines } from './sale-facts.ts'
import { extendDays, refreshDays } from './stock-days.ts'
import { factStockMovements, factsOfMoved } from './stock-facts.ts'

type Moved = Omit<Row<typeof stockMovements>, 'sale_id'>
type Fact = Row<typeof factStockMovements>
type ReturnLine = Row<typeof factReturnLines>

/** Works out the stock item's costs and days again, after its movements from a position on may have changed. */
export const foldStockItem = async (trx: Transaction, stockItemId: string, from: string): Promise<void> => {
  const since = { stockItemId, from }
  const moved = await movedSince(trx, since)
  const known = await factsSince(trx, since)
  const returned = await returnedSince(trx, since)
  const changed = moved.length + known.length === 0 ? [] : await costMovements(trx, since, moved, known, returned)
  for (const line of returned) if (line.restock === 0) await costWrittenOff(trx, line)
  if (changed.length === 0) return
  if (known.length === 0) await extendDays(trx, stockItemId, changed)
  else await refreshDays(trx, stockItemId, changed)
}

/** Answers the facts that it wrote, in the order of the movements, and those it deleted. */
const costMovements = async (
  trx: Transaction,
  since: Since,
  moved: readonly Moved[],
  known: readonly Fact[],
  returned: readonly ReturnLine[],
): Promise<Fact[]> => {
  const gone = new Map(known.map(fact => [keyOf(fact.entry_id, fact.part), fact]))
  const saleLines = new Map((await soldSince(trx, since)).map(line => [keyOf(line.entry_id, line.line), line]))
  const returnLines = new Map(returned.map(line => [keyOf(line.entry_id, line.part), line]))
  const quantity = await readStockQuantity(trx, since.stockItemId)
  const before = await rateBefore.first(trx, since)
  let state: CostState = {
    units: moved.reduce((units, { base_units }) => units - base_units, quantity),
    rate: before?.rate_after ?? null,
  }
  const changed: Fact[] = []
  for (const movement of moved.toSorted(compareMovements)) {
    const key = keyOf(movement.entry_id, movement.part)
    const held = gone.get(key)
    gone.delete(key)
    const saleLine = saleLines.get(key)
    const returnLine = returnLines.get(key)
    const { pharmacy_id, at, day, reason, staff_member_id } =
      held ?? (await sourceOf(trx, movement.entry_id, saleLine, returnLine))
    const { state: after, value, rate } = stepCost(state, await eventOf(trx, movement, reason, returnLine))
    state = after
    if (saleLine) await costSaleLine(trx, saleLine, rate, value)
    if (returnLine) await costReturnLine(trx, returnLine, rate, value)
    const source = { pharmacy_id, at, day, reason, staff_member_id }
    const fact = { ...movement, ...source, cost_value: value, rate_after: after.rate, taken_back: 0 }
    if (!held || !isSameMovement(held, fact)) await putFact(trx, fact)
    else if (held.cost_value !== value || held.rate_after !== after.rate || held.taken_back) await recost(trx, fact)
    else continue
    changed.push(fact)
  }
  for (const fact of gone.values()) await deleteFact(trx, fact)
  return [...changed, ...gone.values()]
}

type Source = Pick<Fact, 'pharmacy_id' | 'at' | 'day' | 'reason' | 'staff_member_id'>

/** Who moved the stock, when and why. For sales and returns their lines tell it, so that their entries needn't be read. */
const sourceOf = async (
  trx: Transaction,
  entryId: string,
  saleLine: SaleLine | undefined,
  returnLine: ReturnLine | undefined,
): Promise<Source> => {
  const dated = async (at: number, source: Omit<Source, 'at' | 'day'>) => ({
    ...source,
    at,
    day: await analyticsDayOf(trx, at),
  })
  if (saleLine) {
    const { pharmacy_id, staff_member_id, completed_at } = saleLine
    return dated(completed_at, { pharmacy_id, reason: 'sale', staff_member_id })
  }
  if (returnLine) {
    const { pharmacy_id, staff_member_id, returned_at } = returnLine
    return dated(returned_at, { pharmacy_id, reason: 'return', staff_member_id })
  }
  const { pharmacyId, at, reason, staffMemberId } = await movedBy(trx, sourceEntryId(entryId))
  return dated(at, {
    pharmacy_id: pharmacyId,
    reason: derivedKind(entryId) ?? reason,
    staff_member_id: staffMemberId,
  })
}

const eventOf = async (
  trx: Transaction,
  { entry_id, part, stock_item_id, batch_id, base_units: units, position }: Moved,
  reason: string,
  returnLine: ReturnLine | undefined,
): Promise<CostEvent> => {
  if (units > 0 && batch_id !== null && (reason === 'delivery' || reason === 'openingCount')) {
    const batch = await costOfBatch.first(trx, { batchId: batch_id, stockItemId: stock_item_id, position })
    if (batch && batch.cost_per_pack !== null && batch.base_units_per_pack > 0) {
      const { cost_per_pack: costPerPack, base_units_per_pack: baseUnitsPerPack } = batch
      return { kind: 'receipt', units, costPerPack, baseUnitsPerPack }
    }
  }
  if (units > 0 && (reason === 'void' || reason === 'return')) {
    // The movements of a void have the numbers of the sale's lines as their parts.
    const sold =
      reason === 'void'
        ? { saleId: (await movedBy(trx, entry_id)).saleId, line: part }
        : { saleId: returnLine?.sale_id ?? null, line: returnLine?.sale_line ?? null }
    const line = await soldBefore(trx, stock_item_id, sold.saleId, sold.line, position)
    if (line) return { kind: 'restock', units, rate: line.cost_rate }
  }
  return { kind: 'adjust', units }
}

/** The sale's line, if it sold this stock item before the position: then its cost is worked out already. */
const soldBefore = async (
  trx: Transaction,
  stockItemId: string,
  saleId: string | null,
  line: number | null,
  position: string,
) => (saleId === null || line === null ? undefined : lineSoldBefore.first(trx, { stockItemId, saleId, line, position }))

const costSaleLine = async (trx: Transaction, line: SaleLine, rate: number | null, value: number | null) => {
  const total = value === null ? null : Math.abs(value)
  if (line.cost_rate === rate && line.cost_total === total) return
  await putSaleCost(trx, { saleId: line.sale_id, line: line.line, rate, total })
}

const costReturnLine = async (trx: Transaction, line: ReturnLine, rate: number | null, back: number | null) => {
  if (line.cost_rate === rate && line.cost_back === back) return
  await putReturnCost(trx, { returnId: line.return_id, line: line.line, rate, back })
}

/** A written-off item brings no cost back, and moves no stock. */
const costWrittenOff = async (trx: Transaction, line: ReturnLine) => {
  const { stock_item_id, sale_id, sale_line, position } = line
  const rate = (await soldBefore(trx, stock_item_id, sale_id, sale_line, position))?.cost_rate ?? null
  await costReturnLine(trx, line, rate, rate === null ? null : 0)
}

/** For two movements with the same key. */
const isSameMovement = (a: Moved, b: Moved): boolean => a.batch_id === b.batch_id && a.base_units === b.base_units

const keyOf = (entryId: string, part: number | null): string => `${part} ${entryId}`

/** Why stock moved, by the type of the entry that moved it. */
const REASONS: { readonly [type: string]: string } = {
  delivery: 'delivery',
  sale: 'sale',
  saleVoided: 'void',
  saleReturned: 'return',
  unseenSaleReturned: 'return',
  openingCount: 'openingCount',
  stockCountApproved: 'stockCount',
  stockAdjusted: 'adjustment',
  expiryChecked: 'expiryCheck',
}

interface MovedBy {
  pharmacyId: string
  at: number
  reason: string
  staffMemberId: string | null
  saleId: string | null
}

/**
 * What a movement's row takes from its entry. Remembered, since a delivery moves many stock items, each worked out by itself.
 */
const movedBy = remembered<string, MovedBy>(
  id => id,
  async (trx, id) => {
    const entry = await entryBehind(trx, id)
    const reason = (entry && Object.hasOwn(REASONS, entry.type) && REASONS[entry.type]) || 'other'
    const told: { by?: string; approval?: { requestedBy: string }; saleId?: string } =
      !entry || ['sale', 'return', 'other'].includes(reason) ? {} : (entry.payload as object)
    return {
      pharmacyId: entry?.pharmacyId ?? '',
      at: entry?.correctedTime ?? 0,
      reason,
      staffMemberId: told.by ?? told.approval?.requestedBy ?? null,
      saleId: told.saleId ?? null,
    }
  },
)

interface Since {
  stockItemId: string
  from: string
}

const movedSince = prepared((db, p: Since) =>
  db
    .selectFrom('stock_movements')
    .select(['entry_id', 'part', 'stock_item_id', 'batch_id', 'base_units', 'position'])
    .where('stock_item_id', '=', p.stockItemId)
    .where('position', '>=', p.from),
)

/** A movement that was taken back and recorded anew is there twice. */
const factsSince = prepared((db, p: Since) =>
  factsOfMoved(db)
    .selectAll('fact')
    .where('moved.stock_item_id', '=', p.stockItemId)
    .where('moved.position', '>=', p.from)
    .unionAll(
      db
        .selectFrom('fact_stock_movements')
        .selectAll()
        .where('stock_item_id', '=', p.stockItemId)
        .where('taken_back', '=', sql.lit(1))
        .where('position', '>=', p.from),
    ),
)

const returnedSince = prepared((db, p: Since) =>
  db
    .selectFrom('fact_return_lines')
    .selectAll()
    .where('stock_item_id', '=', p.stockItemId)
    .where('position', '>=', p.from),
)

/** Found by their stock movements. An index of the lines by stock item would have to be written with every sale. */
const soldSince = prepared((db, p: Since) =>
  db
    .selectFrom('stock_movements as moved')
    .innerJoin('fact_sale_lines as sold', join =>
      join.onRef('sold.sale_id', '=', 'moved.sale_id').onRef('sold.line', '=', 'moved.part'),
    )
    .select(['sold.sale_id', 'sold.line', 'sold.entry_id', 'sold.pharmacy_id', 'sold.completed_at'])
    .select(['sold.staff_member_id', 'sold.cost_rate', 'sold.cost_total'])
    .where('moved.stock_item_id', '=', p.stockItemId)
    .where('moved.position', '>=', p.from),
)

type SaleLine = Awaited<ReturnType<typeof soldSince>>[number]

/**
 * Several movements may have one position. The one with the greatest part is the entry's own last one, or a derived one, which
 * doesn't change the rate.
 */
const rateBefore = prepared((db, p: Since) =>
  factsOfMoved(db)
    .select('rate_after')
    .where('moved.stock_item_id', '=', p.stockItemId)
    .where('moved.position', '<', p.from)
    .orderBy('moved.position', 'desc')
    .orderBy('moved.part', 'desc')
    .limit(sql.lit(1)),
)

const lineSoldBefore = prepared((db, p: { stockItemId: string; saleId: string; line: number; position: string }) =>
  db
    .selectFrom('fact_sale_lines')
    .select('cost_rate')
    .where('sale_id', '=', p.saleId)
    .where('line', '=', p.line)
    .where('stock_item_id', '=', p.stockItemId)
    .where('position', '<', p.position),
)

/**
 * If a clock was off, a count may have an earlier position than the delivery of its batch. It then does without the batch's
 * cost, as it must on a PC that hasn't heard of the delivery.
 */
const costOfBatch = prepared((db, p: { batchId: string; stockItemId: string; position: string }) =>
  db
    .selectFrom('batch_origins as origin')
    .innerJoin('batches as batch', 'batch.id', 'origin.batch_id')
    .select(['batch.cost_per_pack', 'batch.base_units_per_pack'])
    .where('origin.batch_id', '=', p.batchId)
    .where('origin.stock_item_id', '=', p.stockItemId)
    .where('origin.position', '<=', p.position),
)

const putFact = put(factStockMovements)

/** No index holds the costs: this writes the row alone. */
const recost = prepared((db, p: Fact) =>
  db
    .updateTable('fact_stock_movements')
    .set({ cost_value: p.cost_value, rate_after: p.rate_after, taken_back: 0 })
    .where('position', '=', p.position)
    .where('part', '=', p.part)
    .where('entry_id', '=', p.entry_id),
)

const deleteFact = prepared((db, p: Fact) =>
  db
    .deleteFrom('fact_stock_movements')
    .where('position', '=', p.position)
    .where('part', '=', p.part)
    .where('entry_id', '=', p.entry_id),
)

const putSaleCost = prepared((db, p: { saleId: string; line: number; rate: number | null; total: number | null }) =>
  db
    .updateTable('fact_sale_lines')
    .set({ cost_rate: p.rate, cost_total: p.total })
    .where('sale_id', '=', p.saleId)
    .where('line', '=', p.line),
)

const putReturnCost = prepared((db, p: { returnId: string; line: number; rate: number | null; back: number | null }) =>
  db
    .updateTable('fact_return_lines')
    .set({ cost_rate: p.rate, cost_back: p.back })
    .where('return_id', '=', p.returnId)
    .where('line', '=', p.line),
)
