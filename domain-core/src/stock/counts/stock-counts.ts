/**
 * Staff count what is on the shelves while selling goes on. A count is filled on the PC on which it was started, one line
 * for each stock item, then finished, and approved or discarded at any PC. Whoever counts is not shown what should be there.
 */
import { sql } from 'kysely'
import type { FindStockItem } from '../../catalogue/stock-items.ts'
import { prepared } from '../../database/prepared.ts'
import { latestStands } from '../../database/standing.ts'
import type { Row } from '../../database/table.ts'
import type { Transaction } from '../../database/tables.ts'
import { MAX_ENTRY_BYTES } from '../../log/append.ts'
import type { ActivityLine } from '../../oversight/activity-line.ts'
import type { RequireActor, WriteAs } from '../../people/actor.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, isText, listOf, orNone } from '../../projections/payload-fields.ts'
import { isSum } from '../../vocabulary/ceilings.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { countingAt, type countLineHistory, readCount, stockCountLines, type stockCounts } from './count-records.ts'
import { type AskedPart, type CountPart, isCountPart, readParts } from './counted-packs.ts'

interface CountNoted {
  countId: string
  by: string
}

export interface StockItemCounted extends CountNoted {
  stockItemId: string
  /** Null when the line is taken back. */
  counted: number | null
  parts: CountPart[]
}

export interface StockCountsDeps {
  scope: Scope
  device: { id: string }
  ids: { next(): string }
  writeAs: WriteAs
  requireActor: RequireActor
  findStockItem: FindStockItem
}

export const openStockCounts = (deps: StockCountsDeps) => {
  const { scope, device, ids, writeAs, requireActor, findStockItem } = deps

  const stillCounting = async (trx: Transaction, asked: unknown): Promise<string> => {
    const { countId, status, deviceId } = await readCount(trx, scope, asked)
    return status === 'counting' && deviceId === device.id
      ? countId
      : refuse('stockCountNotCounting', "This Stock Count isn't being counted on this PC.")
  }

  return {
    commands: {
      startStockCount: async () => {
        const countId = ids.next()
        await writeAs('receiveStock', async (trx, add, { staff }) => {
          if (await countingAt(trx, scope, device.id)) {
            refuse('stockCountInProgress', 'A Stock Count is being counted on this PC: finish or discard it first.')
          }
          await add('stockCountStarted', { countId, by: staff.staffMemberId })
        })
        return { countId }
      },

      /** If the stock item is in the count already, the new line takes the place of the old one. */
      countStockItem: async (line: { countId: string; stockItemId: string; parts: AskedPart[] }) =>
        writeAs('receiveStock', async (trx, add, { staff }) => {
          const countId = await stillCounting(trx, line.countId)
          const { stockItemId, packLevels } = await findStockItem(trx, line.stockItemId)
          const { counted, parts } = readParts(line.parts, packLevels)
          if (!(await isLine(trx, countId, stockItemId)) && (await isFull(trx, countId))) {
            refuse(
              'stockCountFull',
              'This Stock Count holds as much as can be approved at once: finish it, and start another for the rest.',
            )
          }
          await add('stockItemCounted', { countId, stockItemId, counted, parts, by: staff.staffMemberId })
          return { counted }
        }),

      uncountStockItem: async (line: { countId: string; stockItemId: string }) => {
        await writeAs('receiveStock', async (trx, add, { staff }) => {
          const countId = await stillCounting(trx, line.countId)
          const { stockItemId } = line
          if (typeof stockItemId !== 'string' || !(await isLine(trx, countId, stockItemId))) return
          await add('stockItemCounted', { countId, stockItemId, counted: null, parts: [], by: staff.staffMemberId })
        })
        return {}
      },

      finishStockCount: async (count: { countId: string }) => {
        await writeAs('receiveStock', async (trx, add, { staff }) => {
          const countId = await stillCounting(trx, count.countId)
          if (!(await anyLine.first(trx, { countId }))) {
            refuse('emptyStockCount', 'Nothing has been counted yet: count a Stock Item, or discard the count.')
          }
          await add('stockCountFinished', { countId, by: staff.staffMemberId })
        })
        return {}
      },

      discardStockCount: async (count: { countId: string }) => {
        await writeAs(null, async (trx, add, { staff }) => {
          const { countId, status, deviceId } = await readCount(trx, scope, count.countId)
          await requireActor(trx, status === 'counting' ? 'receiveStock' : 'approveStockChanges')
          if (status === 'approved') refuse('stockCountApproved', 'This Stock Count is approved already.')
          if (status === 'discarded') refuse('stockCountDiscarded', 'This Stock Count was discarded already.')
          if (status === 'counting' && deviceId !== device.id) {
            refuse('stockCountNotCounting', 'This Stock Count is being counted on another PC.')
          }
          await add('stockCountDiscarded', { countId, by: staff.staffMemberId })
        })
        return {}
      },
    },
  }
}

const isLine = async (trx: Transaction, countId: string, stockItemId: string): Promise<boolean> =>
  ((await lineOf.first(trx, { countId, stockItemId }))?.counted ?? null) !== null

const lineOf = prepared((db, p: { countId: string; stockItemId: string }) =>
  db
    .selectFrom('stock_count_lines')
    .select('counted')
    .where('count_id', '=', p.countId)
    .where('stock_item_id', '=', p.stockItemId),
)

const anyLine = prepared((db, p: { countId: string }) =>
  db
    .selectFrom('stock_count_lines')
    .select('stock_item_id')
    .where('count_id', '=', p.countId)
    .where('counted', 'is not', null)
    .limit(sql.lit(1)),
)

