import { isDatabaseFailure, isTakenKey } from '../database/failure.ts'
import { prepared } from '../database/prepared.ts'
import { underSavepoint } from '../database/savepoint.ts'
import type { Transaction } from '../database/tables.ts'
import type { Entry } from '../log/entry.ts'
import { replayPosition } from '../log/position.ts'
import type { ReadEntry } from '../log/reads.ts'
import { flagDerived, unflagDerived } from '../oversight/exceptions.ts'
import type { Hasher } from '../vocabulary/made-id.ts'
import { openCopies } from './copies.ts'
import { leaveCosts } from './costs-later.ts'
import { type Deferred, deferReceipt, inOrder } from './deferred.ts'
import type { EntryType, Lines, TakenOver } from './entry-type.ts'
import { type LaterWork, openLaterWork } from './later-work.ts'
import { leaveLines, MOST_LINES_WITH_ENTRY } from './lines-later.ts'
import { flagNewerVersion } from './newer-versions.ts'
import { guardRule } from './rule-guard.ts'
import { settleChange } from './standing-changes.ts'
import { applyStock, costStock, guardStock } from './stock-steps.ts'
import { type OpenTurn, turnOfFewParts } from './turns-of-work.ts'

/**
 * Turns entries into rows. Every entry passes here once: when this PC writes it, when it comes from another PC, and
 * again whenever the projections are rebuilt.
 *
 * Entries do not come in position order, so whatever is written here stands by position, and must be the same in the
 * end whatever the order. One entry that cannot be projected is flagged and stops nothing; a failure of the database is
 * never an entry's fault and fails the whole transaction; a failure of this PC's own entry fails its command.
 */
export interface ProjectionRules {
  /** The known entry types by name. */
  readonly types: ReadonlyMap<string, EntryType<never>>
  /** Looks at the entry's clock, and tells whether it was put back just before. */
  readonly noteClock: (trx: Transaction, entry: Entry, position: string, moreFollow: boolean) => Promise<boolean>
  readonly noteRetiredDevice: (trx: Transaction, entry: Entry) => Promise<void>
  readonly exceptions: Step
  readonly tillCloses: Step
  /** What settles changes made on PCs that were apart, in this order and under one guard. */
  readonly merge: {
    readonly settings: Step
    readonly removals: Step
    readonly newSubjects: Step
    /** Judges anew whatever rests on what these have changed; for a received batch at its end. */
    readonly judgeAnew: (trx: Transaction) => Promise<void>
  }
  readonly receipts: ReceiptRules
  readonly stock: StockRules
  /** Each keeps only the first by position of the exceptions that stand for one thing. */
  readonly replacedExceptions: readonly Step[]
  readonly activity: Step
  /** Each deletes what it has written of an entry that is taken back. */
  readonly forget: readonly Step[]
}

export type Step = (trx: Transaction, entry: Entry, position: string) => Promise<void>

/** Of the pharmacy's receipts, those that something came back of. */
export interface ReceiptRules {
  /** Notes the entry, and answers the receipt that it has to do with, if there is anything to match. */
  note(trx: Transaction, entry: Entry, position: string): Promise<Receipt | null>
  /** The same for an entry that is taken back. */
  forget(trx: Transaction, entry: Entry, position: string): Promise<Receipt | null>
  /** Those that fell due by the time that an entry proves. */
  due(trx: Transaction, due: DueReceipts): Promise<readonly Receipt[]>
  /** Given where the entries stand that are new to it; null where anything else may have changed. */
  match(trx: Transaction, receipt: Receipt, added: ReadonlySet<string> | null): Promise<void>
}

export interface Receipt {
  readonly pharmacyId: string
  readonly receiptNumber: string
}

export interface DueReceipts {
  pharmacyId: string
  attestedTime: number | null
  position: string
  clockPutBack: boolean
}

export interface StockRules {
  touched(trx: Transaction, entry: Entry, position: string): Promise<readonly string[]>
  /** From where on the entry changes how the item's days are judged, though it moves nothing on them; mostly null. */
  judgedFrom(trx: Transaction, entry: Entry, stockItemId: string, position: string): Promise<string | null>
  /** What is held, of which batch, and what is missing: whoever sells next goes by it. */
  recompute(trx: Transaction, stockItemId: string, from: string): Promise<void>
  /** What it cost, and how its days closed. */
  cost(trx: Transaction, stockItemId: string, from: string): Promise<void>
  judgeDays(trx: Transaction, stockItemId: string, from: string): Promise<void>
}

