import type { Transaction } from './tables.ts'

/**
 * A value that every entry needs and few change: read once in each transaction. Code that changes the value calls `forget`.
 * If a part of the transaction is taken back, the values are forgotten by themselves.
 */
export interface Remembered<K, V> {
  (trx: Transaction, key: K): Promise<V>
  /** Sets a value that the caller has read already, in an earlier transaction. */
  know(trx: Transaction, key: K, value: V): void
  forget(trx: Transaction): void
}

/** A new symbol whenever a part of the transaction has been taken back. */
const stretches = new WeakMap<Transaction, symbol>()

export const partTakenBack = (trx: Transaction): void => {
  stretches.set(trx, Symbol())
}

export const remembered = <K, V>(
  nameOf: (key: K) => string,
  read: (trx: Transaction, key: K) => Promise<V>,
  /** Whether a value that was read for one key also holds for another key with the same name. */
  holdsFor: (value: V, key: K) => boolean = () => true,
): Remembered<K, V> => {
  const memories = new WeakMap<Transaction, { stretch: symbol | undefined; known: Map<string, V> }>()

  const knownIn = (trx: Transaction): Map<string, V> => {
    const stretch = stretches.get(trx)
    const memory = memories.get(trx)
    if (memory && memory.stretch === stretch) return memory.known
    const known = new Map<string, V>()
    memories.set(trx, { stretch, known })
    return known
  }

  const recall = async (trx: Transaction, key: K): Promise<V> => {
    const known = knownIn(trx)
    const name = nameOf(key)
    const held = known.get(name)
    if (held !== undefined && holdsFor(held, key)) return held
    const value = await read(trx, key)
    known.set(name, value)
    return value
  }

  return Object.assign(recall, {
    know: (trx: Transaction, key: K, value: V) => void knownIn(trx).set(nameOf(key), value),
    forget: (trx: Transaction) => void memories.delete(trx),
  })
}
