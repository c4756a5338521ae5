/** Searches the activity log, which may be years long. */
import { type RawBuilder, sql } from 'kysely'
import { holdsText, placeOf, textsIn, unindexed } from '../database/dialect.ts'
import type { Db } from '../database/tables.ts'
import { byCodeUnits, END, replayPosition } from '../log/position.ts'
import { ACTIVITY_TYPES } from '../vocabulary/lists.ts'
import { countRows } from '../vocabulary/paging.ts'
import { IN_STEP_MS, OUT_OF_STEP } from './activity.ts'
import type { KeptActivity, LinesPage, LineTest } from './kept-activity.ts'
import {
  FEW,
  findByIndex,
  OF_SALE,
  rowsWhere,
  type SearchedList,
  saleHolds,
  searchRows,
  type WaysToHold,
  waysToHold,
} from './list-search.ts'

export interface LinesAsked {
  /** The person who did or approved it. */
  staffMemberId: string | null
  deviceId: string | null
  activityType: string | null
  from: number | null
  before: number | null
  ways: readonly WaysToHold[]
}

/** The ways in which a line can hold each word: in a text of its own, or in the name of a person or thing that it shows. */
export const waysOfLines = (
  db: Db,
  business: string,
  staffNames: ReadonlyMap<string, string>,
  words: readonly string[],
): Promise<WaysToHold[]> => waysToHold(db, business, ACTIVITY, staffNames, words)

/**
 * Finds the lines asked for. `lines` selects all of them or, when found in memory, at least those of the page. Answers null
 * when that takes all lines in memory, and some have yet to be read.
 */
export const findLines = async (db: Db, asked: LinesAsked, page: LinesPage, kept: KeptActivity) => {
  const { staffMemberId, deviceId, activityType, from, before, ways } = asked
  const search = await kept.search(db)
  const isFirstPage = page.order === 'newest' && page.after === null
  let totalOfNewest = 0
  if (search) {
    const tests = await keptTests(db, ways, staffMemberId, search.newest)
    const { places, total } = search.find({ ...asked, tests }, page)
    const counting = search.newest !== null
    // Mostly the newest lines fill the first page.
    if (!counting || (isFirstPage && total > page.limit)) {
      return { lines: db.selectFrom('activity').where(standsIn(db, places)), total, counting }
    }
    if (ways.length > 0 || staffMemberId !== null) return null
    totalOfNewest = total
  }

  const found = await searchRows(db, ACTIVITY, ways)
  if (staffMemberId !== null) {
    const conditions = [sql`staff_member_id = ${staffMemberId}`, sql`approved_by = ${staffMemberId}`]
    found.push(await findByIndex(db, 'activity', conditions))
  }

  const areFew = found.some(({ isFew }) => isFew)
  const span = from === null && before === null ? null : await spanOf(db, from, before)
  const types = activityType === null ? null : [activityType]
  // The lines of a page are soon read from the table, but to count all would keep a sale waiting.
  if (search) return { lines: narrowed(types), total: totalOfNewest, counting: true }
  const total =
    activityType === 'sale' && !areFew
      ? (await countRows(narrowed(null))) - (await countRows(narrowed(BESIDES_SALES)))
      : await countRows(narrowed(types))
  return { lines: narrowed(types, total > FEW), total, counting: false }

  function narrowed(types: readonly string[] | null, inOrder = false) {
    const isNarrowed = types !== null || deviceId !== null || span !== null
    const column = <T>(name: string) => (areFew ? unindexed(db, sql.ref<T>(name)) : sql.ref<T>(name))
    let lines = found.reduce(
      (lines, { areFound, areAmong, areMet }) => lines.where(inOrder ? areMet : isNarrowed ? areAmong : areFound),
      db.selectFrom('activity'),
    )
    if (types !== null) {
      lines = lines.where(column<string>('activity_type'), 'in', types)
      // Written as in the index's own condition: it is used only then.
      if (!types.includes('sale')) lines = lines.where(sql<boolean>`activity_type <> 'sale'`)
      // That index has no column for the PC, but each position holds the PC's id.
      if (deviceId !== null) lines = lines.where(holdsText(db, sql.ref('activity.position'), `|${deviceId}|`))
    } else if (deviceId !== null) lines = lines.where(column<string>('device_id'), '=', deviceId)
    if (span === null) return lines
    lines = lines.where(column<string>('position'), '>=', span.first).where(column<string>('position'), '<=', span.last)
    if (from !== null) lines = lines.where(unindexed(db, sql.ref<number>('at')), '>=', from)
    return before === null ? lines : lines.where(unindexed(db, sql.ref<number>('at')), '<', before)
  }
}

/** Makes the tests for the search in memory. What isn't kept there, as who approved, is found by the table's indexes. */
const keptTests = async (
  db: Db,
  ways: readonly WaysToHold[],
  staffMemberId: string | null,
  newest: readonly number[] | null,
): Promise<LineTest[]> => {
  const placesWhere = (conditions: readonly RawBuilder<unknown>[]) =>
    readPlaces(db, newest ? [sql`${standsIn(db, newest)} and (${sql.join(conditions, sql` or `)})`] : conditions)
  const tests: LineTest[] = []
  for (const { word, staffIds: doers, besides } of ways) {
    tests.push({ word, doers, places: await placesWhere(besides) })
  }
  if (staffMemberId === null) return tests
  const places = await placesWhere([sql`approved_by = ${staffMemberId}`])
  return [...tests, { word: null, doers: [staffMemberId], places }]
}

const readPlaces = async (db: Db, conditions: readonly RawBuilder<unknown>[]): Promise<number[]> => {
  const { rows } = await sql<{ places: string }>`with found (place) as (${rowsWhere(db, 'activity', conditions)})
    select json_group_array(place) as places from found`.execute(db)
  return JSON.parse(rows[0]!.places)
}

const standsIn = (db: Db, places: readonly number[]) =>
  sql<boolean>`${placeOf(db, 'activity')} in ${textsIn(db, JSON.stringify(places))}`

/** The positions between which all lines of these days are, and few others. */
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

/** A position after all entries with this `order`, and before all with a higher one. */
const positionAt = (order: number) => replayPosition({ order, deviceId: END, sequence: 0 })

/** Sales are most of the log. Counting the others and subtracting them from the whole is faster. */
const BESIDES_SALES = ACTIVITY_TYPES.filter(type => type !== 'sale')

const ACTIVITY: SearchedList = {
  table: 'activity',
  doer: 'staff_member_id',
  people: ['approved_by', 'about'],
  things: { goods: ['goods_id'], roles: ['role_id'], creditAccounts: ['credit_account_id'] },
  besides: (word, staff) => [
    saleHolds('activity', word),
    sql`${OF_SALE} and (select staff_member_id from sales where sales.id = activity.sale_id) in ${staff}`,
  ],
}
