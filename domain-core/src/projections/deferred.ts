import type { Entry } from '../log/entry.ts'
import { byCodeUnits } from '../log/position.ts'
import type { Receipt } from './engine.ts'

/**
 * Work that is put off to the end of a batch of entries, and then done once: for a stock item, however many deliveries of it
 * the batch holds, and for a receipt, however many returns.
 */
export interface Deferred {
  /** The batch is the whole log in its order, read again: nobody waits, so all work is done at once. */
  readonly isReplay: boolean
  /** For each stock item, the earliest position at which the batch touched it, and the entry there. */
  readonly stock: Map<string, DeferredStock>
  readonly receipts: Map<string, { receipt: Receipt; entry: Entry; added: Set<string> | null }>
}

export interface DeferredStock {
  from: string
  entry: Entry
  /** The position from which its days are judged anew though no stock moved; null for none. */
  judgedFrom: string | null
}

export const nothingDeferred = (isReplay = false): Deferred => ({
  isReplay,
  stock: new Map(),
  receipts: new Map(),
})

/** Sorted by name, so that every PC works in the same order. */
export const inOrder = <T>(deferred: ReadonlyMap<string, T>): [string, T][] =>
  [...deferred].sort(([a], [b]) => byCodeUnits(a, b))

export const deferReceipt = (deferred: Deferred, receipt: Receipt, entry: Entry, added: string | null): void => {
  const name = `${receipt.pharmacyId} ${receipt.receiptNumber}`
  const noted = deferred.receipts.get(name)
  if (!noted) deferred.receipts.set(name, { receipt, entry, added: added === null ? null : new Set([added]) })
  else if (added === null) noted.added = null
  else noted.added?.add(added)
}

export const deferStock = ({ stock }: Deferred, stockItemId: string, next: DeferredStock): void => {
  const noted = stock.get(stockItemId)
  stock.set(stockItemId, noted ? earliestOf(noted, next) : next)
}

/** Joins two reasons to work a stock item out anew: the earlier position of each kind counts. */
export const earliestOf = <T extends Pick<DeferredStock, 'from' | 'judgedFrom'>>(noted: T, next: T): T => {
  const judgedFrom = [noted.judgedFrom, next.judgedFrom].filter(from => from !== null).sort(byCodeUnits)
  return { ...(noted.from <= next.from ? noted : next), judgedFrom: judgedFrom[0] ?? null }
}
