/** Searches the exceptions, which may be years long. */
import { sql } from 'kysely'
import { unindexed } from '../database/dialect.ts'
import type { Db } from '../database/tables.ts'
import type { EXCEPTION_SORTS } from '../vocabulary/lists.ts'
import { countRows, likePattern } from '../vocabulary/paging.ts'
import { EXCEPTION_LIST, type ExceptionCategory, type ExceptionKind } from './exception-kinds.ts'
import { exceptionWords } from './exceptions.ts'
import { findByIndex, type SearchedList, saleHolds, searchRows, waysToHold } from './list-search.ts'

export interface ExceptionsAsked {
  category: ExceptionCategory | null
  kind: ExceptionKind | null
  exceptKind: ExceptionKind | null
  /** Null: seen or not. */
  seen: boolean | null
  from: number | null
  before: number | null
  /** The person whom it is about, or who approved or did it. */
  staffMemberId: string | null
  deviceId: string | null
  words: readonly string[]
  sort: (typeof EXCEPTION_SORTS)[number]
}

/** Up to this many rows are looked up one by one. With more, the list is read in its own order: a page is soon full. */
const FEW = 5000

const EXCEPTIONS: SearchedList = {
  table: 'exceptions',
  words: exceptionWords,
  doer: 'staff_member_id',
  people: ['by', 'seen_by'],
  things: { goods: ['stock_item_id', 'product_id'] },
  besides: word => [
    saleHolds('exceptions', word),
    // The row of a lost change gets the new name when its subject is renamed, and the word index doesn't follow.
    sql`kind = 'lostChange' and search like ${likePattern('%', word)}`,
  ],
}

export const findExceptions = async (
  db: Db,
  businessId: string,
  staffNames: ReadonlyMap<string, string>,
  asked: ExceptionsAsked,
) => {
  const { category, kind, exceptKind, seen, from, before, staffMemberId, deviceId, words, sort } = asked
  const ways = await waysToHold(db, businessId, EXCEPTIONS, staffNames, words)
  const found = await searchRows(db, EXCEPTIONS, ways)
  if (staffMemberId !== null) {
    const conditions = [sql`staff_member_id = ${staffMemberId}`, sql`"by" = ${staffMemberId}`]
    found.push(await findByIndex(db, 'exceptions', conditions))
  }
  const areFew = found.some(({ isFew }) => isFew)
  const matching = (isMany: boolean) => {
    // No index is used on a column when few rows were found, or when many are read in an order that the index doesn't have.
    const column = <T>(name: string, inOrder = false) =>
      areFew || (isMany && !inOrder) ? unindexed(db, sql.ref<T>(name)) : sql.ref<T>(name)
    const unseenInOrder = seen === false && sort !== 'amount'
    let all = found.reduce(
      (all, { areFound, areMet }) => all.where(isMany ? areMet : areFound),
      db.selectFrom('exceptions'),
    )
    if (category !== null) all = all.where(column<string>('kind'), 'in', EXCEPTION_LIST[category])
    if (kind !== null) all = all.where(column<string>('kind', unseenInOrder), '=', kind)
    if (exceptKind !== null) all = all.where('kind', '!=', exceptKind)
    if (seen === true) all = all.where(column<string | null>('seen_by'), 'is not', null)
    if (seen === false) all = all.where(column<string | null>('seen_by', unseenInOrder), 'is', null)
    if (from !== null) all = all.where(column<number>('at'), '>=', from)
    if (before !== null) all = all.where(column<number>('at'), '<', before)
    return deviceId === null ? all : all.where('device_id', '=', deviceId)
  }
  const total = await countRows(matching(false))
  return { found: matching(total > FEW), total }
}
