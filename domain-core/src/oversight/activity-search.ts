/** Finds lines of the activity log among years of them. */
import { type RawBuilder, sql } from 'kysely'
import { placeOf, textsOf, unindexed } from '../database/dialect.ts'
import { prepared } from '../database/prepared.ts'
import type { Db } from '../database/tables.ts'
import { rowsHolding } from '../database/words.ts'
import { byCodeUnits, END, replayPosition } from '../log/position.ts'
import { readRoles } from '../people/roles.ts'
import { idsNamed } from '../selling/sales/sale-search.ts'
import { saleWords } from '../selling/sales/sales.ts'
import { ACTIVITY_TYPES } from '../vocabulary/lists.ts'
import { countRows } from '../vocabulary/paging.ts'
import { activityWords, IN_STEP_MS, OUT_OF_STEP } from './activity.ts'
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
  const span = from === null && before === null ? null : await spanOf(db, from, before)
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
    if (span === null) return lines
    lines = lines.where(column<string>('position'), '>=', span.first).where(column<string>('position'), '<=', span.last)
    if (from !== null) lines = lines.where(unindexed(db, sql.ref<number>('at')), '>=', from)
    return before === null ? lines : lines.where(unindexed(db, sql.ref<number>('at')), '<', before)
  }
}

/** Between which positions all lines of these days stand, and few others. */
export const spanOf = async (db: Db, from: number | null, before: number | null) => {
  const first = from === null ? '' : positionAt(from - 1)
  const last = before === null ? END : positionAt(before + IN_STEP_MS)
  let strays = db.selectFrom('activity').where(sql<boolean>`${sql.raw(OUT_OF_STEP)}`)
  if (from !== null) strays = strays.where('at', '>=', from)
  if (before !== null) strays = strays.where('at', '<', before)
  const ends = await strays
    .select(({ fn }) => [fn.min('position').as('first'), fn.max('position').as('last')])
    .execute()
  const positions = [first, last, ...ends.flatMap(end => [end.first, end.last])].filter(end => end !== null)
  positions.sort(byCodeUnits)
  return { first: positions[0]!, last: positions.at(-1)! }
}

/** After whatever has this order, and before all that comes later. */
const positionAt = (order: number) => replayPosition({ order, deviceId: END, sequence: 0 })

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
    ...naming('goods_id', idsNamed(names.goods, word)),
    ...naming('role_id', idsNamed(names.roles, word)),
    ...naming('credit_account_id', idsNamed(names.creditAccounts, word)),
  ]
}
