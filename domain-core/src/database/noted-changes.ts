/**
 * Keeps answers that take long to work out, for as long as nothing they rest on has changed. Triggers count the changes of
 * each table since the program started, in a table in memory. So no code that writes has to think of it, a sale writes no
 * page more, and a transaction that is taken back takes its counts back too. On SQLite only.
 */
import { type DialectAdapter, sql } from 'kysely'
import { dialectOf } from './dialect.ts'
import type { Db, Schema } from './tables.ts'
import { nextTurn, type TimeSpan } from './turns.ts'

/** The tables whose changes are counted. */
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
   * The first and the last expiry of the batches that the answer rests on. Changes of batches are counted by their expiry.
   * What a sale takes from a batch counts only if it empties it.
   */
  expiries?: readonly [from: string, to: string]
  /**
   * The version of the Master Catalogue; null where a host provides it, and may change it at any time: then nothing is kept.
   */
  copy?: string | null
}

/** The expiry of a batch that has none on record. It sorts before every day. */
export const UNKNOWN_EXPIRY = ''

const note = (what: string) =>
  `insert into noted_changes values (${what}, 1) on conflict do update set times = times + 1;`
const noteExpiry = (batch: 'old' | 'new') => note(`'expiry ' || coalesce(${batch}.expiry, '${UNKNOWN_EXPIRY}')`)
const isOnShelf = (held: 'old' | 'new') => `(${held}.holds = 1 and ${held}.quantity > 0)`

/** Sales are counted by the day, in UTC. */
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
  // A payment may come to this PC later than its sale.
  [
    'insert on main.sale_payments',
    `insert into noted_changes select 'sold ' || (completed_at / ${DAY_MS}), 1 from sales
      where id = new.sale_id on conflict do update set times = times + 1;`,
  ],
  // Happens when an entry is taken back, which is rare: then no answer is kept.
  ['delete on main.activity', note("'all'")],
]

/** Makes the triggers. To be called whenever tables were made anew, since a dropped table loses its triggers. */
export const noteChanges = async (db: Db): Promise<void> => {
  if (dialectOf(db) !== 'sqlite') return
  const say = (statement: string) => sql.raw(statement).execute(db)
  await say('create temp table if not exists noted_changes (what text primary key, times integer) without rowid')
  for (const [at, [on, does]] of TRIGGERS.entries()) {
    await say(`create temp trigger if not exists noted_${at} after ${on} begin ${does} end`)
  }
  await say(note("'all'"))
}

/** How often all tables were filled anew, or an entry was taken back. */
export const timesMadeAnew = async (db: Db): Promise<number> => {
  const { rows } = await sql<{ times: number }>`select times from noted_changes where what = 'all'`.execute(db)
  return rows[0]!.times
}

/** Another number after each change; null where changes aren't counted. Not to be called in a transaction that writes. */
const timesChanged = async (db: Db, { tables, expiries }: RestsOn): Promise<number | null> => {
  if (dialectOf(db) !== 'sqlite') return null
  const [from, to] = expiries ?? ['', '']
  const ofBatches = expiries ? sql`or what between ${`expiry ${from}`} and ${`expiry ${to}`}` : sql``
  const { rows } = await sql<{ times: number }>`select sum(times) as times from noted_changes
    where what in ('all', ${sql.join(tables)}) ${ofBatches}`.execute(db)
  return rows[0]!.times
}

/** Gives the last answer again, until something that it rests on changes. */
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

/** How many days are read before sales get their turn. */
const DAYS_AT_ONCE = 2

/** For an answer of many days' sales: reads a day again only when its sales have changed, or `restsOn`. */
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
