/**
 * What an owner reads of the tills of the whole pharmacy, outside the program. A till belongs to the day on which it was
 * opened, however late it was closed.
 */
import { sql } from 'kysely'
import type { Db } from '../../database/tables.ts'
import { nextCalendarDate, startOfDay } from '../../vocabulary/calendar.ts'
import { dayRange, type ListPage, pageSize, readChoice, TILL_SESSION_RESULTS } from '../../vocabulary/lists.ts'
import { countRows, type Keyset, keysetPage, keysetSelect, numberKey, textKey } from '../../vocabulary/paging.ts'

type TillResult = (typeof TILL_SESSION_RESULTS)[number]

export interface TillPeriod {
  from?: string | null
  to?: string | null
}

export interface TillSessionsQuestion extends TillPeriod {
  /** Left out, all tills; null, those that are still open. */
  result?: TillResult | null
  limit?: number
  after?: string | null
}

export interface TillSessionView {
  tillSessionId: string
  deviceId: string
  openedBy: string
  openedByName: string | null
  openedAt: number
  /** Null while the till is open, as are the fields below. */
  closedBy: string | null
  closedAt: number | null
  expectedCash: number | null
  countedCash: number | null
  variance: number | null
}

const LATEST_FIRST: Keyset = {
  direction: 'desc',
  keys: [numberKey(sql.ref('opened_at')), textKey(sql.ref('till.id'))],
}

export const openTillSessionReads = (db: Db, timeZone: string) => {
  const openedIn = ({ from, before }: ReturnType<typeof dayRange>) => {
    let tills = db.selectFrom('till_sessions as till')
    if (from !== null) tills = tills.where('opened_at', '>=', from)
    if (before !== null) tills = tills.where('opened_at', '<', before)
    return tills
  }

  return {
    tillSessions: async (question: TillSessionsQuestion): Promise<ListPage<TillSessionView>> => {
      const asked = question.result === null ? 'open' : question.result
      const result = readChoice(TILL_SESSION_RESULTS, asked, null, 'result of a Till Session')
      const limit = pageSize(question.limit)
      let tills = openedIn(dayRange(question, timeZone))
      if (result === 'open') tills = tills.where('closed_at', 'is', null)
      if (result === 'balanced') tills = tills.where('variance', '=', 0)
      if (result === 'short') tills = tills.where('variance', '<', 0)
      if (result === 'over') tills = tills.where('variance', '>', 0)
      const columns = tills
        .leftJoin('staff_members as opener', 'opener.id', 'till.opened_by')
        .selectAll('till')
        .select('opener.name')
      const rows = await keysetSelect(columns, LATEST_FIRST, question.after, limit).execute()
      return keysetPage(
        rows,
        limit,
        row => [row.opened_at, row.id],
        row => ({
          tillSessionId: row.id,
          deviceId: row.device_id,
          openedBy: row.opened_by,
          openedByName: row.name,
          openedAt: row.opened_at,
          closedBy: row.closed_by,
          closedAt: row.closed_at,
          expectedCash: row.expected_cash,
          countedCash: row.counted_cash,
          variance: row.variance,
        }),
        await countRows(tills),
      )
    },

    /** How the closes came out; `open` is how many tills are open now, whenever they were opened. */
    tillSessionSummary: async (period: TillPeriod) => {
      const closed = await openedIn(dayRange(period, timeZone))
        .where('closed_at', 'is not', null)
        .select(sql<number>`sign(variance)`.as('way'))
        .select(({ fn }) => [fn.countAll<number>().as('count'), fn.sum<number>('variance').as('sum')])
        .groupBy(sql`sign(variance)`)
        .execute()
      const ended = (way: number) => {
        const tills = closed.find(row => Number(row.way) === way)
        return { count: Number(tills?.count ?? 0), amount: Math.abs(Number(tills?.sum ?? 0)) }
      }
      const [short, balanced, over] = [ended(-1), ended(0).count, ended(1)]
      const open = await countRows(openedIn({ from: null, before: null }).where('closed_at', 'is', null))
      return { closes: short.count + balanced + over.count, balanced, short, over, open }
    },

    tillsOfDay: async (day: string) => {
      const opened = openedIn({ from: startOfDay(day, timeZone), before: startOfDay(nextCalendarDate(day), timeZone) })
      const tills = await opened.select('closed_at').execute()
      const closes = tills.flatMap(till => till.closed_at ?? [])
      return {
        opened: tills.length,
        stillOpen: tills.length - closes.length,
        lastClosedAt: closes.length === 0 ? null : Math.max(...closes),
      }
    },
  }
}