/**
 * How many bytes of its entry an approval needs at most: for each line, and for each batch, which it names as expected and as
 * moved. A stock item without a batch gets a new one.
 */
const LINE_BYTES = 300
const BATCH_BYTES = 170
/** Kept free for the rest of the entry, and for what moves while the count goes on. */
const SPARE_BYTES = 100_000

/** Answers whether another line might make the count too large to be approved, since its approval is one entry. */
const isFull = async (trx: Transaction, countId: string): Promise<boolean> =>
  (await approvalBytes(trx, countId)) > MAX_ENTRY_BYTES - SPARE_BYTES

export const approvalBytes = async (trx: Transaction, countId: string): Promise<number> => {
  const size = await sizeOf.first(trx, { countId })
  return Number(size?.lines ?? 0) * LINE_BYTES + Number(size?.batches ?? 0) * BATCH_BYTES
}

const sizeOf = prepared((db, p: { countId: string }) =>
  db
    .selectFrom('stock_count_lines as line')
    .leftJoin('batch_quantities as held', join =>
      join.onRef('held.stock_item_id', '=', 'line.stock_item_id').on('held.holds', '=', sql.lit(1)),
    )
    .select(({ fn }) => [
      fn.count<number>('line.stock_item_id').distinct().as('lines'),
      fn.countAll<number>().as('batches'),
    ])
    .where('line.count_id', '=', p.countId)
    .where('line.counted', 'is not', null),
)

type Said = 'position' | 'finished_position' | 'discarded_position'
type CountColumns = Row<typeof stockCounts>

const NOTHING_SAID = {
  device_id: null,
  started_by: null,
  started_at: null,
  position: null,
  finished_by: null,
  finished_at: null,
  finished_position: null,
  discarded_by: null,
  discarded_at: null,
  discarded_position: null,
}

/** Fills some of a count's columns, unless they were filled from an earlier position. */
const firstSays = <C extends keyof CountColumns>(by: Said & C) =>
  prepared((db, said: Pick<CountColumns, C | 'id' | 'pharmacy_id'>) =>
    db
      .insertInto('stock_counts')
      .values({ ...NOTHING_SAID, ...said })
      .onConflict(conflict =>
        conflict
          .column('id')
          .doUpdateSet(said as Partial<CountColumns>)
          .where(({ eb, or, ref }) =>
            or([eb(`stock_counts.${by}`, 'is', null), eb(`stock_counts.${by}`, '>', ref(`excluded.${by}` as never))]),
          ),
      ),
  )

const start = firstSays<'device_id' | 'started_by' | 'started_at' | 'position'>('position')
const finish = firstSays<'finished_by' | 'finished_at' | 'finished_position'>('finished_position')
const discard = firstSays<'discarded_by' | 'discarded_at' | 'discarded_position'>('discarded_position')

const setLine = latestStands(stockCountLines, 'position')

const addToHistory = prepared((db, row: Row<typeof countLineHistory>) =>
  db
    .insertInto('count_line_history')
    .values(row)
    .onConflict(conflict => conflict.doNothing()),
)

const carries = fields<CountNoted>({ countId: isText, by: isText })

const countLine = ({ by }: CountNoted): ActivityLine => ({ activityType: 'stockCount', staffMemberId: by })

export const stockCountEntries = {
  stockCountStarted: entryType<CountNoted>({
    version: 1,
    carries,
    needs: 'receiveStock',
    activity: countLine,
    apply: async (
      trx,
      { pharmacyId: pharmacy_id, deviceId, correctedTime, payload: { countId: id, by } },
      position,
    ) => {
      await start(trx, { id, pharmacy_id, device_id: deviceId, started_by: by, started_at: correctedTime, position })
    },
  }),

  stockItemCounted: entryType<StockItemCounted>({
    version: 1,
    carries: fields<StockItemCounted>({
      countId: isText,
      stockItemId: isText,
      counted: orNone(isSum),
      parts: listOf(isCountPart),
      by: isText,
    }),
    needs: 'receiveStock',
    activity: ({ by, stockItemId }) => ({ activityType: 'stockCount', staffMemberId: by, goodsId: stockItemId }),
    apply: async (trx, { correctedTime: at, payload }, position) => {
      const { countId, stockItemId, counted, parts, by } = payload
      const line = { count_id: countId, stock_item_id: stockItemId, position }
      await addToHistory(trx, line)
      await setLine(trx, { ...line, counted, parts: JSON.stringify(parts), at, by })
      // If the count is approved already, the approval is corrected by what moved before this counting.
      return { stockItemIds: [stockItemId] }
    },
  }),

  stockCountFinished: entryType<CountNoted>({
    version: 1,
    carries,
    needs: 'receiveStock',
    activity: countLine,
    apply: async (trx, { pharmacyId: pharmacy_id, correctedTime, payload: { countId: id, by } }, position) => {
      const finished = { finished_by: by, finished_at: correctedTime, finished_position: position }
      await finish(trx, { id, pharmacy_id, ...finished })
    },
  }),

  /** Needs no fixed permission: which one it takes depends on how far the count had got. */
  stockCountDiscarded: entryType<CountNoted>({
    version: 1,
    carries,
    needs: null,
    activity: countLine,
    apply: async (trx, { pharmacyId: pharmacy_id, correctedTime, payload: { countId: id, by } }, position) => {
      const discarded = { discarded_by: by, discarded_at: correctedTime, discarded_position: position }
      await discard(trx, { id, pharmacy_id, ...discarded })
    },
  }),
}
