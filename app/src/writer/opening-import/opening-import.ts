/**
 * Makes a workbook opening stock: its rows are read, matched with products, checked by the user, and imported. There is one
 * workbook at a time, and it belongs to the person who chose it: nobody else sees it, and nothing goes on in another's name.
 * What takes long goes on in the background, in small parts, so that no sale waits for it.
 */
import path from 'node:path'
import { type Core, DomainError, type ImportDecision, nextTurn } from '@corvessa/domain-core'
import { isRecord } from '@corvessa/domain-core/signed'
import {
  chosenPack,
  type ImportChoice,
  type ImportFailure,
  type ImportPhase,
  type ImportState,
  isUnconfirmed,
  type OpeningImportAnswer,
  type OpeningImportOperations,
  type OpeningImportType,
  ROW_FAULTS,
  type RowFault,
  type Unread,
} from '../../shared/opening-import.ts'
import { t } from '../../shared/texts/index.ts'
import { openPace } from '../pace.ts'
import type { Operations } from '../page-requests.ts'
import { copyBetweenParts } from '../quiet-copying.ts'
import type { OwnRetirementKeeper } from '../retirements/own-retirement.ts'
import { writeWhole } from '../whole-file.ts'
import type { ReadWorkbook } from './read-workbook.ts'
import {
  cantChoose,
  choose,
  countRows,
  findFaults,
  goesIn,
  isChoosable,
  pageOf,
  productKey,
  type ReviewRow,
  toReview,
  viewOf,
} from './review.ts'
import { templateWorkbook } from './template-workbook.ts'

export interface OpeningImportDeps {
  core: Pick<Core, 'query' | 'execute'>
  ownRetirement: Pick<OwnRetirementKeeper, 'check'>
  /** The currency's code, for the template. */
  currency: string
  readWorkbook: ReadWorkbook
  /** Moves what was written from SQLite's write-ahead log into the database itself. */
  copyLog(): void
  /** Asks the user for a file; null when they choose none. */
  pickFile(mode: 'open' | 'save', name: string): Promise<string | null>
}

/** In rows. The first rows take longest, since the products' names are then cut into words. */
const MATCHED_AT_ONCE = { least: 5, first: 10, most: 250 }
const IMPORTED_AT_ONCE = { least: 10, first: 10, most: 100 }
/** How many entries a new product needs: it is stocked, and counted. */
const ENTRIES_OF_A_ROW = 2

interface ImportSession {
  /** The staff member who chose the workbook. */
  by: string
  fileName: string
  /** The workbook's identity, by which its rows are known again. Empty until it is read. */
  file: string
  phase: ImportPhase
  done: number
  total: number
  failure: ImportFailure | null
  unread: Unread
  /** In the order of the workbook. */
  rows: ReviewRow[]
  result: ImportState['result']
  /** Aborted when the workbook is given up. */
  dropped: AbortController
}

