/** Long work in turns, so that whoever sells goes first between them. */
import { inTransaction } from '../database/in-transaction.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { nextTurn } from '../database/turns.ts'

/** Begins a turn at the records, and tells from then on whether it has lasted as long as somebody who sells can wait. */
export type OpenTurn = () => () => boolean

const PARTS = 5

/** For a host that doesn't hand one in. */
export const turnOfFewParts: OpenTurn = () => {
  let done = 0
  return () => ++done >= PARTS
}

/** Does a part of what is left, and answers whether there was any. */
export type DoPart = (trx: Transaction) => Promise<boolean>

/** Each turn is a transaction of its own. Answers whether all is done. */
export const workInTurns = async (db: Db, openTurn: OpenTurn, doPart: DoPart, turns: number): Promise<boolean> => {
  const takeTurn = async (trx: Transaction): Promise<boolean> => {
    const isOver = openTurn()
    while (await doPart(trx)) if (isOver()) return false
    return true
  }
  for (let turn = 0; turn < turns; turn++) {
    if (turn > 0) await nextTurn()
    if (await inTransaction(db, takeTurn)) return true
  }
  return false
}
