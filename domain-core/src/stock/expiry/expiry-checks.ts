/**
 * Some time before a batch expires, somebody counts how much of it is really left, going by the batch number on the packs.
 *
 * 1. If there is more than on record, sales took other batches of the stock item in its place. The difference comes off those.
 * 2. If there is less, as much of it as was sold from no batch had been sold before its delivery was recorded. The rest was sold
 *    in place of the batch that goes first, and is added to that one.
 * 3. Only a difference that no other batch can account for changes the stock item's total.
 *
 * A batch is checked once for each expiry that it has. Of checks made on PCs apart the first by position stands.
 */
import type { FindStockItem } from '../../catalogue/stock-items.ts'
import { prepared } from '../../database/prepared.ts'
import { bigint, index, type Row, table, text } from '../../database/table.ts'
import type { Transaction } from '../../database/tables.ts'
import type { Entry } from '../../log/entry.ts'
import { unflagDerivedMany } from '../../oversight/exceptions.ts'
import type { WriteAs } from '../../people/actor.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, isText, listOf, orNone } from '../../projections/payload-fields.ts'
import { isCalendarDate, isExpired } from '../../vocabulary/calendar.ts'
import { isChange, isSum } from '../../vocabulary/ceilings.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { readBatch } from '../batches/batch-details.ts'
import {
  type BatchMovement,
  batchesHeld,
  type HeldStock,
  isBatchMovement,
  moveBatches,
  withEmptied,
} from '../counts/count-settling.ts'
import { type AskedPart, type CountPart, isCountPart, readParts } from '../counts/counted-packs.ts'
import { standingAmong } from '../counts/first-stands.ts'
import { readHeld, takeBackMovements } from '../stock-movements.ts'

/** The first check by position stands for its batch and expiry. */
export const expiryChecks = table(
  'expiry_checks',
  {
    entry_id: text,
    stock_item_id: text,
    batch_id: text,
    expiry: text,
    position: text,
    at: bigint,
    by: text,
    counted: bigint,
  },
  ['entry_id'],
  { indexes: [index('expiry_checks_batch', ['batch_id', 'expiry', 'position'])] },
)

export interface ExpiryChecked {
  checkId: string
  stockItemId: string
  batchId: string
  batchNumber: string | null
  expiry: string
  counted: number
  parts: CountPart[]
  /** How much of the batch was on record. */
  expected: number
  movements: BatchMovement[]
  /** How much the stock item's total changes by it. */
  totalChange: number
  by: string
}

export interface ExpiryChecksDeps {
  scope: Scope
  ids: { next(): string }
  today: () => string
  writeAs: WriteAs
  findStockItem: FindStockItem
}

export const openExpiryChecks = ({ scope, ids, today, writeAs, findStockItem }: ExpiryChecksDeps) => ({
  commands: {
    recordExpiryCheck: async (check: { batchId: string; parts: AskedPart[] }) => {
      const day = today()
      const checkId = ids.next()
      return writeAs('receiveStock', async (trx, add, { staff }) => {
        const { batchId, stockItemId, batchNumber, expiry } = await readBatch(trx, scope, check.batchId)
        if (expiry === null) return refuse('expiryUnknown', "This Batch's expiry is unknown: fill it in first.")
        if (isExpired(expiry, day)) refuse('batchExpired', 'This Batch has expired: write it off instead.')
        if (await checksOf.first(trx, { batchId, expiry })) {
          refuse('alreadyChecked', 'This Batch has been checked already for this expiry.')
        }
        const { packLevels } = await findStockItem(trx, stockItemId)
        const { counted, parts } = readParts(check.parts, packLevels)
        const held = await batchesHeld(trx, await readHeld(trx, stockItemId))
        const batches = await withEmptied(trx, stockItemId, held.batches)
        const settled = settleCheck({ ...held, batches }, batchId, counted, day)
        const { expected, movements, totalChange, soldBefore } = settled
        const said = { checkId, stockItemId, batchId, batchNumber, expiry, counted, parts }
        await add('expiryChecked', { ...said, expected, movements, totalChange, by: staff.staffMemberId })
        return { checkId, counted, expected, moved: counted - expected - totalChange, totalChange, soldBefore }
      })
    },
  },
})

