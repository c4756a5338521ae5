/**
 * Keeps in memory what the lines of the activity log are searched by. After years of trade a single letter is in many thousands
 * of lines. Counting them in the table takes a quarter of a second at every key, and a whole second for one PC or one year.
 * Lines never change, so each is read once. If one is deleted, all are read anew.
 */
import { sql } from 'kysely'
import { dialectOf, placeOf } from '../database/dialect.ts'
import { inTransaction } from '../database/in-transaction.ts'
import { timesMadeAnew } from '../database/noted-changes.ts'
import { prepared } from '../database/prepared.ts'
import type { Db } from '../database/tables.ts'
import { nextTurn } from '../database/turns.ts'
import { orderAt } from '../log/position.ts'
import type { HISTORY_ORDERS } from '../vocabulary/lists.ts'

/** How many lines are read at once. A sale waits for that. */
const READ_AT_ONCE = 2000

/** Lines that were read together. Each list has one value for each line, in the same order. */
interface Part {
  readonly places: Uint32Array
  readonly times: Float64Array
  /** The `order` part of their positions. */
  readonly orders: Float64Array
  /** For each line its place in the list of `Deed`s. */
  readonly deeds: Uint32Array
  readonly texts: string
  /** Where each line's text ends in `texts`, with its line break. */
  readonly ends: Uint32Array
}

interface Deed {
  staffMemberId: string | null
  deviceId: string
  activityType: string
}

interface Kept {
  readonly madeAnew: number
  readonly parts: Part[]
  readonly deeds: Deed[]
  readonly deedNumbers: Map<string, number>
  last: number
}

export interface KeptAsked {
  deviceId: string | null
  activityType: string | null
  from: number | null
  before: number | null
  /** Only lines that pass all of them are found. */
  tests: readonly LineTest[]
}

/** A line passes when its text holds the word, when one of the `doers` did it, or when it is at one of the `places`. */
export interface LineTest {
  /** Null when the lines' own texts don't matter. */
  word: string | null
  doers: readonly string[]
  /** The places of lines that the indexes of the table have found. */
  places: readonly number[]
}

export interface LinesPage {
  order: (typeof HISTORY_ORDERS)[number]
  /** The position of the last line of the page before; null for the first page. */
  after: string | null
  limit: number
}

/** Answers the places of the page's lines, maybe with some that follow, and how many lines there are in all. */
type FindKept = (asked: KeptAsked, page: LinesPage) => { places: number[]; total: number }

export type KeptActivity = ReturnType<typeof openKeptActivity>

export const openKeptActivity = (db: Db) => {
  let kept: Kept | null = null

  /** Reads the next lines. Answers all that are kept or, while there may be more to read, null. */
  const readNext = (db: Db): Promise<Kept | null> =>
    inTransaction(db, async trx => {
      const madeAnew = await timesMadeAnew(trx)
      if (kept?.madeAnew !== madeAnew) kept = nothingKept(madeAnew)
      const lines = await linesAfter(trx, { place: kept.last })
      if (lines.length > 0) keep(kept, lines)
      return lines.length < READ_AT_ONCE ? kept : null
    })

  const readAll = async (): Promise<void> => {
    while (!(await readNext(db))) await nextTurn()
  }

  let reading: Promise<void> | null = null
  /** Reads all lines, so that the first search needn't. On PostgreSQL nothing is kept. */
  const readAhead = async (): Promise<void> => {
    if (dialectOf(db) !== 'sqlite') return
    reading ??= readAll()
      .catch(() => {})
      .finally(() => {
        reading = null
      })
    await reading
  }

  return {
    readAhead,

    /**
     * Answers a function that searches the lines. While many are still to be read it searches only the newest, and `newest`
     * holds their places.
     */
    search: async (db: Db): Promise<{ find: FindKept; newest: number[] | null } | null> => {
      if (dialectOf(db) !== 'sqlite') return null
      const all = await readNext(db)
      if (all) return { find: (asked, page) => findKept(all, asked, page), newest: null }
      void readAhead()
      const some = nothingKept(0)
      const lines = await newestLines(db, {})
      keep(some, lines)
      return { find: (asked, page) => findKept(some, asked, page), newest: lines.map(({ place }) => place) }
    },
  }
}

const nothingKept = (madeAnew: number): Kept => ({ madeAnew, parts: [], deeds: [], deedNumbers: new Map(), last: 0 })

type Line = Awaited<ReturnType<typeof linesAfter>>[number]

const keep = (kept: Kept, lines: readonly Line[]): void => {
  let end = 0
  kept.parts.push({
    places: Uint32Array.from(lines, ({ place }) => place),
    times: Float64Array.from(lines, ({ at }) => at),
    orders: Float64Array.from(lines, ({ position }) => orderAt(position)),
    deeds: Uint32Array.from(lines, line => deedNumber(kept, line)),
    texts: lines.map(({ search }) => search).join('\n'),
    ends: Uint32Array.from(lines, ({ search }) => (end += search.length + 1)),
  })
  kept.last = Math.max(kept.last, ...lines.map(({ place }) => place))
}