export const openOpeningImport = ({
  core,
  ownRetirement,
  currency,
  readWorkbook,
  copyLog,
  pickFile,
}: OpeningImportDeps) => {
  let session: ImportSession | null = null
  let isAsking = false
  let working = 0
  let latest: Promise<void> = Promise.resolve()
  let isClosing = false

  const signedIn = async (): Promise<string | null> => (await core.query({ type: 'session' }))?.staffMemberId ?? null

  const drop = (): void => {
    session?.dropped.abort()
    session = null
  }

  const isBusy = () => session !== null && ['reading', 'matching', 'importing'].includes(session.phase)

  /** Whether the workbook is still there, and the person who chose it is signed in. */
  const goesOn = async (kept: ImportSession): Promise<boolean> =>
    !isClosing && !kept.dropped.signal.aborted && (await signedIn()) === kept.by && !kept.dropped.signal.aborted

  const inBackground = (work: () => Promise<void>): void => {
    working++
    const ended = work().finally(() => {
      working--
    })
    // The work on a workbook that was dropped may still be ending.
    latest = Promise.all([latest, ended]).then(() => {})
  }

  const readAndMatch = async (kept: ImportSession, chosen: string): Promise<void> => {
    const fail = (failure: ImportFailure) => void Object.assign(kept, { phase: 'failed', failure, rows: [] })
    const workbook = await readWorkbook(chosen, kept.dropped.signal)
    if (!workbook.ok) return fail(workbook.failure)
    kept.file = workbook.file
    kept.unread = workbook.unread
    kept.phase = 'matching'
    kept.total = workbook.rows.length
    const rowNames = workbook.rows.map(({ name }) => name)
    const first = new Map<string, number>()
    const pace = openPace(MATCHED_AT_ONCE)
    while (kept.done < kept.total) {
      if (!(await goesOn(kept))) {
        if (session === kept) drop()
        return
      }
      const rows = workbook.rows.slice(kept.done, kept.done + pace.amount)
      try {
        await pace.timed(rows.length, async () => {
          const matches = await core.query({ type: 'openingImportMatches', file: kept.file, rows, rowNames })
          for (const [index, match] of matches.entries()) kept.rows.push(toReview(rows[index]!, match, first))
        })
      } catch (error) {
        if (error instanceof DomainError) return fail('refused')
        throw error
      }
      kept.done += rows.length
      await nextTurn()
    }
    findFaults(kept.rows)
    kept.phase = 'review'
  }

  const importAll = async (kept: ImportSession, groups: readonly ReviewRow[][]): Promise<void> => {
    const { file, by } = kept
    const products = new Set<string>()
    const added = new Set<string>()
    const pace = openPace(IMPORTED_AT_ONCE)
    const copied = copyBetweenParts(copyLog)
    let next = 0
    try {
      while (next < groups.length) {
        await nextTurn()
        if (!(await goesOn(kept))) {
          kept.failure = 'refused'
          break
        }
        const rows = [...groups[next++]!]
        while (next < groups.length && rows.length + groups[next]!.length <= pace.amount) rows.push(...groups[next++]!)
        await pace.timed(rows.length, async () => {
          const decisions = rows.map(decisionOf)
          const outcomes = await core.execute({ type: 'importOpeningStock', file, by, rows: decisions })
          for (const [index, outcome] of outcomes.rows.entries()) {
            rows[index]!.outcome = outcome
            if (outcome.productId === null) continue
            products.add(outcome.productId)
            if (outcome.newProduct) added.add(outcome.productId)
          }
        })
        kept.done += rows.length
        await copied(rows.length * ENTRIES_OF_A_ROW)
      }
    } catch (error) {
      kept.failure = error instanceof DomainError ? 'refused' : 'stopped'
      if (kept.failure === 'stopped') console.error('writer: importing a workbook failed', error)
    }
    kept.result = { products: products.size, newProducts: added.size }
    kept.phase = 'done'
  }

  const stateNow = (): ImportState => {
    const { rows = [], phase = 'none' } = session ?? {}
    const counts = countRows(rows, phase)
    const withFault = (fault: RowFault) => rows.filter(row => row.fault === fault).length
    return {
      phase,
      fileName: session?.fileName ?? null,
      done: session?.done ?? 0,
      total: session?.total ?? 0,
      counts,
      unconfirmed: counts.toConfirm,
      toImport: rows.filter(goesIn).length,
      faults: Object.fromEntries(ROW_FAULTS.map(fault => [fault, withFault(fault)])) as Record<RowFault, number>,
      unread: session?.unread ?? { columns: [], sheets: [] },
      failure: session?.failure ?? null,
      result: session?.result ?? null,
    }
  }

  const chooseWorkbook = async (by: string | null): Promise<ImportState> => {
    if (by === null) throw notSignedIn()
    ownRetirement.check()
    if (isBusy() || isAsking) return stateNow()
    isAsking = true
    const chosen = await pickFile('open', '').finally(() => {
      isAsking = false
    })
    // While the dialog was open, another person may have signed in, or other work begun.
    const chooser = await leaveToOwner()
    if (chosen === null || isBusy()) return stateNow()
    if (chooser === null) throw notSignedIn()
    ownRetirement.check()
    drop()
    const kept: ImportSession = {
      by: chooser,
      fileName: path.basename(chosen),
      file: '',
      phase: 'reading',
      done: 0,
      total: 0,
      failure: null,
      unread: { columns: [], sheets: [] },
      rows: [],
      result: null,
      dropped: new AbortController(),
    }
    session = kept
    inBackground(() =>
      readAndMatch(kept, chosen).catch(error => {
        if (kept.dropped.signal.aborted) return
        console.error('writer: reading a workbook failed', error)
        Object.assign(kept, { phase: 'failed', failure: 'unreadable', rows: [] })
      }),
    )
    return stateNow()
  }

  const runImport = (): ImportState => {
    if (session?.phase !== 'review') throw new DomainError('invalidImport', t('import.error.nothingToImport'))
    if (session.rows.some(isUnconfirmed)) throw new DomainError('invalidImport', t('import.error.unconfirmed'))
    ownRetirement.check()
    const kept = session
    const rows = kept.rows.filter(goesIn)
    Object.assign(kept, { phase: 'importing', done: 0, total: rows.length })
    inBackground(() => importAll(kept, byProduct(rows)))
    return stateNow()
  }

  /** Drops the workbook of another person, and answers who is signed in. */
  const leaveToOwner = async (): Promise<string | null> => {
    const by = await signedIn()
    if (session && session.by !== by) drop()
    return by
  }

  /** What is asked comes from the page, and may be anything. */
  const answers: {
    [Type in OpeningImportType]: (
      asked: OpeningImportOperations[Type]['asks'],
      by: string | null,
    ) => OpeningImportAnswer<Type> | Promise<OpeningImportAnswer<Type>>
  } = {
    saveTemplate: async () => {
      const saved = await pickFile('save', t('import.template.fileName'))
      if (saved !== null) {
        const workbook = await templateWorkbook(currency)
        await writeWhole(saved, '.part', append => append(workbook))
      }
      return { saved }
    },
    chooseWorkbook: (_, by) => chooseWorkbook(by),
    importState: stateNow,
    importRows: question => pageOf(session?.rows ?? [], session?.phase ?? 'none', question),
    chooseForRow: ({ row: number, choice }) => {
      const row = session?.phase === 'review' ? session.rows.find(({ row }) => row.row === number) : undefined
      if (!session || !isChoosable(row) || !isChoice(choice)) throw cantChoose()
      const alsoChosen = choose(session.rows, row, choice)
      return { row: viewOf(row), alsoChosen }
    },
    runImport,
    closeImport: () => {
      if (session?.phase !== 'importing') drop()
      return stateNow()
    },
  }
  const byType = new Map<unknown, (asked: never, by: string | null) => unknown>(Object.entries(answers))

  return {
    requests: {
      import: async ({ request }) => {
        const answer = byType.get(isRecord(request) ? request.type : undefined)
        if (!answer) throw new DomainError('invalidImport', t('import.error.unknownRequest'))
        return answer(request as never, request.type === 'saveTemplate' ? null : await leaveToOwner())
      },
    } satisfies Operations,

    /** Whether it works in the background. Meanwhile no update is installed. */
    busy: (): boolean => working > 0,

    /** Resolves when all work in the background has ended. */
    idle: (): Promise<void> => latest,

    /** Ends the import. The part that is being recorded is finished; the rest is left. */
    close: async (): Promise<void> => {
      isClosing = true
      session?.dropped.abort()
      await latest
    },
  }
}

const notSignedIn = () => new DomainError('notSignedIn', 'Nobody is signed in.')

const isChoice = (choice: unknown): choice is ImportChoice => {
  if (!isRecord(choice)) return false
  if (choice.kind === 'product')
    return typeof choice.productId === 'string' && ['string', 'undefined'].includes(typeof choice.packLevel)
  return choice.kind === 'skip' || (choice.kind === 'new' && ['boolean', 'undefined'].includes(typeof choice.another))
}

/** The rows of each product. They are counted together, or the second row would find the product counted already. */
const byProduct = (rows: readonly ReviewRow[]): ReviewRow[][] => [...Map.groupBy(rows, productKey).values()]

const decisionOf = (row: ReviewRow): ImportDecision => {
  const packLevel = chosenPack(row)
  return {
    row: row.row,
    productId: row.choice?.kind === 'product' ? row.choice.productId : null,
    ...(packLevel !== null && { packLevel }),
    ...(row.choice?.kind === 'new' && row.choice.another && { addAnother: true }),
  }
}
