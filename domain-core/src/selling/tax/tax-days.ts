/**
 * What a pharmacy that charges tax reports for each calendar day: its sales less the goods that came back on that day,
 * whenever these were sold.
 */
import type { CountryPack } from '@corvessa/country-pack-ghana'
import { sql } from 'kysely'
import { asOfOneMoment } from '../../database/one-moment.ts'
import type { Db } from '../../database/tables.ts'
import { inTurns } from '../../database/turns.ts'
import type { RequireActor } from '../../people/actor.ts'
import {
  addCalendarDays,
  daysBetween,
  isCalendarDate,
  nextCalendarDate,
  startOfDay,
} from '../../vocabulary/calendar.ts'
import { type ListPage, pageSize } from '../../vocabulary/lists.ts'
import { noSuchPage } from '../../vocabulary/paging.ts'
import {
  CHARGED_SUMS,
  chargedLevies,
  chargedLines,
  checkTaxRange,
  type TaxDocumentKind,
  type TaxRange,
} from './charged-tax.ts'
import { amountsOf, type TaxAmounts } from './receipt-tax.ts'

export interface TaxDay extends TaxAmounts {
  date: string
  /** The numbers of sales and of returns. */
  sales: number
  returns: number
}

export interface TaxReportsDeps {
  db: Db
  scope: { pharmacyId: string }
  countryPack: CountryPack
  requireActor: RequireActor
}

export const openTaxDays = ({ db, scope: { pharmacyId }, countryPack, requireActor }: TaxReportsDeps) => ({
  queries: {
    /** `after` is the day to go on from. */
    taxDays: async (question: TaxRange): Promise<ListPage<TaxDay>> => {
      await requireActor(db, 'exportData')
      const { from, to } = checkTaxRange(question)
      const limit = pageSize(question.limit, 31, 100)
      const first = firstDay(question.after, from, to)
      const dates = Array.from({ length: Math.min(limit, daysBetween(first, to) + 1) }, (_, day) =>
        addCalendarDays(first, day),
      )
      const last = dates.at(-1)!
      return {
        rows: await inTurns(dates, DAYS_AT_ONCE, async part => {
          const sums = await asOfOneMoment(db, db => readDays(db, pharmacyId, part, countryPack.timeZone))
          return part.map(date => {
            const { sale, return: returned, levies } = sums(date)
            const less = (field: 'taxable' | 'exempt' | 'tax') => sale[field] - returned[field]
            const amounts = { taxable: less('taxable'), exempt: less('exempt'), tax: less('tax') }
            return { date, sales: sale.count, returns: returned.count, ...amountsOf(amounts, levies, countryPack, 1) }
          })
        }),
        next: last < to ? nextCalendarDate(last) : null,
        total: daysBetween(from, to) + 1,
      }
    },
  },
})

/** How many days are added up in one turn, for which a sale at the counter may have to wait. */
const DAYS_AT_ONCE = 5

const firstDay = (after: unknown, from: string, to: string): string => {
  if (after === undefined || after === null || after === '') return from
  return isCalendarDate(after) && after > from && after <= to ? after : noSuchPage()
}

const NOTHING = { taxable: 0, exempt: 0, tax: 0, count: 0 }

/** Reads all of the days in four queries, each day as a range of the index. */
const readDays = async (db: Db, pharmacyId: string, dates: readonly string[], timeZone: string) => {
  const charged = await chargedLines(db, pharmacyId, timeZone)
  const starts = [...dates, nextCalendarDate(dates.at(-1)!)].map(date => startOfDay(date, timeZone))
  const days = sql<{ date: string; start: number; before: number }>`(${sql.join(
    dates.map(
      (date, day) => sql`select cast(${date} as text) as date,
        cast(${starts[day]} as bigint) as start, cast(${starts[day + 1]} as bigint) as before`,
    ),
    sql` union all `,
  )})`.as('day')

  const sums = { sale: new Map<string, typeof NOTHING>(), return: new Map<string, typeof NOTHING>() }
  const levies = new Map(dates.map(date => [date, new Map<string, number>()]))
  const read = async (kind: TaxDocumentKind, sign: 1 | -1) => {
    // Joined in this order, each day reads its own range of the index.
    const lines = db
      .selectFrom(days)
      .crossJoin(charged(kind))
      .whereRef('charged.at', '>=', 'day.start')
      .whereRef('charged.at', '<', 'day.before')
    const byDay = lines.select(['day.date', sql<number>`count(distinct charged.id)`.as('count'), ...CHARGED_SUMS])
    for (const { date, count, taxable, exempt, tax } of await byDay.groupBy('day.date').execute()) {
      const day = { taxable: Number(taxable), exempt: Number(exempt), tax: Number(tax), count: Number(count) }
      sums[kind].set(date, day)
    }
    const byLevy = lines
      .crossJoin(chargedLevies(kind))
      .whereRef('levy.id', '=', 'charged.id')
      .whereRef('levy.line', '=', 'charged.line')
      .select(['day.date', 'levy.code', sql<number>`sum(levy.amount)`.as('amount')])
    for (const { date, code, amount } of await byLevy
      .groupBy(['day.date', 'levy.code'])
      .orderBy('levy.code')
      .execute()) {
      const ofDay = levies.get(date)!
      ofDay.set(code, (ofDay.get(code) ?? 0) + sign * Number(amount))
    }
  }
  await read('sale', 1)
  await read('return', -1)
  return (date: string) => ({
    sale: sums.sale.get(date) ?? NOTHING,
    return: sums.return.get(date) ?? NOTHING,
    levies: levies.get(date)!,
  })
}
