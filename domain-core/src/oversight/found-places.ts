/**
 * Lists of hundreds of thousands of rows are searched by the places of their rows: every index holds them, so that what
 * several indexes find is told apart and counted without reading any row.
 */
import { type RawBuilder, sql } from 'kysely'
import { placeOf, unindexed } from '../database/dialect.ts'
import type { Db } from '../database/tables.ts'
import { countRows } from '../vocabulary/paging.ts'

/** Up to so many rows are looked up one by one; of more, the first in the list's own order soon fill a page. */
const FEW = 10_000

export interface FoundPlaces {
  count: number
  isFew: boolean
  /** For the rows of the list. */
  isFound: RawBuilder<boolean>
}

/** Of each list of queries for places, one of them at least finds the row. */
export const findPlaces = async (
  db: Db,
  table: string,
  found: readonly (readonly RawBuilder<unknown>[])[],
): Promise<FoundPlaces> => {
  const places = sql.join(
    found.map(either => sql`select * from (${sql.join(either, sql` union all `)}) as found`),
    sql` intersect `,
  )
  const count = await countRows(db.selectFrom(sql`(select distinct * from (${places}) as found)`.as('places')))
  const isFew = count <= FEW
  const place = placeOf(db, table)
  return { count, isFew, isFound: sql`${isFew ? place : unindexed(db, place)} in (${places})` }
}