export interface ProjectionEngine {
  /** Entries that were made before or elsewhere, one after another. */
  projectLogged(trx: Transaction, entries: readonly Entry[], deferred: Deferred): Promise<void>
  noteLogged(trx: Transaction, entry: Entry): Promise<void>
  applyEntry(trx: Transaction, entry: Entry, deferred?: Deferred): Promise<void>
  /** For an entry of the log that could not be projected until now, as if it were heard of only now. */
  projectAgain(trx: Transaction, entry: Entry): Promise<void>
  /** For when more entries prove their time: nothing but what waits for a time to pass rests on that. */
  matchWaitingReceipts(trx: Transaction, pharmacyId: string): Promise<void>
  /**
   * Does what was put off while entries were projected, given with the last of them. Only a replay works out costs too: else
   * they are left.
   */
  recomputeDeferred(trx: Transaction, deferred: Deferred, last: Entry): Promise<void>
  readonly laterWork: LaterWork
  knownVersion(type: string): number | null
}

export const openProjectionEngine = (
  rules: ProjectionRules,
  hasher: Hasher,
  openTurn: OpenTurn = turnOfFewParts,
): ProjectionEngine => {
  const { types, merge, receipts, stock } = rules
  const laterWork = openLaterWork(rules, openTurn)

  const knownVersion = (type: string) => types.get(type)?.version ?? null

  const noteLogged = async (
    trx: Transaction,
    entry: Entry | ReadEntry,
    deferred?: Deferred,
    guard = guardRule,
    moreFollow = false,
  ): Promise<void> => {
    const position = replayPosition(entry)
    const clockPutBack = await rules.noteClock(trx, entry, position, moreFollow)
    await rules.noteRetiredDevice(trx, entry)
    // Of an entry from outside nothing is believed that isn't signed.
    const attestedTime =
      deferred?.isReplay && 'attestedTime' in entry
        ? entry.attestedTime
        : ((await attestedTimeOf.first(trx, { id: entry.id }))?.attested_time ?? null)
    const due = { pharmacyId: entry.pharmacyId, attestedTime, position, clockPutBack }
    await guard(trx, entry, position, 'returns', async () => {
      for (const receipt of await receipts.due(trx, due)) {
        if (deferred) deferReceipt(deferred, receipt, entry, null)
        else await receipts.match(trx, receipt, null)
      }
    })
  }

  /** All of them, or none where they are many. */
  const applyLines = async (
    lines: Lines<never>,
    trx: Transaction,
    entry: Entry<never>,
    position: string,
    deferred: Deferred | undefined,
  ): Promise<TakenOver> => {
    const upTo = lines.count(entry.payload)
    if (upTo <= MOST_LINES_WITH_ENTRY || deferred?.isReplay) return lines.apply(trx, entry, position, { from: 0, upTo })
    if (!deferred) laterWork.ownLinesLeft()
    await leaveLines(trx, entry.id)
    return { stockItemIds: [] }
  }

  const applyEntry = async (trx: Transaction, entry: Entry, deferred?: Deferred, guard = guardRule): Promise<void> => {
    const position = replayPosition(entry)
    // The one place where an entry's payload meets its type.
    const type = types.get(entry.type)
    if (type?.carries?.(entry.payload) === false) throw new Error(`No ${entry.type} has such a payload.`)
    const takenOver = await type?.apply(trx, entry as Entry<never>, position, hasher)
    const ofLines = type?.lines && (await applyLines(type.lines, trx, entry as Entry<never>, position, deferred))
    await settleChange(trx, types, entry, position)
    await rules.exceptions(trx, entry, position)
    await rules.tillCloses(trx, entry, position)
    await guard(trx, entry, position, 'merge', async () => {
      await merge.settings(trx, entry, position)
      await merge.removals(trx, entry, position)
      await merge.newSubjects(trx, entry, position)
      if (!deferred) await merge.judgeAnew(trx)
    })
    await guard(trx, entry, position, 'returns', async () => {
      const receipt = await receipts.note(trx, entry, position)
      if (!receipt) return
      if (deferred) deferReceipt(deferred, receipt, entry, position)
      else await receipts.match(trx, receipt, new Set([position]))
    })
    const touched = [
      ...(await stock.touched(trx, entry, position)),
      ...(takenOver?.stockItemIds ?? []),
      ...(ofLines?.stockItemIds ?? []),
    ]
    await applyStock(stock, trx, entry, position, touched, deferred)
    for (const keepFirst of rules.replacedExceptions) await keepFirst(trx, entry, position)
    await rules.activity(trx, entry, position)
  }

  const projectEach = async (
    trx: Transaction,
    entries: readonly Entry[],
    deferred: Deferred,
    guard: typeof guardRule,
    apply: (entry: Entry) => Promise<void>,
  ): Promise<void> => {
    const newest = new Map(entries.map(({ deviceId, sequence }) => [deviceId, sequence]))
    for (const entry of entries) {
      // What is only remembered is forgotten where a single entry may be taken back.
      const moreFollow = guard === unguarded && entry.sequence !== newest.get(entry.deviceId)
      await noteLogged(trx, entry, deferred, guard, moreFollow)
      const known = knownVersion(entry.type)
      if (known === null || entry.version > known) await flagNewerVersion(trx, entry, replayPosition(entry))
      if (known === null || entry.version <= known) await apply(entry)
    }
  }

  const applyOrFlag = async (trx: Transaction, entry: Entry, deferred: Deferred): Promise<void> => {
    try {
      await underSavepoint(trx, 'project_entry', () => applyEntry(trx, entry, deferred))
    } catch (error) {
      if (isDatabaseFailure(error)) throw error
      // A replay goes in the order of positions, where the first one counts.
      if (isTakenKey(error) && !deferred.isReplay && (await takePlace(trx, entry, deferred))) return
      await flagUnprojectable(trx, entry)
    }
  }

  const takePlace = openCopies({
    rules,
    applyEntry,
    flag: flagUnprojectable,
    tryAgain: async (trx, entry, deferred) => {
      await unflagDerived(trx, unprojectableId(entry))
      await applyOrFlag(trx, entry, deferred)
    },
  })

  const projectLogged = async (trx: Transaction, entries: readonly Entry[], deferred: Deferred): Promise<void> => {
    try {
      // Nearly always every rule works out: only where one fails does each entry, and each rule, get its own savepoint.
      await underSavepoint(trx, 'project_entries', () =>
        projectEach(trx, entries, deferred, unguarded, entry => applyEntry(trx, entry, deferred, unguarded)),
      )
    } catch (error) {
      if (isDatabaseFailure(error)) throw error
      await projectEach(trx, entries, deferred, guardRule, entry => applyOrFlag(trx, entry, deferred))
    }
  }

  const recomputeDeferred = async (trx: Transaction, deferred: Deferred, last: Entry): Promise<void> => {
    await guardRule(trx, last, replayPosition(last), 'merge', async () => merge.judgeAnew(trx))
    for (const [, { receipt, entry, added }] of inOrder(deferred.receipts)) {
      await guardRule(trx, entry, replayPosition(entry), 'returns', async () => receipts.match(trx, receipt, added))
    }
    deferred.receipts.clear()
    for (const [stockItemId, { entry, ...since }] of inOrder(deferred.stock)) {
      const guarded = (work: () => Promise<unknown>) => guardStock(trx, stockItemId, since.from, entry, work)
      const isDone = await guarded(async () => stock.recompute(trx, stockItemId, since.from))
      if (!isDone) continue
      if (deferred.isReplay) await guarded(() => costStock(stock, trx, stockItemId, since))
      else await leaveCosts(trx, stockItemId, { ...since, entryId: entry.id })
    }
    deferred.stock.clear()
  }

  const projectAgain = async (trx: Transaction, entry: Entry): Promise<void> => {
    const known = knownVersion(entry.type)
    if (known === null || entry.version > known) return
    await unflagDerived(trx, unprojectableId(entry))
    await applyEntry(trx, entry)
  }

  const matchWaitingReceipts = async (trx: Transaction, pharmacyId: string): Promise<void> => {
    const all = { pharmacyId, attestedTime: null, position: '', clockPutBack: true }
    for (const receipt of await receipts.due(trx, all)) await receipts.match(trx, receipt, null)
  }

  return {
    projectLogged,
    noteLogged,
    applyEntry,
    projectAgain,
    matchWaitingReceipts,
    recomputeDeferred,
    laterWork,
    knownVersion,
  }
}

const unprojectableId = ({ deviceId, sequence }: Entry): string => `unprojectable:${deviceId}:${sequence}`

const flagUnprojectable = (trx: Transaction, entry: Entry): Promise<void> =>
  flagDerived(trx, unprojectableId(entry), entry, replayPosition(entry), {
    kind: 'unprojectable',
    subject: entry.id,
    detail: `${entry.type}@${entry.version}`,
  })

const attestedTimeOf = prepared((db, p: { id: string }) =>
  db.selectFrom('entries').select('attested_time').where('id', '=', p.id),
)

const unguarded: typeof guardRule = (_trx, _entry, _position, _rule, work) => work()
