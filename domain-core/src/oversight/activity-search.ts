/** Finds lines of the activity log among years of them. */
import { sql } from 'kysely'
import { holdsText, unindexed } from '../database/dialect.ts'
import type { Db } from '../database/tables.ts'
import { byCodeUnits, END, replayPosition } from '../log/position.ts'
import { ACTIVITY_TYPES } from '../vocabulary/lists.ts'
import { countRows } from '../vocabulary/paging.ts'
import { activityWords, IN_STEP_MS, OUT_OF_STEP } from './activity.ts'
import { FEW, findByIndex, OF_SALE, type SearchedList, saleHolds, searchRows } from './list-search.ts'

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
  const found = await searchRows(db, business, ACTIVITY, staffNames, words)
  if (staffMemberId !== null) {
    const conditions = [sql`staff_member_id = ${staffMemberId}`, sql`approved_by = ${staffMemberId}`]
    found.push(await findByIndex(db, 'activity', conditions))
  }

  const areFew = found.some(({ isFew }) => isFew)
  const span = from === null && before === null ? null : await spanOf(db, from, before)
  const types = activityType === null ? null : [activityType]
  const total =
    activityType === 'sale' && !areFew
      ? (await countRows(narrowed(null))) - (await countRows(narrowed(BESIDES_SALES)))
      : await countRows(narrowed(types))
  return { lines: narrowed(types, total > FEW), total }

  function narrowed(types: readonly string[] | null, inOrder = false) {
    const isNarrowed = types !== null || deviceId !== null || span !== null
    const column = <T>(name: string) => (areFew ? unindexed(db, sql.ref<T>(name)) : sql.ref<T>(name))
    let lines = found.reduce(
      (lines, { areFound, areAmong, areMet }) => lines.where(inOrder ? areMet : isNarrowed ? areAmong : areFound),
      db.selectFrom('activity'),
    )
    if (types !== null) {
      lines = lines.where(column<string>('activity_type'), 'in', types)
      // As written in the index of just these.
      if (!types.includes('sale')) lines = lines.where(sql<boolean>`activity_type <> 'sale'`)
      // That index knows the PC by the position.
      if (deviceId !== null) lines = lines.where(holdsText(db, sql.ref('activity.position'), `|${deviceId}|`))
    } else if (deviceId !== null) lines = lines.where(column<string>('device_id'), '=', deviceId)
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

const ACTIVITY: SearchedList = {
  words: activityWords,
  doer: 'staff_member_id',
  people: ['approved_by', 'about'],
  things: { goods: ['goods_id'], roles: ['role_id'], creditAccounts: ['credit_account_id'] },
  besides: (word, staff) => [
    saleHolds('activity', word),
    sql`${OF_SALE} and (select staff_member_id from sales where sales.id = activity.sale_id) in ${staff}`,
  ],
}