/**
 * Works out the movements that bring the batch to its count, and what follows from that for the stock item's other batches.
 * `batches` are all of them, in picking order.
 */
const settleCheck = (
  { batches, unbatched }: Pick<HeldStock, 'batches' | 'unbatched'>,
  batchId: string,
  counted: number,
  day: string,
): Pick<ExpiryChecked, 'expected' | 'movements' | 'totalChange'> & { soldBefore: number } => {
  const place = batches.findIndex(batch => batch.batchId === batchId)
  const expected = batches[place]?.quantity ?? 0
  const difference = counted - expected
  if (difference === 0) return { expected, movements: [], totalChange: 0, soldBefore: 0 }

  const movements: BatchMovement[] = [{ batchId, baseUnits: difference }]
  if (difference < 0) {
    const soldBefore = Math.min(Math.max(-unbatched, 0), -difference)
    if (soldBefore > 0) movements.push({ batchId: null, baseUnits: soldBefore })
    const missing = -difference - soldBefore
    const first = batches.slice(0, Math.max(place, 0)).find(({ expiry }) => !isExpired(expiry, day))
    if (first && missing > 0) movements.push({ batchId: first.batchId, baseUnits: missing })
    return { expected, movements, totalChange: first ? 0 : 0 - missing, soldBefore }
  }
  let missing = difference
  // What is on record outside any batch lies in one, so it is taken first.
  for (const other of [{ batchId: null, expiry: null, quantity: unbatched }, ...batches.toReversed()]) {
    const taken = Math.min(other.quantity, missing)
    if (other.batchId === batchId || isExpired(other.expiry, day) || taken <= 0) continue
    movements.push({ batchId: other.batchId, baseUnits: -taken })
    missing -= taken
  }
  return { expected, movements, totalChange: missing, soldBefore: 0 }
}

const checksOf = prepared((db, p: { batchId: string; expiry: string }) =>
  db
    .selectFrom('expiry_checks')
    .select('entry_id')
    .where('batch_id', '=', p.batchId)
    .where('expiry', '=', p.expiry)
    .orderBy('position'),
)

const addCheck = prepared((db, row: Row<typeof expiryChecks>) => db.insertInto('expiry_checks').values(row))

export const expiryCheckEntries = {
  expiryChecked: entryType<ExpiryChecked>({
    version: 1,
    carries: fields<ExpiryChecked>({
      checkId: isText,
      stockItemId: isText,
      batchId: isText,
      batchNumber: orNone(isText),
      expiry: isCalendarDate,
      counted: isSum,
      parts: listOf(isCountPart),
      expected: isChange,
      movements: listOf(isBatchMovement),
      totalChange: isChange,
      by: isText,
    }),
    needs: 'receiveStock',
    exception: ({ payload: { totalChange, by, stockItemId, batchNumber } }) =>
      totalChange === 0
        ? null
        : { kind: 'expiryCheckDifference', staffMemberId: by, count: totalChange, stockItemId, batchNumber },
    activity: ({ by, stockItemId, batchNumber }) => ({
      activityType: 'stockCount',
      staffMemberId: by,
      goodsId: stockItemId,
      batchNumber,
    }),
    apply: async (trx, { id: entryId, correctedTime: at, payload }, position) => {
      const { stockItemId, batchId, expiry, counted, movements, by } = payload
      const check = { entry_id: entryId, stock_item_id: stockItemId, batch_id: batchId, expiry }
      await addCheck(trx, { ...check, position, at, by, counted })
      const { stands, replaced } = standingAmong(await checksOf(trx, { batchId, expiry }), entryId)
      if (!stands) return { stockItemIds: [stockItemId] }
      const takenBack = replaced === null ? [] : await takeBackMovements(trx, replaced)
      await moveBatches(trx, { entryId, position }, stockItemId, movements)
      return { stockItemIds: [stockItemId, ...takenBack] }
    },
  }),
}

/** Of several checks of a batch and expiry, only the one that stands keeps its exception. */
export const keepFirstOfCheck = async (trx: Transaction, { type, payload }: Entry): Promise<void> => {
  if (type !== 'expiryChecked') return
  const [, ...later] = await checksOf(trx, payload as ExpiryChecked)
  await unflagDerivedMany(
    trx,
    later.map(({ entry_id }) => entry_id),
  )
}
