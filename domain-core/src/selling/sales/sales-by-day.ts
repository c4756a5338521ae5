/**
 * Keeps in memory what sales are searched by. After years of trade most of the sales hold a letter that is typed, and to
 * count these in the tables would take a second at every key. Each day is read once, and again only after something was sold
 * or paid on it.
 */
import { type SqlBool, sql } from 'kysely'
import { dialectOf } from '../../database/dialect.ts'
import { keptDays } from '../../database/noted-changes.ts'
import { prepared } from '../../database/prepared.ts'
import type { Db } from '../../database/tables.ts'
import { nextTurn, type TimeSpan } from '../../database/turns.ts'
import type { PaymentMethod } from '../payments/payments.ts'
import { accountHolds, idsNamed, type SaleSearch } from './sale-search.ts'

/** The sales of a day, in no order. */
interface SalesOfDay {
  readonly times: readonly number[]
  /** In small letters. */
  readonly receiptNumbers: readonly string[]
  /**
   * The seller, goods, credit accounts and payment methods of the first sale, then those of the second, and so on. Each has a
   * number.
   */
  readonly named: Uint32Array
  /** Where in `named` the numbers of each sale end. */
  readonly ends: Uint32Array
}

export interface SalesAsked {
  words: readonly string[]
  search: SaleSearch
  /** Null for any method. */
  method: PaymentMethod | null
  from: number | null
  before: number | null
}

type Kind = 'goods' | 'seller' | 'account' | 'method'

const DAY_MS = 86_400_000

/** How many days up to the last sale are searched for the newest sales, since these are soon read. */
const NEWEST_DAYS = 7

export const openSalesByDay = ({ pharmacyId }: { pharmacyId: string }) => {
  const numbers = new Map<string, number>()
  const numberOf = (kind: Kind, id: string): number => {
    const name = `${kind} ${id}`
    const known = numbers.get(name)
    if (known !== undefined) return known
    numbers.set(name, numbers.size)
    return numbers.size - 1
  }

  const readDay = async (db: Db, pharmacyId: string, { from, before }: TimeSpan): Promise<SalesOfDay> => {
    const day = { pharmacyId, from, before }
    const sales = await salesOn(db, day)
    const named = new Map(sales.map(sale => [sale.id, new Set<number>()]))
    for (const { id, seller } of sales) if (seller !== null) named.get(id)!.add(numberOf('seller', seller))
    for (const { id, goods } of await goodsOn(db, day)) named.get(id)?.add(numberOf('goods', goods))
    for (const { id, method, account } of await paymentsOn(db, day)) {
      named.get(id)?.add(numberOf('method', method))
      if (account !== null) named.get(id)?.add(numberOf('account', account))
    }
    let end = 0
    return {
      times: sales.map(({ at }) => at),
      receiptNumbers: sales.map(({ receiptNumber }) => receiptNumber.toLowerCase()),
      named: Uint32Array.from([...named.values()].flatMap(of => [...of])),
      ends: Uint32Array.from(sales, ({ id }) => (end += named.get(id)!.size)),
    }
  }
  const readDays = keptDays(readDay)

  const readNewest = async (db: Db): Promise<SalesOfDay> => {
    const { at = 0 } = (await lastSale.first(db, { pharmacyId })) ?? {}
    return readDay(db, pharmacyId, { from: at - NEWEST_DAYS * DAY_MS, before: at + 1 })
  }

  /** One read goes after the other, since a search that comes while days are being read needs the same days. */
  let reading: Promise<unknown> = Promise.resolve()
  let areAllRead = false
  const readAll = (db: Db): Promise<SalesOfDay[]> => {
    const read = reading.then(async () => {
      const days = await readDays(db, pharmacyId, await daysOfSales(db, pharmacyId))
      areAllRead = true
      return days
    })
    reading = read.catch(() => {})
    return read
  }

  return {
    /** Reads all days before somebody searches. PostgreSQL notes no changes, so nothing is kept there. */
    readAhead: async (db: Db): Promise<void> => {
      if (dialectOf(db) !== 'sqlite') return
      await nextTurn()
      await readAll(db).catch(() => {})
    },

    /** Whether `find` would have to wait for years of sales to be read, as after a start. */
    isSlow: (db: Db): boolean => dialectOf(db) === 'sqlite' && !areAllRead,

    /**
     * The times of the sales that hold every word. With `newest` only the last days are searched, without waiting for all to
     * be read.
     */
    find: async (
      db: Db,
      { words, search, method, from, before }: SalesAsked,
      among: 'all' | 'newest' = 'all',
    ): Promise<number[]> => {
      const days = among === 'all' ? await readAll(db) : [await readNewest(db)]
      /** An array with 1 at the numbers of these ids, since the numbers of millions of sales are compared with them. */
      const marksOf = (kinds: { readonly [Of in Kind]?: readonly string[] }): Uint8Array => {
        const marks = new Uint8Array(numbers.size)
        for (const [kind, ids] of Object.entries(kinds)) for (const id of ids) marks[numberOf(kind as Kind, id)] = 1
        return marks
      }
      const tests: Test[] = []
      if (method !== null) tests.push({ word: null, marks: marksOf({ method: [method] }) })
      for (const word of words) {
        const marks = marksOf({
          seller: idsNamed(search.staffNames, word),
          goods: idsNamed(search.goodsNames ?? new Map(), word),
          account: (await accountsHolding(db, word)).map(({ id }) => id),
        })
        tests.push({ word, marks })
      }
      const found: number[] = []
      for (const day of days) {
        for (let sale = 0; sale < day.times.length; sale++) {
          const at = day.times[sale]!
          if ((from !== null && at < from) || (before !== null && at >= before)) continue
          if (passes(day, sale, tests)) found.push(at)
        }
      }
      return found
    },
  }
}

