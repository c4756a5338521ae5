/**
 * Finds the lines of a count that have to be counted again. A PC whose clock runs ahead dates its counting later than it was.
 * What another PC moved shortly after it then stands before the line.
 *
 * How far a clock ran ahead at an entry is at least how far the entry lies beyond now, beyond any later entry of that PC, and
 * how far the clock was put back afterwards.
 */
import { sql } from 'kysely'
import { prepared } from '../../database/prepared.ts'
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import type { Db } from '../../database/tables.ts'
import { CLOCK_TOLERANCE_MS, MAX_REPORT_CARRY_MS, reportedUpToOf } from '../../log/append.ts'
import { deviceAt, orderAt, replayPosition, sequenceAt } from '../../log/position.ts'
import { topOf } from '../../log/reads.ts'
import { entriesWithLinesLeft } from '../../projections/lines-later.ts'
import { countedLines, isStandingApproval, isStandingOpening } from './count-records.ts'

export interface LineToCountAgain {
  stockItemId: string
  /** The PC that counted it. */
  deviceId: string
  /** How far its clock ran ahead. */
  ahead: number
  /** The time from which its clock is right again. */
  after: number
}

interface PlacedLine {
  readonly stockItemId: string
  readonly position: string
}

/** The lines that an approval would leave out now, in the order of their counting. */
export const linesCountedAhead = async (db: Db, countId: string, now: number): Promise<LineToCountAgain[]> => {
  const clocks = openClocks(db, now)
  const again: LineToCountAgain[] = []
  for (const line of await countedLines(db, { countId })) {
    const ahead = await clocks.aheadAt(line.position, { putBack: true })
    if (ahead > CLOCK_TOLERANCE_MS && (await isAtRisk(db, clocks, line, ahead))) {
      again.push(await clocks.toCountAgain(line, ahead, now))
    }
  }
  return again
}

/**
 * Answers whether another PC moved the stock item so shortly before the line that it may have been after the counting. PCs
 * whose clocks were equally wrong are no risk.
 */
const isAtRisk = async (db: Db, clocks: Clocks, line: PlacedLine, ahead: number): Promise<boolean> => {
  const { stockItemId, position } = line
  const from = replayPosition({
    order: orderAt(position) - ahead - CLOCK_TOLERANCE_MS,
    deviceId: '',
    sequence: 0,
  })
  for (const moved of await movedBetween(db, { stockItemId, from, before: position })) {
    if (deviceAt(moved.position) === deviceAt(position)) continue
    if (Math.abs((await clocks.aheadAt(moved.position)) - ahead) > CLOCK_TOLERANCE_MS) return true
  }
  return false
}

/** The lines that the approval of a count left out, and that no approved count has counted since. */
export const linesLeftOut = async (
  db: Db,
  { countId, approvedAt }: { countId: string; approvedAt: number },
  now: number,
): Promise<LineToCountAgain[]> => {
  const lines = await leftOutLines(db, { countId })
  const counted = await countedAgainAt(db, countId, lines)
  // As of the approval: by now the time may have caught up with the clock that ran ahead.
  const clocks = openClocks(db, approvedAt)
  const again: LineToCountAgain[] = []
  for (const line of lines.filter(({ stockItemId }) => !counted.has(stockItemId))) {
    again.push(await clocks.toCountAgain(line, await clocks.aheadAt(line.position, { putBack: true }), now))
  }
  return again
}

/** For each of the lines' stock items that another count has counted since: when the first such count was approved. */
export const countedAgainAt = async (
  db: Db,
  countId: string,
  lines: readonly PlacedLine[],
): Promise<Map<string, number>> => {
  const again = new Map<string, number>()
  if (lines.length === 0) return again
  const positions = new Map(lines.map(({ stockItemId, position }) => [stockItemId, position]))
  for (const { stock_item_id: stockItemId, position, at } of await countedElsewhere(db, { countId }, [
    ...positions.keys(),
  ])) {
    if (position > positions.get(stockItemId)! && !again.has(stockItemId)) again.set(stockItemId, at)
  }
  return again
}

type Clocks = ReturnType<typeof openClocks>

interface Timeline {
  readonly from: number
  readonly sequences: readonly number[]
  /** The earliest time of each entry and all that follow it. */
  readonly earliestFrom: readonly number[]
  /** By how much the clock was put back after each entry; below zero. */
  readonly movesAfter: readonly number[]
}

/**
 * Tells how far the PCs' clocks ran ahead. It keeps each PC's chain that it has read, so it is good for one look at a count.
 */
const openClocks = (db: Db, now: number) => {
  const timelines = new Map<string, Timeline>()
  const rightAgain = new Map<string, number>()

  const timelineOf = async (deviceId: string, sequence: number): Promise<Timeline> => {
    const read = timelines.get(deviceId)
    if (read && read.from <= sequence) return read
    const timeline = await readTimeline(db, deviceId, sequence)
    timelines.set(deviceId, timeline)
    return timeline
  }

  const aheadAt = async (position: string, { putBack = false } = {}): Promise<number> => {
    const [order, sequence] = [orderAt(position), sequenceAt(position)]
    const { sequences, earliestFrom, movesAfter } = await timelineOf(deviceAt(position), sequence)
    const at = firstFrom(sequences, sequence)
    const ahead = Math.max(order - now, order - (earliestFrom[at] ?? order))
    return putBack && sequences[at] === sequence ? Math.max(ahead, -movesAfter[at]!) : ahead
  }

  return {
    aheadAt,

    toCountAgain: async (line: PlacedLine, ahead: number, now: number): Promise<LineToCountAgain> => {
      const deviceId = deviceAt(line.position)
      const after = rightAgain.get(deviceId) ?? (await rightAgainAt(db, deviceId, now))
      rightAgain.set(deviceId, after)
      return { stockItemId: line.stockItemId, deviceId, ahead, after }
    },
  }
}

