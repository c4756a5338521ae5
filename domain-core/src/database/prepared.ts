import { type Compilable, type CompiledQuery, type DialectAdapter, sql } from 'kysely'
import { dialectOf } from './dialect.ts'
import { type KeptQuery, PoolAdapter } from './postgres.ts'
import { OneConnectionAdapter, type SqliteStatement } from './sqlite.ts'
import type { Db, Transaction } from './tables.ts'

/**
 * A query for the paths that run for every entry: written with the builder, compiled once, and afterwards only given
 * its values. Inside a transaction on SQLite it runs its statement directly, at the cost of the statement alone;
 * on PostgreSQL each connection plans it once.
 *
 *   const topOf = prepared((db, p: { device: string }) => db.selectFrom('entries')….where('device_id', '=', p.device))
 *   const top = await topOf.first(trx, { device })
 *
 * Fixed limits are written `limit(sql.lit(1))`: SQLite plans a statement anew whenever a bound limit is given.
 */
export interface Prepared<P, R> {
  (db: Db, values: P): Promise<R[]>
  first(db: Db, values: P): Promise<R | undefined>
}

export const prepared = <P extends object, R>(build: (db: Db, values: P) => Compilable<R>): Prepared<P, R> => {
  const known = new WeakMap<DialectAdapter, Compiled<R>>()

  const compiledFor = (db: Db, values: P): Compiled<R> => {
    const { adapter } = db.getExecutor()
    let compiled = known.get(adapter)
    if (!compiled) {
      const built = build(db, placesFor(values)).compile()
      const query = adapter instanceof PoolAdapter ? keptQuery(built) : built
      const statement = adapter instanceof OneConnectionAdapter ? adapter.connection.prepare(query.sql) : null
      compiled = { query, statement }
      known.set(adapter, compiled)
    }
    return compiled
  }

  const queued = async (db: Db, query: CompiledQuery<R>, parameters: unknown[]): Promise<R[]> =>
    (await db.executeQuery<R>({ ...query, parameters })).rows

  const run = async (db: Db, values: P): Promise<R[]> => {
    const { query, statement } = compiledFor(db, values)
    const bound = bind(query.parameters, values)
    if (!statement || !db.isTransaction) return queued(db, query, bound)
    if (statement.reader) return statement.all(bound) as R[]
    statement.run(bound)
    return []
  }

  return Object.assign(run, {
    first: async (db: Db, values: P): Promise<R | undefined> => {
      const { query, statement } = compiledFor(db, values)
      const bound = bind(query.parameters, values)
      if (!statement || !db.isTransaction) return (await queued(db, query, bound))[0]
      return statement.get(bound) as R | undefined
    },
  })
}

let kept = 0

/** Named by their number, so that several cores may share one pool. */
const keptQuery = <R>(query: CompiledQuery<R>): KeptQuery<R> => ({ ...query, keptAs: `corvessa_${++kept}` })

/**
 * PostgreSQL goes on finding a prepared query's rows as it did at first. What was right for empty tables would, once they are
 * filled, look through all sales for each sale: whoever fills them has it choose again now and then, among indexes alone.
 */
export const planAnew = async (trx: Transaction): Promise<void> => {
  if (dialectOf(trx) !== 'postgres') return
  await sql`set local enable_seqscan = off`.execute(trx)
  await sql`discard plans`.execute(trx)
}

interface Compiled<R> {
  query: CompiledQuery<R>
  statement: SqliteStatement | null
}

/** Where a value goes: the builder binds it like any value, and each run puts its own in its place. */
class Place {
  readonly name: string
  constructor(name: string) {
    this.name = name
  }
}

const placesFor = <P extends object>(values: P): P =>
  Object.fromEntries(Object.keys(values).map(name => [name, new Place(name)])) as P

const bind = (parameters: readonly unknown[], values: object): unknown[] =>
  parameters.map(parameter => (parameter instanceof Place ? values[parameter.name as keyof typeof values] : parameter))
