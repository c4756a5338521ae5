import { type Compilable, type CompiledQuery, type DialectAdapter, sql } from 'kysely'
import { dialectOf } from './dialect.ts'
import { type KeptQuery, PoolAdapter } from './postgres.ts'
import { OneConnectionAdapter, type SqliteStatement } from './sqlite.ts'
import type { Db, Transaction } from './tables.ts'

/**
 * A query that runs for every entry. It is compiled once, and afterwards only given its values:
 *
 *   const topOf = prepared((db, p: { device: string }) => db.selectFrom('entries')….where('device_id', '=', p.device))
 *   const top = await topOf.first(trx, { device })
 *
 * A fixed limit is written `limit(sql.lit(1))`: with a bound one SQLite plans the statement anew each time.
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

/** Numbered, so that the names differ also between several cores on one pool. */
const keptQuery = <R>(query: CompiledQuery<R>): KeptQuery<R> => ({ ...query, keptAs: `corvessa_${++kept}` })

/**
 * PostgreSQL keeps the plan of a prepared query. One that it made for empty tables would later look through all sales for
 * each sale. So while tables are being filled, this has it plan anew now and then, and use indexes only.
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

/** Stands for a value while the query is compiled. Each run puts its own value there. */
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
