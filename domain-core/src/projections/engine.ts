/**
 * Turns entries into rows. Every entry comes through here once: when this PC records it, when it comes from another PC, and
 * again whenever the projections are rebuilt.
 *
 * Entries don't come in the order of their positions, and yet every PC must end up with the same rows. So each rule writes
 * with the position of its entry. An entry that can't be projected is flagged, and the others go on. A failure of the
 * database is never an entry's fault, and fails the whole transaction. If this PC's own new entry fails, so does its
 * command.
 */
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

export interface ProjectionRules {
  /** The entry types, by name. */
  readonly types: ReadonlyMap<string, EntryType<never>>
  /** Looks at the time of the entry. Answers whether its PC's clock was put back just before. */
  readonly noteClock: (trx: Transaction, entry: Entry, position: string, moreFollow: boolean) => Promise<boolean>
  readonly noteRetiredDevice: (trx: Transaction, entry: Entry) => Promise<void>
  readonly exceptions: Step
  readonly tillCloses: Step
  /** Settles changes that were made on PCs that were apart, in this order. */
  readonly merge: {
    readonly settings: Step
    readonly removals: Step
    readonly newSubjects: Step
    /** Judges anew whatever depends on settings, rights and limits that have changed. Once for a batch, at its end. */
    readonly judgeAnew: (trx: Transaction) => Promise<void>
  }
  readonly receipts: ReceiptRules
  readonly stock: StockRules
  /** Where several exceptions tell of one thing, each of these steps keeps only the first by position. */
  readonly replacedExceptions: readonly Step[]
  readonly activity: Step
  /** For an entry that is taken back: each step deletes what it wrote for that entry. */
  readonly forget: readonly Step[]
}

export type Step = (trx: Transaction, entry: Entry, position: string) => Promise<void>

/** Returns that were recorded before their sale was heard of are matched to it later, by the receipt's number. */
export interface ReceiptRules {
  /** Notes what the entry says of a receipt. Answers the receipt if there is something to match. */
  note(trx: Transaction, entry: Entry, position: string): Promise<Receipt | null>
  /** Takes back what `note` wrote. Answers the receipt if there is something to match anew. */
  forget(trx: Transaction, entry: Entry, position: string): Promise<Receipt | null>
  /** The receipts whose sale should have come by now, going by the time that an entry proves. */
  due(trx: Transaction, due: DueReceipts): Promise<readonly Receipt[]>
  /** `added` holds the positions of the entries that are new to the receipt; null when something else may have changed. */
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
  /**
   * The position from which the item's days are judged anew because of this entry, though it moved no stock; mostly null.
   */
  judgedFrom(trx: Transaction, entry: Entry, stockItemId: string, position: string): Promise<string | null>
  /** Works out how much there is, of which batch, and what is missing. The next sale needs that. */
  recompute(trx: Transaction, stockItemId: string, from: string): Promise<void>
  /** Works out what the stock cost, and how its days closed. */
  cost(trx: Transaction, stockItemId: string, from: string): Promise<void>
  judgeDays(trx: Transaction, stockItemId: string, from: string): Promise<void>
}

export interface ProjectionEngine {
  /** Projects entries that are in the log already, one after another. */
  projectLogged(trx: Transaction, entries: readonly Entry[], deferred: Deferred): Promise<void>
  noteLogged(trx: Transaction, entry: Entry): Promise<void>
  applyEntry(trx: Transaction, entry: Entry, deferred?: Deferred): Promise<void>
  /** Projects an entry of the log that was flagged, as if it had come only now. */
  projectAgain(trx: Transaction, entry: Entry): Promise<void>
  /** For when more entries prove their time: only receipts that wait for a time to pass depend on that. */
  matchWaitingReceipts(trx: Transaction, pharmacyId: string): Promise<void>
  /**
   * Does the work that was put off in `deferred`; `last` is the last entry of the batch. Costs are worked out only when the
   * projections are rebuilt, and otherwise left for later.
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
    // An entry from outside proves its time only by the cloud's signature.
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

  /** Applies all lines of the entry, or leaves all for later when there are many. */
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
      // `noteClock` may keep what it knows of a PC in memory while more of its entries follow, but not where a single entry
      // may be taken back.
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
      // When the whole log is read again, it comes in the order of positions: the entry that counts is there already.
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
      // Savepoints for each entry and each rule take time, and are hardly ever needed: they are used only after a failure.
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
