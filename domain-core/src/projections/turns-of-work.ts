/** Long work in short turns, so that people can sell between them. */
import { inTransaction } from '../database/in-transaction.ts'
import type { Db, Transaction } from '../database/tables.ts'
import { nextTurn } from '../database/turns.ts'

/**
 * Begins a turn. The function that it answers tells whether the turn has lasted as long as somebody at the counter can wait.
 */
export type OpenTurn = () => () => boolean

const PARTS = 5

/** The turns of a host that brings no `OpenTurn`. */
export const turnOfFewParts: OpenTurn = () => {
  let done = 0
  return () => ++done >= PARTS
}

/** Does the next part of the work. Answers false when there was none. */
export type DoPart = (trx: Transaction) => Promise<boolean>

/** Does the work in up to so many turns, each a transaction of its own. Answers whether all is done. */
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
