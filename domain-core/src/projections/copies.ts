/**
 * Two entries that add something under the same id. Only a broken PC makes one: it copies what another PC has recorded. The
 * earlier entry by position counts, whichever came first to this PC, and the copy is flagged.
 *
 * 1. If the entry that counts came first, it stays as it is.
 * 2. If the copy came first, what it wrote is taken back, and the entry that counts is applied in its place.
 * 3. Where the entry type can't take back, or the two entries differ, the next start works everything out anew.
 */
import { isDatabaseFailure } from '../database/failure.ts'
import { underSavepoint } from '../database/savepoint.ts'
import type { Transaction } from '../database/tables.ts'
import { canonicalJson } from '../log/canonical-json.ts'
import type { Entry } from '../log/entry.ts'
import { END, entryIdAt, replayPosition } from '../log/position.ts'
import { readEntry } from '../log/reads.ts'
import { unflagDerivedMany } from '../oversight/exceptions.ts'
import { type Deferred, deferReceipt } from './deferred.ts'
import type { ProjectionRules } from './engine.ts'
import type { CopiesOf } from './entry-type.ts'
import { rebuildAtNextStart } from './rebuild.ts'

export interface CopiesDeps {
  rules: ProjectionRules
  applyEntry: (trx: Transaction, entry: Entry, deferred: Deferred) => Promise<void>
  /** Flags an entry as not projected. */
  flag: (trx: Transaction, entry: Entry) => Promise<void>
  /** Projects an entry that was flagged, if that works now. */
  tryAgain: (trx: Transaction, entry: Entry, deferred: Deferred) => Promise<void>
}

/** For an entry whose id is taken already. Answers whether it has taken the other entry's place. */
export type TakePlace = (trx: Transaction, entry: Entry, deferred: Deferred) => Promise<boolean>

export const openCopies = ({ rules, applyEntry, flag, tryAgain }: CopiesDeps): TakePlace => {
  const copiesOf = ({ type }: Entry) => rules.types.get(type)?.copies as CopiesOf<unknown> | undefined

  const takeBack = async (trx: Transaction, entry: Entry, deferred: Deferred): Promise<void> => {
    const position = replayPosition(entry)
    for (const forget of rules.forget) await forget(trx, entry, position)
    const receipt = await rules.receipts.forget(trx, entry, position)
    if (receipt) deferReceipt(deferred, receipt, entry, null)
    await unflagDerivedMany(trx, [entry.id, `problem:merge:${entry.id}`, `problem:returns:${entry.id}`])
    await copiesOf(entry)?.takeBack?.(trx, entry, position)
  }

  /** Does `work`, which changes an entry's rows, and applies those entries anew that had taken something from the rows. */
  const withFollowers = async (
    trx: Transaction,
    entry: Entry,
    deferred: Deferred,
    work: () => Promise<void>,
  ): Promise<void> => {
    const followers = await readEntries(trx, (await copiesOf(entry)?.followers?.(trx, entry)) ?? [])
    for (const follower of followers) await takeBack(trx, follower, deferred)
    await work()
    for (const follower of followers) await applyEntry(trx, follower, deferred)
  }

  const replace = async (trx: Transaction, copy: Entry, entry: Entry, deferred: Deferred): Promise<void> => {
    const kept = await readEntries(trx, (await copiesOf(copy)?.kept?.(trx, copy)) ?? [])
    await withFollowers(trx, copy, deferred, async () => {
      await takeBack(trx, copy, deferred)
      await applyEntry(trx, entry, deferred)
      await flag(trx, copy)
    })
    for (const other of kept) await withFollowers(trx, other, deferred, () => tryAgain(trx, other, deferred))
  }

  return async (trx, entry, deferred) => {
    const copies = copiesOf(entry)
    const takenAt = copies ? await copies.takenAt(trx, entry) : END
    // Null: nobody else has taken the id, so the entry itself adds one thing twice, and counts on no PC. Earlier: the other
    // entry counts.
    if (takenAt === null || takenAt < replayPosition(entry)) return false
    const copy = copies?.takeBack ? await readEntry(trx, entryIdAt(takenAt)) : null
    try {
      if (copy && saysSame(copy, entry)) {
        await underSavepoint(trx, 'take_place', () => replace(trx, copy, entry, deferred))
        return true
      }
    } catch (error) {
      if (isDatabaseFailure(error)) throw error
    }
    await rebuildAtNextStart(trx)
    return false
  }
}

const saysSame = (a: Entry, b: Entry): boolean =>
  a.type === b.type && a.version === b.version && canonicalJson(a.payload) === canonicalJson(b.payload)

const readEntries = async (trx: Transaction, ids: readonly string[]): Promise<Entry[]> => {
  const entries: Entry[] = []
  for (const id of ids) entries.push((await readEntry(trx, id))!)
  return entries
}