const deedNumber = ({ deeds, deedNumbers }: Kept, { staffMemberId, deviceId, activityType }: Line): number => {
  const name = `${deviceId} ${activityType} ${staffMemberId}`
  const known = deedNumbers.get(name)
  if (known !== undefined) return known
  deedNumbers.set(name, deeds.length)
  return deeds.push({ staffMemberId, deviceId, activityType }) - 1
}

const findKept = (kept: Kept, { deviceId, activityType, from, before, tests }: KeptAsked, page: LinesPage) => {
  const { parts, deeds, last } = kept
  /** How many tests each line has passed, by its place. The first test is the PC, the type and the time. */
  const passed = new Uint8Array(last + 1)
  const isAsked = deeds.map(
    deed =>
      (deviceId === null || deed.deviceId === deviceId) &&
      (activityType === null || deed.activityType === activityType),
  )
  for (const { places, deeds, times } of parts) {
    for (let at = 0; at < places.length; at++) {
      const time = times[at]!
      if (!isAsked[deeds[at]!] || (from !== null && time < from) || (before !== null && time >= before)) continue
      passed[places[at]!] = 1
    }
  }
  for (const [earlier, { word, doers, places }] of tests.entries()) {
    const pass = (place: number) => {
      if (passed[place] === earlier + 1) passed[place]!++
    }
    const isDoer = deeds.map(({ staffMemberId }) => staffMemberId !== null && doers.includes(staffMemberId))
    for (const part of parts) {
      if (word !== null) passHolding(part, word, pass)
      if (doers.length === 0) continue
      for (let at = 0; at < part.places.length; at++) if (isDoer[part.deeds[at]!]) pass(part.places[at]!)
    }
    for (const place of places) pass(place)
  }

  const first = openFirst(page)
  let total = 0
  for (const { places, orders } of page.order === 'newest' ? parts.toReversed() : parts) {
    for (let at = 0; at < places.length; at++) {
      if (passed[places[at]!] !== tests.length + 1) continue
      total++
      first.offer(places[at]!, orders[at]!)
    }
  }
  return { places: first.places(), total }
}

/**
 * Is offered lines, and keeps those that come first on the page. Lines of several PCs may have the same `order`. Then all of
 * them are kept, since only the database compares whole positions.
 */
const openFirst = ({ order, after, limit }: LinesPage) => {
  const sign = order === 'newest' ? -1 : 1
  // A cursor that doesn't come from a page is ignored.
  const start = after !== null && IS_POSITION.test(after) ? sign * orderAt(after) : Number.NaN
  const besideStart: number[] = []
  let nearest: { place: number; distance: number }[] = []
  let farthest = Number.POSITIVE_INFINITY
  let cutAt = 0
  const cut = () => {
    nearest.sort((a, b) => a.distance - b.distance)
    // One line more than the page has tells whether another page follows.
    farthest = nearest[limit]?.distance ?? farthest
    nearest = nearest.filter(({ distance }) => distance <= farthest)
    cutAt = 2 * Math.max(nearest.length, limit)
  }
  return {
    offer: (place: number, lineOrder: number) => {
      const distance = sign * lineOrder
      if (distance === start) besideStart.push(place)
      if (distance <= start || distance > farthest) return
      nearest.push({ place, distance })
      if (nearest.length > cutAt) cut()
    },
    places: () => {
      cut()
      return [...besideStart, ...nearest.map(({ place }) => place)]
    },
  }
}

const IS_POSITION = /^\d{17}\|/

const passHolding = ({ texts, ends, places }: Part, word: string, pass: (place: number) => void): void => {
  let line = 0
  for (let at = texts.indexOf(word); at !== -1; at = texts.indexOf(word, ends[line])) {
    while (ends[line]! <= at) line++
    pass(places[line]!)
  }
}

const someLines = (db: Db) =>
  db
    .selectFrom('activity')
    .select(sql<number>`${placeOf(db, 'activity')}`.as('place'))
    .select([
      'at',
      'position',
      'device_id as deviceId',
      'activity_type as activityType',
      'staff_member_id as staffMemberId',
      'search',
    ])
    .limit(sql.lit(READ_AT_ONCE))

const newestLines = prepared((db, _: object) => someLines(db).orderBy('position', 'desc'))

const linesAfter = prepared((db, p: { place: number }) =>
  someLines(db)
    .where(sql<boolean>`${placeOf(db, 'activity')} > ${p.place}`)
    .orderBy(placeOf(db, 'activity')),
)
