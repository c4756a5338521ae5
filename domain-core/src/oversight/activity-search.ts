/** Finds lines of the activity log among years of them. */
import { type RawBuilder, sql } from 'kysely'
import { placeOf, textsOf, unindexed } from '../database/dialect.ts'
import { prepared } from '../database/prepared.ts'
import type { Db } from '../database/tables.ts'
import { rowsHolding } from '../database/words.ts'
import { readRoles } from '../people/roles.ts'
import { idsNamed } from '../selling/sale-words.ts'
import { saleWords } from '../selling/sales.ts'
import { ACTIVITY_TYPES } from '../vocabulary/lists.ts'
import { countRows } from '../vocabulary/paging.ts'
import { activityWords } from './activity.ts'
import { findPlaces } from './found-places.ts'
import { readNamedGoods } from './named-goods.ts'

export interface LinesAsked {
  /** Who did or approved it. */
  staffMemberId: string | null
  deviceId: string | null
  activityType: string | null
  from: number | null
  before: number | null
  /** Each stands in a text of the line, or in the name of whom or what it names. */
  words: readonly string[]
}

export const findLines = async (
  db: Db,
  business: string,
  staffNames: ReadonlyMap<string, string>,
  { staffMemberId, deviceId, activityType, from, before, words }: LinesAsked,
) => {
  const names = words.length > 0 ? await readNames(db, business, staffNames) : null
  const found = names ? words.map(word => holding(db, word, names)) : []
  if (staffMemberId !== null) {
    found.push([where(db, sql`staff_member_id = ${staffMemberId}`), where(db, sql`approved_by = ${staffMemberId}`)])
  }
  // There is an index by each of the two, and none by both.
  const device = activityType === null ? deviceId : null
  if (deviceId !== device) found.push([where(db, sql`device_id = ${deviceId}`)])

  const all = db.selectFrom('activity')
  const places = found.length > 0 ? await findPlaces(db, 'activity', found) : null
  const types = activityType === null ? null : [activityType]
  const total = activityType === 'sale' ? (await countOf(null)) - (await countOf(BESIDES_SALES)) : await countOf(types)
  return { lines: narrowed(types), total }

  function countOf(types: readonly string[] | null) {
    const isNarrowed = types !== null || device !== null || from !== null || before !== null
    return places && !isNarrowed ? places.count : countRows(narrowed(types))
  }

  function narrowed(types: readonly string[] | null) {
    const column = <T>(name: string) => (places?.isFew ? unindexed(db, sql.ref<T>(name)) : sql.ref<T>(name))
    let lines = places ? all.where(places.isFound) : all
    if (types !== null) {
      lines = lines.where(column<string>('activity_type'), 'in', types)
      // As written in the index of just these.
      if (!types.includes('sale')) lines = lines.where(sql<boolean>`activity_type <> 'sale'`)
    }
    if (device !== null) lines = lines.where(column<string>('device_id'), '=', device)
    if (from === null && before === null) return lines
    let days = all
    if (from !== null) days = days.where('at', '>=', from)
    if (before !== null) days = days.where('at', '<', before)
    // The log is read by position, so days are looked for between their first and last: clocks differ, but not by much.
    const end = (which: 'min' | 'max') => days.select(({ fn }) => fn[which]('position').as('end'))
    lines = lines
      .where(column<string>('position'), '>=', end('min'))
      .where(column<string>('position'), '<=', end('max'))
    if (from !== null) lines = lines.where(unindexed(db, sql.ref<number>('at')), '>=', from)
    return before === null ? lines : lines.where(unindexed(db, sql.ref<number>('at')), '<', before)
  }
}

/** Sales are most of the log, so they are counted as what these leave of it. */
const BESIDES_SALES = ACTIVITY_TYPES.filter(type => type !== 'sale')

interface Names {
  staff: ReadonlyMap<string, string>
  /** Of products and stock items alike. */
  goods: ReadonlyMap<string, string>
  roles: ReadonlyMap<string, string>
  creditAccounts: ReadonlyMap<string, string>
}

const accountNames = prepared((db, _: object) =>
  db.selectFrom('credit_account_settings').select(['credit_account_id as id', 'value']).where('field', '=', 'name'),
)

const readNames = async (db: Db, business: string, staff: Names['staff']): Promise<Names> => ({
  staff,
  goods: await readNamedGoods(db, 'activity', business),
  roles: new Map((await readRoles(db, business)).map(({ roleId, name }) => [roleId, name])),
  creditAccounts: new Map((await accountNames(db, {})).map(row => [row.id, JSON.parse(row.value) as string])),
})

const where = (db: Db, condition: RawBuilder<unknown>) =>
  sql`select ${placeOf(db, 'activity')} from activity where ${condition}`

/** One query for each index that finds lines which hold the word. */
const holding = (db: Db, word: string, names: Names) => {
  const staff = idsNamed(names.staff, word)
  const naming = (column: string, ids: readonly string[]) =>
    ids.length > 0 ? [where(db, sql`${sql.ref(column)} in ${textsOf(db, ids)}`)] : []
  const sales = sql`select id from sales where ${placeOf(db, 'sales')} in (${rowsHolding(db, saleWords, word)})`
  // As written in the index of just these: all others hold what they show of their sale.
  const ofSale = sql`sale_id is not null and receipt_number is null`
  const seller = sql`(select sales.staff_member_id from sales where sales.id = activity.sale_id)`
  return [
    rowsHolding(db, activityWords, word),
    where(db, sql`${ofSale} and sale_id in (${sales})`),
    ...(staff.length > 0 ? [where(db, sql`${ofSale} and ${seller} in ${textsOf(db, staff)}`)] : []),
    ...naming('staff_member_id', staff),
    ...naming('approved_by', staff),
    ...naming('about', staff),
    ...naming('product_id', idsNamed(names.goods, word)),
    ...naming('role_id', idsNamed(names.roles, word)),
    ...naming('credit_account_id', idsNamed(names.creditAccounts, word)),
  ]
}
