import { sql } from 'kysely'
import { dialectOf } from './dialect.ts'
import type { Db } from './tables.ts'

/**
 * Runs one long transaction that fills empty room of the database file. With SQLite's usual write-ahead log every page would
 * be written twice; the journal used here holds only what was there before, which is next to nothing.
 */
export const whileFilling = async (db: Db, fill: () => Promise<void>): Promise<void> => {
  if (dialectOf(db) !== 'sqlite') return fill()
  const set = async (name: string, value: unknown): Promise<unknown> => {
    const { rows } = await sql.raw<Record<string, unknown>>(`pragma ${name}`).execute(db)
    await sql.raw(`pragma ${name} = ${value}`).execute(db)
    return rows[0]?.[name]
  }
  const journal = await set('journal_mode', 'truncate')
  // 128 MiB, so that pages which are written again and again aren't ciphered each time. After years of trade, half of it has
  // a quarter more written, and twice as much, which a small PC hardly has, an eighth less.
  const cache = await set('cache_size', -131_072)
  try {
    await fill()
  } finally {
    await set('cache_size', cache)
    await set('journal_mode', journal)
  }
}
