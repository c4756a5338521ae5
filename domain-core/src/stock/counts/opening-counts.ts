/**
 * The opening count is what a pharmacy already had of a stock item when it began to use the system: all of its stock, batch
 * by batch where the packs tell. A stock item has one. From then on only a stock count puts its stock right.
 */
import { mergedHere } from '../../catalogue/merges/followed-merges.ts'
import type { PackLevel } from '../../catalogue/pack-levels/pack-levels.ts'
import { type LevelPrice, stockItemFor } from '../../catalogue/products.ts'
import type { FindStockItem, StockProduct } from '../../catalogue/stock-items.ts'
import { prepared } from '../../database/prepared.ts'
import { bigint, index, integer, type Row, table, text } from '../../database/table.ts'
import type { Transaction } from '../../database/tables.ts'
import type { Add } from '../../log/write-entries.ts'
import type { Actor, WriteAs } from '../../people/actor.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, isCount, isText, listOf, maybe } from '../../projections/payload-fields.ts'
import { isChange, isPrice, isSum } from '../../vocabulary/ceilings.ts'
import { isWholeNumber, trimmedOrNull, type Unchecked } from '../../vocabulary/checks.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { readExpiry, refuseLongNumber } from '../batches/batch-details.ts'
import { firstOriginOf } from '../batches/batches.ts'
import { readHeld, takeBackMovements } from '../stock-movements.ts'
import {
  type BatchMovement,
  batchesHeld,
  clearUnbatched,
  type FoundBatch,
  isBatchMovement,
  isFoundBatch,
  makeFoundBatches,
  moveBatches,
  settle,
  unknownBatch,
  withEmptied,
} from './count-settling.ts'
import { type AskedPart, levelCalled, readParts } from './counted-packs.ts'
import { isCounted, markCounted } from './counted-stock-items.ts'
import { standingAmong } from './first-stands.ts'

/** The first by position stands for its stock item. */
export const openingCounts = table(
  'opening_counts',
  { entry_id: text, stock_item_id: text, position: text, at: bigint },
  ['entry_id'],
  { indexes: [index('opening_counts_stock_item', ['stock_item_id', 'position'])] },
)

/** The rows of a workbook that were taken in, so that the same workbook can be given again without counting twice. */
export const openingImportRows = table(
  'opening_import_rows',
  {
    /** The workbook, by the hash of what it holds. */
    file: text,
    row: integer,
    entry_id: text,
    stock_item_id: text,
  },
  ['file', 'row', 'entry_id'],
)

/** Where an imported count comes from. */
export interface WorkbookRows {
  file: string
  rows: number[]
}

export interface OpeningCount {
  stockItemId: string
  counted: number
  /** On record when it was counted. */
  expected: number
  newBatches: FoundBatch[]
  movements: BatchMovement[]
  by: string
  source?: WorkbookRows
}

/** The count of one batch. Without any details it is for stock whose batches can't be told apart. */
export interface OpeningBatch {
  parts: AskedPart[]
  /** The pack in which a new batch is kept. If it is missing, that of the first part. */
  packLevel?: string | null
  batchNumber?: string | null
  /** A date, or a month, which means its last day. */
  expiry?: string | null
  costPerPack?: number | null
}

export interface NewOpeningCount {
  stockItemId?: string
  /** A product that is not stocked yet is stocked with it, at these prices. */
  productId?: string
  prices?: LevelPrice[]
  batches: OpeningBatch[]
}

export type OpeningCountIn = (
  trx: Transaction,
  add: Add,
  actor: Actor,
  count: NewOpeningCount,
  source: WorkbookRows | null,
) => Promise<{ stockItemId: string; counted: number }>

export interface OpeningCountsDeps {
  scope: Scope
  ids: { next(): string }
  writeAs: WriteAs
  findStockItem: FindStockItem
  stockProduct: StockProduct
  today: () => string
}