/** The time at which the PC will have caught up with its entries and reports that are dated ahead. */
const rightAgainAt = async (db: Db, deviceId: string, now: number): Promise<number> => {
  const last = (await topOf.first(db, { device: deviceId }))?.order_key ?? 0
  const reported = (await reportedUpToOf(db, deviceId)) ?? 0
  return Math.max(last, Math.min(reported, now + MAX_REPORT_CARRY_MS)) - CLOCK_TOLERANCE_MS
}

const readTimeline = async (db: Db, deviceId: string, from: number): Promise<Timeline> => {
  const entries = await chainFrom(db, { deviceId, from })
  const earliestFrom: number[] = []
  const movesAfter: number[] = []
  for (let at = entries.length - 1; at >= 0; at--) {
    const { corrected_time, time_proof } = entries[at]!
    const next = entries[at + 1]
    earliestFrom[at] = Math.min(corrected_time, earliestFrom[at + 1] ?? corrected_time)
    const moved = next ? movedBy(next.clock_changed) : null
    const later = movesAfter[at + 1] ?? 0
    if (moved !== null) movesAfter[at] = Math.min(0, moved + later)
    else movesAfter[at] = next?.time_proof === time_proof ? later : 0
  }
  return { from, sequences: entries.map(({ sequence }) => sequence), earliestFrom, movesAfter }
}

/** By how much an entry says that its PC's clock was corrected. A clock that somebody set is no correction. */
const movedBy = (clockChanged: string | null): number | null => {
  if (clockChanged === null) return null
  const { change, by }: { change?: unknown; by?: unknown } = JSON.parse(clockChanged) ?? {}
  return change === 'drift' && Number.isSafeInteger(by) ? Number(by) : null
}

/** The place of the first number that is not below the one asked for. */
const firstFrom = (ascending: readonly number[], asked: number): number => {
  let [from, to] = [0, ascending.length]
  while (from < to) {
    const middle = (from + to) >> 1
    if (ascending[middle]! < asked) from = middle + 1
    else to = middle
  }
  return from
}

const chainFrom = prepared((db, p: { deviceId: string; from: number }) =>
  db
    .selectFrom('entries')
    .select(['sequence', 'corrected_time', 'time_proof'])
    .select(sql<string | null>`case when type = 'clockChanged' then payload end`.as('clock_changed'))
    .where('device_id', '=', p.deviceId)
    .where('sequence', '>=', p.from)
    .orderBy('sequence'),
)

const movedBetween = prepared((db, p: { stockItemId: string; from: string; before: string }) =>
  db
    .selectFrom('stock_movements')
    .select('position')
    .distinct()
    .where('stock_item_id', '=', p.stockItemId)
    .where('position', '>=', p.from)
    .where('position', '<', p.before),
)

/**
 * The lines of an approved count that its approval left out, in the order of their counting. None while the approval is still
 * being worked in.
 */
export const leftOutLines = async (db: Db, count: { countId: string }): Promise<PlacedLine[]> => {
  const left = await entriesWithLinesLeft(db)
  const isLeft = left.length > 0 && (await approvalsOf(db, count)).some(({ entry_id }) => left.includes(entry_id))
  return isLeft ? [] : notCompared(db, count)
}

const approvalsOf = prepared((db, p: { countId: string }) =>
  db.selectFrom('stock_count_approvals').select('entry_id').where('count_id', '=', p.countId),
)

const notCompared = prepared((db, p: { countId: string }) =>
  db
    .selectFrom('stock_count_lines as line')
    .select(['line.stock_item_id as stockItemId', 'line.position'])
    .where('line.count_id', '=', p.countId)
    .where('line.counted', 'is not', null)
    .where(({ not, exists, selectFrom }) =>
      not(
        exists(
          selectFrom('stock_count_compared as compared')
            .select('compared.count_id')
            .whereRef('compared.count_id', '=', 'line.count_id')
            .whereRef('compared.stock_item_id', '=', 'line.stock_item_id'),
        ),
      ),
    )
    .orderBy('line.position'),
)

const countedElsewhere = preparedForTexts((db, p: { countId: string }, stockItemIds) =>
  db
    .selectFrom('approval_items as item')
    .innerJoin('stock_count_approvals as approval', 'approval.entry_id', 'item.entry_id')
    .innerJoin('stock_count_lines as line', join =>
      join.onRef('line.count_id', '=', 'item.count_id').onRef('line.stock_item_id', '=', 'item.stock_item_id'),
    )
    .select(['item.stock_item_id', 'line.position', 'approval.at', 'approval.position as approved'])
    .where('item.stock_item_id', 'in', stockItemIds)
    .where('item.count_id', '<>', p.countId)
    .where(isStandingApproval)
    .unionAll(
      db
        .selectFrom('opening_counts as opening')
        .select(['opening.stock_item_id', 'opening.position', 'opening.at', 'opening.position as approved'])
        .where('opening.stock_item_id', 'in', stockItemIds)
        .where(isStandingOpening),
    )
    .orderBy('approved'),
)
