/**
 * How often what some tables hold has changed since the program started, so that an answer that took long to work out is
 * given again for as long as it is true. SQLite notes it by itself, in a table in memory, and a transaction that is taken
 * back takes its notes back too: nobody who writes has to think of it, and a sale writes no page more.
 */
import { type DialectAdapter, sql } from 'kysely'
import { dialectOf } from './dialect.ts'
import type { Db, Schema } from './tables.ts'
import { nextTurn, type TimeSpan } from './turns.ts'

/** Whatever comes, changes or goes in these is noted. */
const NOTED = [
  'stock_items',
  'counted_stock_items',
  'expiry_checks',
  'exceptions',
  'pack_level_prices',
  'price_reviews',
  'stock_item_levels',
  'stock_item_priced_levels',
  'pack_level_declines',
  'products',
  'linked_barcodes',
  'product_merges',
  'product_merge_declines',
] as const satisfies (keyof Schema)[]

export interface RestsOn {
  tables: readonly (typeof NOTED)[number][]
  /**
   * The first and the last expiry of the batches that matter, of which only those on the shelf do. Every sale takes from some
   * batch, but few empty one, and hardly any one that has expired.
   */
  expiries?: readonly [from: string, to: string]
  /** Of the Master Catalogue; null where a host provides it, and may change it at any time. */
  copy?: string | null
}

/** The expiry of a batch of which nobody knows it. It comes before every day. */
export const UNKNOWN_EXPIRY = ''

const note = (what: string) =>
  `insert into noted_changes values (${what}, 1) on conflict do update set times = times + 1;`
const noteExpiry = (batch: 'old' | 'new') => note(`'expiry ' || coalesce(${batch}.expiry, '${UNKNOWN_EXPIRY}')`)
const isOnShelf = (held: 'old' | 'new') => `(${held}.holds = 1 and ${held}.quantity > 0)`

/** By days of UTC. */
const DAY_MS = 86_400_000
const noteSold = (line: 'old' | 'new') => note(`'sold ' || (${line}.completed_at / ${DAY_MS})`)

const TRIGGERS: readonly (readonly [on: string, does: string])[] = [
  ...NOTED.flatMap(table =>
    ['insert', 'update', 'delete'].map(change => [`${change} on main.${table}`, note(`'${table}'`)] as const),
  ),
  ['insert on main.batches', noteExpiry('new')],
  ['update on main.batches', noteExpiry('old') + noteExpiry('new')],
  ['delete on main.batches', noteExpiry('old')],
  [
    `update on main.batch_quantities when ${isOnShelf('old')} <> ${isOnShelf('new')}`,
    `insert into noted_changes select 'expiry ' || coalesce(expiry, '${UNKNOWN_EXPIRY}'), 1 from batches
      where id = new.batch_id on conflict do update set times = times + 1;`,
  ],
  ['insert on main.fact_sale_lines', noteSold('new')],
  ['update of cost_total, voided_at on main.fact_sale_lines', noteSold('new')],
  ['delete on main.fact_sale_lines', noteSold('old')],
  // It may be heard of after its sale.
  [
    'insert on main.sale_payments',
    `insert into noted_changes select 'sold ' || (completed_at / ${DAY_MS}), 1 from sales
      where id = new.sale_id on conflict do update set times = times + 1;`,
  ],
  // Hardly ever: an entry is taken back. What is kept in memory is then read anew.
  ['delete on main.activity', note("'all'")],
]

/** For tables that have just been made: a table takes its triggers with it when it is dropped. */
export const noteChanges = async (db: Db): Promise<void> => {
  if (dialectOf(db) !== 'sqlite') return
  const say = (statement: string) => sql.raw(statement).execute(db)
  await say('create temp table if not exists noted_changes (what text primary key, times integer) without rowid')
  for (const [at, [on, does]] of TRIGGERS.entries()) {
    await say(`create temp trigger if not exists noted_${at} after ${on} begin ${does} end`)
  }
  await say(note("'all'"))
}

/** How often all tables were made anew and filled again, or lost what an entry had written. On SQLite only. */
export const timesMadeAnew = async (db: Db): Promise<number> => {
  const { rows } = await sql<{ times: number }>`select times from noted_changes where what = 'all'`.execute(db)
  return rows[0]!.times
}

/** Another number whenever something has changed; null where nobody notes it. Never asked by who is writing. */
const timesChanged = async (db: Db, { tables, expiries }: RestsOn): Promise<number | null> => {
  if (dialectOf(db) !== 'sqlite') return null
  const [from, to] = expiries ?? ['', '']
  const ofBatches = expiries ? sql`or what between ${`expiry ${from}`} and ${`expiry ${to}`}` : sql``
  const { rows } = await sql<{ times: number }>`select sum(times) as times from noted_changes
    where what in ('all', ${sql.join(tables)}) ${ofBatches}`.execute(db)
  return rows[0]!.times
}

/** Gives the last answer again for as long as nothing that it rests on has changed. */
export const keptAnswer = <Answer>() => {
  let kept: { key: string; answer: Answer } | null = null
  return async (db: Db, restsOn: RestsOn, read: () => Promise<Answer>): Promise<Answer> => {
    const times = restsOn.copy === null ? null : await timesChanged(db, restsOn)
    if (times === null) return read()
    const key = JSON.stringify([times, restsOn])
    if (kept?.key !== key) kept = { key, answer: await read() }
    return kept.answer
  }
}

/** How many days are read at once, for which a sale waits. */
const DAYS_AT_ONCE = 2

/** Tells of each of many days what was sold: it is read again only where that has changed, or what else the answers rest on. */
export const keptDays = <Answer>(read: (db: Db, pharmacyId: string, day: TimeSpan) => Promise<Answer>) => {
  const kept = new WeakMap<DialectAdapter, Map<string, Answer>>()
  return async (db: Db, pharmacyId: string, days: readonly TimeSpan[], restsOn = ''): Promise<Answer[]> => {
    const { adapter } = db.getExecutor()
    const timesSold = dialectOf(db) === 'sqlite' ? await salesNoted(db) : null
    const known = kept.get(adapter)
    const answers = new Map<string, Answer>()
    let readNow = 0
    for (const day of days) {
      const key = [day.from, day.before, timesSold?.(day), pharmacyId, restsOn].join(' ')
      let answer = known?.get(key)
      if (answer === undefined) {
        if (++readNow % DAYS_AT_ONCE === 0) await nextTurn()
        answer = await read(db, pharmacyId, day)
      }
      answers.set(key, answer)
    }
    if (timesSold) kept.set(adapter, answers)
    return [...answers.values()]
  }
}

const salesNoted = async (db: Db): Promise<(day: TimeSpan) => number> => {
  const { rows } = await sql<{ what: string; times: number }>`select what, times from noted_changes
    where what = 'all' or what between 'sold ' and 'sold ~'`.execute(db)
  const times = new Map(rows.map(row => [row.what, row.times]))
  return ({ from, before }) => {
    let sum = times.get('all') ?? 0
    for (let day = Math.floor(from / DAY_MS); day * DAY_MS < before; day++) sum += times.get(`sold ${day}`) ?? 0
    return sum
  }
}
