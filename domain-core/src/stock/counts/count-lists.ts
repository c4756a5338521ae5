/**
 * The pharmacy's counts, and what one of them waits for before it can be approved.
 */
import { sql } from 'kysely'
import { textsOf } from '../../database/dialect.ts'
import { asOfOneMoment } from '../../database/one-moment.ts'
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import type { Db } from '../../database/tables.ts'
import type { RequireActor } from '../../people/actor.ts'
import { readStaffNames } from '../../people/staff-members.ts'
import { type ApprovalView, approvalView } from '../../selling/approvals/approval.ts'
import {
  HISTORY_ORDERS,
  type ListPage,
  optionalText,
  pageSize,
  readChoice,
  STOCK_COUNT_FILTERS,
  textWords,
  wordsToFind,
} from '../../vocabulary/lists.ts'
import { countRows, type Keyset, keysetPage, keysetSelect, textKey } from '../../vocabulary/paging.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { type CountRow, type CountStatus, countingAt, countsHere, readCount, statusOf } from './count-records.ts'
import { type LineToCountAgain, leftOutLines, linesCountedAhead, linesLeftOut } from './lines-to-count-again.ts'
import { type PcBehind, pcsBehind } from './pcs-behind.ts'

export interface StockCountsQuestion {
  filter?: (typeof STOCK_COUNT_FILTERS)[number] | null
  order?: (typeof HISTORY_ORDERS)[number] | null
  text?: string | null
  limit?: number
  after?: string | null
}

export interface CountView {
  countId: string
  status: CountStatus
  deviceId: string
  thisDevice: boolean
  startedAt: number
  startedBy: string
  startedByName: string | null
  finishedAt: number | null
  lines: number
  approval: ApprovalView | null
  /** How many lines changed stock. */
  adjusted: number | null
  discarded: { by: string; byName: string | null; at: number } | null
  /** This and the fields below are filled only where one count is read alone. */
  waitingFor: PcBehind[]
  countAgain: LineToCountAgain[]
  /** How many lines its approval left out, including those that were counted again since. */
  leftOut: number
}

export interface CountListsDeps {
  db: Db
  scope: Scope
  device: { id: string }
  clock: { correctedNow(): number }
  requireActor: RequireActor
}

export const openCountLists = ({ db, scope, device, clock, requireActor }: CountListsDeps) => {
  const { pharmacyId, businessId } = scope

  const countViews = async (db: Db, rows: readonly CountRow[]): Promise<CountView[]> => {
    const staffNames = await readStaffNames(db, businessId)
    const ids = rows.map(({ id }) => id)
    const sizes = new Map((await linesOf(db, {}, ids)).map(({ count_id, lines }) => [count_id, Number(lines)]))
    return rows.map(row => {
      const status = statusOf(row)
      const { discarded_by: by, discarded_at: at } = row
      return {
        countId: row.id,
        status,
        deviceId: row.device_id,
        thisDevice: row.device_id === device.id,
        startedAt: row.started_at,
        startedBy: row.started_by,
        startedByName: staffNames.get(row.started_by) ?? null,
        finishedAt: row.finished_at,
        lines: sizes.get(row.id) ?? 0,
        approval: row.approval === null ? null : approvalView(JSON.parse(row.approval), staffNames),
        adjusted: row.adjusted,
        discarded:
          status === 'discarded' && by !== null && at !== null ? { by, byName: staffNames.get(by) ?? null, at } : null,
        waitingFor: [],
        countAgain: [],
        leftOut: 0,
      }
    })
  }

  const readAlone = async (db: Db, asked: unknown): Promise<CountView> => {
    const { countId, status, row } = await readCount(db, scope, asked)
    const [view] = (await countViews(db, [row])) as [CountView]
    const now = clock.correctedNow()
    if (status === 'finished') {
      view.waitingFor = await pcsBehind(db, countId, device.id, now)
      view.countAgain = await linesCountedAhead(db, countId, now)
    }
    if (row.approved_at !== null) {
      view.countAgain = await linesLeftOut(db, { countId, approvedAt: row.approved_at }, now)
      view.leftOut = (await leftOutLines(db, { countId })).length
    }
    return view
  }

  return {
    queries: {
      stockCounts: async (question: StockCountsQuestion): Promise<ListPage<CountView>> => {
        await requireActor(db, 'receiveStock')
        const filter = readChoice(STOCK_COUNT_FILTERS, question.filter, 'all', 'filter of Stock Counts')
        const order = readChoice(HISTORY_ORDERS, question.order, 'newest', 'order of Stock Counts')
        const words = wordsToFind(textWords(optionalText(question.text, 'Words to find')))
        const limit = pageSize(question.limit)
        return asOfOneMoment(db, async db => {
          let matching = countsHere(db, pharmacyId)
          if (filter !== 'all')
            matching = matching.where('approval.entry_id', filter === 'approved' ? 'is not' : 'is', null)
          if (filter === 'discarded') matching = matching.where('count.discarded_at', 'is not', null)
          if (filter === 'counting' || filter === 'finished') {
            matching = matching
              .where('count.discarded_at', 'is', null)
              .where('count.finished_at', filter === 'finished' ? 'is not' : 'is', null)
          }
          if (words.length > 0) {
            const starters = [...(await readStaffNames(db, businessId))]
              .filter(([, name]) => words.every(word => name.toLowerCase().includes(word)))
              .map(([staffMemberId]) => staffMemberId)
            matching = matching.where('count.started_by', 'in', textsOf(db, starters))
          }
          const rows = await keysetSelect(matching, BY_START[order], question.after, limit).execute()
          const page = keysetPage(
            rows,
            limit,
            ({ position, id }) => [position, id],
            row => row,
            await countRows(matching),
          )
          return { ...page, rows: await countViews(db, page.rows) }
        })
      },

      stockCount: async ({ countId }: { countId: string }): Promise<CountView> => {
        await requireActor(db, 'receiveStock')
        return asOfOneMoment(db, db => readAlone(db, countId))
      },

      /** The count that is being counted on this PC; null for none. */
      stockCountInProgress: async (): Promise<CountView | null> => {
        await requireActor(db, 'receiveStock')
        return asOfOneMoment(db, async db => {
          const countId = await countingAt(db, scope, device.id)
          return countId === null ? null : readAlone(db, countId)
        })
      },
    },
  }
}

const BY_START: Record<(typeof HISTORY_ORDERS)[number], Keyset> = {
  newest: { direction: 'desc', keys: [textKey(sql.ref('count.position')), textKey(sql.ref('count.id'))] },
  oldest: { direction: 'asc', keys: [textKey(sql.ref('count.position')), textKey(sql.ref('count.id'))] },
}

const linesOf = preparedForTexts((db, _: object, countIds) =>
  db
    .selectFrom('stock_count_lines')
    .select(({ fn }) => ['count_id', fn.countAll<number>().as('lines')])
    .where('count_id', 'in', countIds)
    .where('counted', 'is not', null)
    .groupBy('count_id'),
)
