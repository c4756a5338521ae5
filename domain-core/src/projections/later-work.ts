/**
 * What follows from an entry may take long, and whoever sells would wait for all of it. Some of it is therefore left for
 * after the entry: the lines of one that tells of thousands of stock items (lines-later.ts), and what stock cost
 * (costs-later.ts). It is on record until it is done, so that a start after a crash goes on from there; a replay leaves nothing.
 */
import type { Db, Transaction } from '../database/tables.ts'
import { nextTurn } from '../database/turns.ts'
import type { Entry } from '../log/entry.ts'
import { replayPosition } from '../log/position.ts'
import { takeCostsLeft } from './costs-later.ts'
import type { ProjectionRules } from './engine.ts'
import { LINES_AT_ONCE, openLinesLeft, type WorkIn } from './lines-later.ts'
import { rebuildAtNextStart } from './rebuild.ts'
import { applyStock, costStock, guardStock } from './stock-steps.ts'
import { type OpenTurn, workInTurns } from './turns-of-work.ts'

export interface LaterWork {
  /** Does all that was left before the program was ended. */
  atOpening(db: Db): Promise<void>
  /**
   * Does all that was left, once entries were taken in from another PC. These are on record: what fails now is tried again
   * after the next entry, or at the next start.
   */
  afterReceiving(db: Db): Promise<void>
  /**
   * The same once entries were recorded here. Whoever recorded them waits for no more than what these have left themselves.
   * Where the work broke off before, as on a full disk, each does one turn of it.
   */
  afterRecording(db: Db): Promise<void>
  /** An entry that is being recorded here leaves its lines. */
  ownLinesLeft(): void
}

export const openLaterWork = ({ types, stock }: ProjectionRules, openTurn: OpenTurn): LaterWork => {
  let hasOwnLeft = false
  let brokeOff = false

  const applyNextLines: WorkIn = async (trx, entry, from) => {
    const lines = types.get(entry.type)?.lines
    if (!lines) return null
    const position = replayPosition(entry)
    const count = lines.count(entry.payload as never)
    const upTo = Math.min(count, from + LINES_AT_ONCE)
    const { stockItemIds } = await lines.apply(trx, entry as Entry<never>, position, { from, upTo })
    await applyStock(stock, trx, entry, position, stockItemIds, undefined)
    return upTo < count ? upTo : null
  }

  const costNextItem = async (trx: Transaction): Promise<boolean> => {
    const left = await takeCostsLeft(trx)
    if (!left) return false
    const { stockItemId, from, entryId } = left
    await guardStock(trx, stockItemId, from, entryId, () => costStock(stock, trx, stockItemId, left))
    return true
  }

  const work = async (db: Db, turns = Number.POSITIVE_INFINITY): Promise<void> => {
    const doNextLines = openLinesLeft(applyNextLines, rebuildAtNextStart)
    const doPart = async (trx: Transaction) => (await doNextLines(trx)) || (await costNextItem(trx))
    try {
      brokeOff = !(await workInTurns(db, openTurn, doPart, turns))
    } catch (error) {
      brokeOff = true
      throw error
    }
  }

  const workOnOwn = async (db: Db): Promise<void> => {
    if (!hasOwnLeft) return brokeOff ? work(db, 1) : undefined
    hasOwnLeft = false
    await nextTurn()
    await work(db)
  }

  return {
    atOpening: db => work(db),
    afterReceiving: db => work(db).catch(() => {}),
    afterRecording: db => workOnOwn(db).catch(() => {}),
    ownLinesLeft: () => {
      hasOwnLeft = true
    },
  }
}
