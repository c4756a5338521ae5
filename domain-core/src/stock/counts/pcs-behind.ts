/**
 * Finds the PCs that may still hold sales from before a count. A PC has caught up when this PC has an entry that it made after
 * the count. Its signed report from after the count does too, if this PC has all entries that it had made by then.
 */
import { sql } from 'kysely'
import { prepared } from '../../database/prepared.ts'
import type { Db } from '../../database/tables.ts'
import { CLOCK_TOLERANCE_MS } from '../../log/append.ts'
import { deviceAt, orderAt } from '../../log/position.ts'
import { newestOf, readTops } from '../../log/reads.ts'
import { readPcNames } from '../../oversight/pc-names.ts'
import { retiredDeviceIds } from '../../oversight/retirements.ts'
import type { Unchecked } from '../../vocabulary/checks.ts'

export interface PcBehind {
  deviceId: string
  name: string | null
  /** The letters before its receipt numbers; null when it has sold nothing. */
  label: string | null
  /** The time up to which it has told what it did; null when there is nothing that can be believed. */
  reportedUpTo: number | null
}

/** Sorted by id. Entries and reports that are dated further ahead than clocks may differ prove nothing. */
export const pcsBehind = async (db: Db, countId: string, thisPc: string, now: number): Promise<PcBehind[]> => {
  const last = await lastLine.first(db, { countId })
  if (!last) return []
  const [time, countedAt] = [orderAt(last.position), deviceAt(last.position)]
  const tops = new Map((await readTops(db)).map(top => [top.deviceId, top]))
  const reports = new Map((await reportsHeld(db, {})).map(report => [report.device_id, report]))
  const retired = await retiredDeviceIds(db)

  const behind: Omit<PcBehind, 'name' | 'label'>[] = []
  for (const deviceId of [...new Set([...tops.keys(), ...reports.keys()])].sort()) {
    if (deviceId === thisPc || retired.has(deviceId)) continue
    const [top, report] = [tops.get(deviceId), reports.get(deviceId)]
    const held = top?.sequence ?? 0
    const entered = top && top.order <= now + CLOCK_TOLERANCE_MS ? top.order : null
    const reported = report && report.sequence <= held && report.at <= now + CLOCK_TOLERANCE_MS ? report.at : null
    const isPast = entered !== null && (entered > time || (entered === time && deviceId >= countedAt))
    if (isPast || (reported !== null && reported >= time)) continue
    const proofs = [entered, reported].filter(proof => proof !== null)
    behind.push({ deviceId, reportedUpTo: proofs.length === 0 ? null : Math.max(...proofs) })
  }

  const names = await readPcNames(
    db,
    behind.map(({ deviceId }) => deviceId),
  )
  const pcs: PcBehind[] = []
  for (const pc of behind) {
    // Taken as the PC recorded it, so it may be anything.
    const { receiptNumber } = (await newestSale(db, pc.deviceId)) ?? {}
    const label = typeof receiptNumber === 'string' ? receiptNumber.replace(/-?\d+$/, '') || null : null
    pcs.push({ ...pc, name: names.get(pc.deviceId) ?? null, label })
  }
  return pcs
}

const newestSale = newestOf<Unchecked<{ receiptNumber: string }>>('sale')

const lastLine = prepared((db, p: { countId: string }) =>
  db
    .selectFrom('stock_count_lines')
    .select('position')
    .where('count_id', '=', p.countId)
    .where('counted', 'is not', null)
    .orderBy('position', 'desc')
    .limit(sql.lit(1)),
)

/** Without PCs that have made no entry yet: there is nothing to wait for. */
const reportsHeld = prepared((db, _: object) =>
  db.selectFrom('signed_reports').select(['device_id', 'sequence', 'at']).where('sequence', '>', 0),
)
