/**
 * Some work that follows from an entry takes too long for a person at the counter to wait for: the lines of an entry that
 * lists thousands of stock items (lines-later.ts), and what stock cost (costs-later.ts). It is done after the entry, a part
 * at a time. A list in the database says what is left, so that the next start goes on from there after a crash.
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
  /** At the start of the program: does all that was left when it ended. */
  atOpening(db: Db): Promise<void>
  /**
   * After entries came in from another PC: does all that is left. The entries themselves are recorded, so a failure is no
   * harm: the work is tried again after the next entry, or at the next start.
   */
  afterReceiving(db: Db): Promise<void>
  /**
   * After entries were recorded here: does all that is left if they left any of it, and otherwise nothing, since somebody
   * waits. Only where earlier work broke off, as on a full disk, does each new entry do one turn of it.
   */
  afterRecording(db: Db): Promise<void>
  /** Tells that an entry which is being recorded here leaves lines for later. */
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