interface Test {
  /** The word to look for in the receipt number too; null when only `marks` count. */
  word: string | null
  marks: Uint8Array
}

const passes = (day: SalesOfDay, sale: number, tests: readonly Test[]): boolean => {
  for (const test of tests) if (!holds(day, sale, test)) return false
  return true
}

const holds = ({ named, ends, receiptNumbers }: SalesOfDay, sale: number, { marks, word }: Test): boolean => {
  const end = ends[sale]!
  for (let at = sale === 0 ? 0 : ends[sale - 1]!; at < end; at++) if (marks[named[at]!] === 1) return true
  return word !== null && receiptNumbers[sale]!.includes(word)
}

const accountsHolding = (db: Db, word: string) =>
  db.selectFrom('credit_accounts').select('id').where(accountHolds(word)).execute()

/** The days on which something was sold: a clock may have been off by any number of years. */
const daysOfSales = async (db: Db, pharmacyId: string): Promise<TimeSpan[]> => {
  const next = sql`select completed_at from sales where pharmacy_id = ${pharmacyId}`
  const ends = sql`(day.at / ${sql.lit(DAY_MS)} + 1) * ${sql.lit(DAY_MS)}`
  const { rows } = await sql<{ at: number; ends: number }>`
    with recursive day (at) as (
      select (${next} order by completed_at limit 1)
      union all select (${next} and completed_at >= ${ends} order by completed_at limit 1) from day where day.at is not null
    ) select at, ${ends} as ends from day where at is not null`.execute(db)
  return rows.map(({ at, ends }) => ({ from: at, before: ends }))
}

interface Day extends TimeSpan {
  pharmacyId: string
}

const madeOn = (day: Day) => sql<SqlBool>`pharmacy_id = ${day.pharmacyId} and completed_at >= ${day.from}
  and completed_at < ${day.before}`

const lastSale = prepared((db, p: { pharmacyId: string }) =>
  db
    .selectFrom('sales')
    .select('completed_at as at')
    .where('pharmacy_id', '=', p.pharmacyId)
    .orderBy('completed_at', 'desc')
    .limit(sql.lit(1)),
)

/** The index by time has all these columns, so the table itself isn't read. */
const salesOn = prepared((db, day: Day) =>
  db
    .selectFrom('sales')
    .select(['id', 'completed_at as at', 'receipt_number as receiptNumber', 'staff_member_id as seller'])
    .where(madeOn(day)),
)

const goodsOn = prepared((db, day: Day) =>
  db.selectFrom('fact_sale_lines').select(['sale_id as id', 'stock_item_id as goods']).where(madeOn(day)),
)

const paymentsOn = prepared((db, day: Day) =>
  db
    .selectFrom('sale_payments')
    .select(['sale_id as id', 'method', 'credit_account_id as account'])
    .where('sale_id', 'in', db.selectFrom('sales').select('id').where(madeOn(day))),
)