export const openOpeningCounts = ({ scope, ids, writeAs, findStockItem, stockProduct, today }: OpeningCountsDeps) => {
  const stockItemOf = async (trx: Transaction, add: Add, actor: Actor, count: NewOpeningCount): Promise<string> => {
    const { stockItemId, productId, prices = [] } = count
    if (typeof stockItemId === 'string') return stockItemId
    if (typeof productId !== 'string') return refuse('unknownStockItem', 'Say what was counted.')
    const stocked =
      (await stockItemFor(trx, scope, productId)) ??
      (await mergedHere(trx, scope.pharmacyId, [productId])).get(productId)
    if (stocked) return stocked.stockItemId
    return stockProduct(trx, add, actor, { productId, prices, atSale: !actor.permissions.has('editStockItems') })
  }

  /** Records an opening count within a transaction, which may hold many of them. */
  const openingCountIn: OpeningCountIn = async (trx, add, actor, count, source) => {
    const { stockItemId, packLevels } = await findStockItem(trx, await stockItemOf(trx, add, actor, count))
    if (await isCounted(trx, stockItemId)) {
      refuse('alreadyCounted', 'This Stock Item has been counted already: correct it with a Stock Count.')
    }
    const opening = await openingStock(trx, stockItemId, packLevels, count.batches, today(), () => ids.next())
    const by = actor.staff.staffMemberId
    await add('openingCount', { stockItemId, ...opening, by, ...(source && { source }) })
    return { stockItemId, counted: opening.counted }
  }

  return {
    openingCountIn,
    commands: {
      recordOpeningCount: async (count: NewOpeningCount) => {
        if (!Array.isArray(count.batches) || count.batches.length === 0) {
          refuse('invalidQuantity', 'Say how many were counted.')
        }
        return writeAs('receiveStock', (trx, add, actor) => openingCountIn(trx, add, actor, count, null))
      },
    },
  }
}

/**
 * Works out the movements that bring all stock on record to what was counted: batch by batch for the named batches, and the
 * others all together.
 */
const openingStock = async (
  trx: Transaction,
  stockItemId: string,
  packLevels: readonly PackLevel[],
  asked: readonly OpeningBatch[],
  day: string,
  newId: () => string,
): Promise<Pick<OpeningCount, 'counted' | 'expected' | 'newBatches' | 'movements'>> => {
  const held = await batchesHeld(trx, await readHeld(trx, stockItemId))
  const batches = await withEmptied(trx, stockItemId, held.batches)
  const numbered = new Map<string, string>()
  for (const { batchId, batchNumber } of batches.toReversed()) {
    if (batchNumber !== null) numbered.set(folded(batchNumber), batchId)
  }

  const named = new Map<string, number>()
  const newBatches: FoundBatch[] = []
  const movements: BatchMovement[] = []
  const add = (found: FoundBatch, baseUnits: number) => {
    newBatches.push(found)
    movements.push({ batchId: found.batchId, baseUnits })
  }
  let unnamed = 0
  let total = 0
  for (const line of asked) {
    const { counted, level, ...details } = readLine(line ?? {}, packLevels)
    const { batchNumber, expiry, costPerPack } = details
    total += counted
    const batchId = batchNumber === null ? undefined : numbered.get(folded(batchNumber))
    if (batchNumber === null && expiry === null && costPerPack === null) unnamed += counted
    else if (batchId !== undefined) named.set(batchId, (named.get(batchId) ?? 0) + counted)
    else {
      if (batchNumber !== null) refuseLongNumber(batchNumber)
      const { name: packLevel, baseUnits: baseUnitsPerPack } = level()
      add({ batchId: newId(), packLevel, baseUnitsPerPack, ...details }, counted)
    }
  }
  if (!isSum(total)) refuse('invalidQuantity', 'That is more than a Pharmacy can hold: look at the quantities again.')

  for (const { batchId, quantity } of batches) {
    const counted = named.get(batchId)
    if (counted !== undefined && counted !== quantity) movements.push({ batchId, baseUnits: counted - quantity })
  }
  const others = batches.filter(({ batchId }) => !named.has(batchId))
  const settled = settle(others, unnamed, day)
  movements.push(...settled.movements, ...clearUnbatched(held.unbatched))
  if (settled.surplus > 0) add(unknownBatch(newId(), packLevels), settled.surplus)
  return { counted: total, expected: held.total, newBatches, movements }
}

