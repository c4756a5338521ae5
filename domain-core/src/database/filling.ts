import { sql } from 'kysely'
import { dialectOf } from './dialect.ts'
import type { Db } from './tables.ts'

/**
 * For one long transaction that fills room which was free before it. SQLite's write-ahead log would hold every page of it
 * a second time, to be copied at the end; its journal holds only what was there, which is next to nothing.
 */
export const whileFilling = async (db: Db, fill: () => Promise<void>): Promise<void> => {
  if (dialectOf(db) !== 'sqlite') return fill()
  const set = async (name: string, value: unknown): Promise<unknown> => {
    const { rows } = await sql.raw<Record<string, unknown>>(`pragma ${name}`).execute(db)
    await sql.raw(`pragma ${name} = ${value}`).execute(db)
    return rows[0]?.[name]
  }
  const journal = await set('journal_mode', 'truncate')
  // In KiB: many pages are written to again and again, and would be ciphered and deciphered each time. After years of trade half
  // of it would have a quarter more written, and twice as much, which a small PC hardly has, an eighth less.
  const cache = await set('cache_size', -131_072)
  try {
    await fill()
  } finally {
    await set('cache_size', cache)
    await set('journal_mode', journal)
  }
}
