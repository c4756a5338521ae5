/** What an entry does to the stock items that it touches: how much there is, how their days closed, and what they cost. */
import { isDatabaseFailure } from '../database/failure.ts'
import { underSavepoint } from '../database/savepoint.ts'
import type { Transaction } from '../database/tables.ts'
import type { Entry } from '../log/entry.ts'
import { byCodeUnits } from '../log/position.ts'
import { readEntry } from '../log/reads.ts'
import { flagDerived } from '../oversight/exceptions.ts'
import { type Deferred, type DeferredStock, deferStock } from './deferred.ts'
import type { StockRules } from './engine.ts'

export const applyStock = async (
  stock: StockRules,
  trx: Transaction,
  entry: Entry,
  position: string,
  touched: readonly string[],
  deferred: Deferred | undefined,
): Promise<void> => {
  for (const stockItemId of [...new Set(touched)].sort(byCodeUnits)) {
    const judgedFrom = await stock.judgedFrom(trx, entry, stockItemId, position)
    if (deferred) deferStock(deferred, stockItemId, { from: position, entry, judgedFrom })
    else {
      await stock.recompute(trx, stockItemId, position)
      await costStock(stock, trx, stockItemId, { from: position, judgedFrom })
    }
  }
}

export const costStock = async (
  stock: StockRules,
  trx: Transaction,
  stockItemId: string,
  { from, judgedFrom }: Pick<DeferredStock, 'from' | 'judgedFrom'>,
): Promise<void> => {
  if (judgedFrom !== null) await stock.judgeDays(trx, stockItemId, judgedFrom)
  await stock.cost(trx, stockItemId, from)
}

/** Runs the work on one stock item. If it fails, the item is flagged, and the others go on. Answers whether it worked. */
export const guardStock = async (
  trx: Transaction,
  stockItemId: string,
  from: string,
  because: Entry | string,
  work: () => Promise<unknown>,
): Promise<boolean> => {
  try {
    await underSavepoint(trx, 'deferred_stock', work)
    return true
  } catch (error) {
    if (isDatabaseFailure(error)) throw error
    const entry = typeof because === 'string' ? (await readEntry(trx, because))! : because
    await flagDerived(trx, `problem:stock:${stockItemId}`, entry, from, {
      kind: 'mergeProblem',
      subject: 'stock',
      detail: entry.type,
      stockItemId,
    })
    return false
  }
}