const folded = (batchNumber: string): string => batchNumber.toLocaleLowerCase('en')

const readLine = (line: Unchecked<OpeningBatch>, packLevels: readonly PackLevel[]) => {
  const { counted, parts } = readParts(line.parts, packLevels)
  const batchNumber = typeof line.batchNumber === 'string' ? trimmedOrNull(line.batchNumber) : null
  const expiry = readExpiry(line.expiry)
  const { costPerPack = null } = line
  if (costPerPack !== null && !isWholeNumber(costPerPack, 0)) {
    return refuse('invalidAmount', "A cost is a whole number of the currency's minor units, zero or more.")
  }
  if (costPerPack !== null && !isPrice(costPerPack)) {
    return refuse('invalidAmount', 'That costs more than a pack can: look at the cost again.')
  }
  /** The pack in which a new batch is kept. */
  const level = (): PackLevel => {
    const asked = line.packLevel ?? parts.find(({ packLevel }) => packLevel !== null)?.packLevel ?? null
    return asked === null ? (packLevels[0] ?? { name: '', baseUnits: 1 }) : levelCalled(asked, packLevels)
  }
  return { counted, batchNumber, expiry, costPerPack, level }
}

const countsOf = prepared((db, p: { stockItemId: string }) =>
  db.selectFrom('opening_counts').select('entry_id').where('stock_item_id', '=', p.stockItemId).orderBy('position'),
)

const addCount = prepared((db, row: Row<typeof openingCounts>) => db.insertInto('opening_counts').values(row))

const addImported = prepared((db, row: Row<typeof openingImportRows>) =>
  db
    .insertInto('opening_import_rows')
    .values(row)
    .onConflict(conflict => conflict.doNothing()),
)

export const openingCountEntries = {
  openingCount: entryType<OpeningCount>({
    version: 2,
    carries: fields<OpeningCount>({
      stockItemId: isText,
      counted: isSum,
      expected: isChange,
      newBatches: listOf(isFoundBatch),
      movements: listOf(isBatchMovement),
      by: isText,
      source: maybe(fields<WorkbookRows>({ file: isText, rows: listOf(isCount) })),
    }),
    needs: 'receiveStock',
    introduces: ({ payload: { newBatches } }) => newBatches.map(({ batchId }) => ({ kind: 'batch', id: batchId })),
    activity: ({ by, stockItemId }) => ({ activityType: 'stockCount', staffMemberId: by, goodsId: stockItemId }),
    apply: async (trx, { id: entryId, correctedTime: at, payload }, position) => {
      const { stockItemId, newBatches, movements, source } = payload
      const row = { entry_id: entryId, stock_item_id: stockItemId }
      await addCount(trx, { ...row, position, at })
      for (const place of source?.rows ?? []) await addImported(trx, { ...row, file: source?.file ?? '', row: place })
      await makeFoundBatches(trx, newBatches, { stockItemId, sourceId: entryId, position })
      const { stands, replaced } = standingAmong(await countsOf(trx, { stockItemId }), entryId)
      if (!stands) return { stockItemIds: [stockItemId] }
      const takenBack = replaced === null ? [] : await takeBackMovements(trx, replaced)
      await moveBatches(trx, { entryId, position }, stockItemId, movements)
      await markCounted(trx, { stock_item_id: stockItemId, position, at })
      return { stockItemIds: [stockItemId, ...takenBack] }
    },
    copies: {
      takenAt: (trx, { payload }) =>
        firstOriginOf(
          trx,
          payload.newBatches.map(({ batchId }) => batchId),
        ),
    },
  }),
}
