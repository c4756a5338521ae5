/**
 * What every line of the activity log is found by, kept in memory. After years of trade a letter stands in many thousands of
 * lines, and to count these in the table takes a quarter of a second at every key, on one PC or in one year a whole second.
 * Lines never change, so each is read once. Should one ever go, all are read anew.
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

/** So many lines are read at once, for which a sale waits. */
const READ_AT_ONCE = 2000

/** Lines one after the other; each list holds one thing of them all. */
interface Part {
  readonly places: Uint32Array
  readonly times: Float64Array
  /** The `order` part of their positions. */
  readonly orders: Float64Array
  /** The number of who did what, on which PC. */
  readonly deeds: Uint32Array
  readonly texts: string
  /** Where in the texts that of each line ends. */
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
  /** Each finds some of the lines, of which those are meant that all of them find. */
  tests: readonly LineTest[]
}

export interface LineTest {
  /** Null where the lines' own texts don't matter. */
  word: string | null
  doers: readonly string[]
  /** Where lines stand that are found by something else. */
  places: readonly number[]
}

export interface LinesPage {
  order: (typeof HISTORY_ORDERS)[number]
  /** The position of the last line before it; null for the first page. */
  after: string | null
  limit: number
}

/** Where the lines of a page stand, and maybe some that follow it, of how many in all. */
type FindKept = (asked: KeptAsked, page: LinesPage) => { places: number[]; total: number }

export type KeptActivity = ReturnType<typeof openKeptActivity>

export const openKeptActivity = (db: Db) => {
  let kept: Kept | null = null

  /** Answers once all lines are kept. */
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
  /** Reads everything before the first search. On PostgreSQL nothing is kept. */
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
     * Answers what finds lines among all. While many have yet to be read it looks among the newest only, and `newest` says where
     * these stand.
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
  /** How many of the tests each line has passed, the first being where, when and what. */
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
 * Keeps the first lines of a page of those that are offered. Several PCs' lines may have one order: the database, which compares
 * whole positions, is given all of these.
 */
const openFirst = ({ order, after, limit }: LinesPage) => {
  const sign = order === 'newest' ? -1 : 1
  // A cursor that no page has given says nothing here.
  const start = after !== null && IS_POSITION.test(after) ? sign * orderAt(after) : Number.NaN
  const besideStart: number[] = []
  let nearest: { place: number; distance: number }[] = []
  let farthest = Number.POSITIVE_INFINITY
  let cutAt = 0
  const cut = () => {
    nearest.sort((a, b) => a.distance - b.distance)
    // One more says whether another page follows.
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
