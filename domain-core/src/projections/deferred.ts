import type { Entry } from '../log/entry.ts'
import { byCodeUnits } from '../log/position.ts'
import type { Receipt } from './engine.ts'

/**
 * What a batch of entries changes again and again, and is worked out once, at its end: however many deliveries of one stock
 * item come in, or returns of one receipt, each costs no more than the first.
 */
export interface Deferred {
  /** All that was ever recorded, in its order: nobody waits, so nothing is left for later. */
  readonly isReplay: boolean
  /** From the earliest position at which the batch touched the stock item, with the entry there. */
  readonly stock: Map<string, DeferredStock>
  readonly receipts: Map<string, { receipt: Receipt; entry: Entry; added: Set<string> | null }>
}

export interface DeferredStock {
  from: string
  entry: Entry
  /** From where on its days are judged anew though nothing moved; null for nowhere. */
  judgedFrom: string | null
}

export const nothingDeferred = (isReplay = false): Deferred => ({
  isReplay,
  stock: new Map(),
  receipts: new Map(),
})

/** By their names, the same on every PC. */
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

/** Where a stock item is to be worked out anew for either reason. */
export const earliestOf = <T extends Pick<DeferredStock, 'from' | 'judgedFrom'>>(noted: T, next: T): T => {
  const judgedFrom = [noted.judgedFrom, next.judgedFrom].filter(from => from !== null).sort(byCodeUnits)
  return { ...(noted.from <= next.from ? noted : next), judgedFrom: judgedFrom[0] ?? null }
}
