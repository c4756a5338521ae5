/** Medicines sold without a prescription, or while no pharmacist was on duty: how often, and nothing else. */
import { rowsOf, timeKeyIn } from './lines.ts'
import { wholeSpan } from './period.ts'
import type { Metric, MetricRead, MetricReading } from './reading.ts'

export interface ComplianceFigure {
  noPrescriptionSales: number
  noPrescriptionDays: number
  unsupervisedSales: number
  /** Stretches without a pharmacist, each on the day of its first such sale in these days. */
  unsupervisedStretches: number
}

/**
 * Both queries bring plain rows into memory, and the total and the row of each day are then worked
 * out from the same two lists, so no query runs per day.
 */
const readCompliance = async (read: MetricRead): Promise<MetricReading<ComplianceFigure>> => {
  const { db, pharmacyId, days, timeZone } = read
  const { starts, ends } = wholeSpan(days, timeZone)
  // Days follow the pharmacy's time zone, so a sale just after local midnight counts on the new
  // day.
  const dayOf = timeKeyIn('day', timeZone)
  const records = await db
    .selectFrom('dispensings')
    .select('at')
    .where('pharmacy_id', '=', pharmacyId)
    .where('no_prescription', '=', 1)
    .where('at', '>=', starts)
    .where('at', '<', ends)
    .execute()
  // There is one row for each medicine line, so a sale with three such lines comes three times and
  // `figureOf` has to count distinct sales. The order by `at` matters too, since `begun` keeps the
  // first day it meets.
  const lines = await db
    .selectFrom('medicine_lines')
    .select(['sale_id', 'stretch_id', 'at'])
    .where('pharmacy_id', '=', pharmacyId)
    .where('stretch_id', 'is not', null)
    .where('at', '>=', starts)
    .where('at', '<', ends)
    .orderBy('at')
    .execute()
  const unprescribed = records.map(({ at }) => dayOf(at))
  const unsupervised = lines.map(({ sale_id: sale, stretch_id: stretch, at }) => ({ sale, stretch, day: dayOf(at) }))
  // A stretch with sales on the 3rd and the 4th is kept under the 3rd, so it adds 1 to that day's
  // row, 0 to the next and 1 to the total.
  const begun = new Map<string | null, string>()
  for (const { stretch, day } of unsupervised) if (!begun.has(stretch)) begun.set(stretch, day)

  const figureOf = (isIn: (day: string) => boolean): ComplianceFigure => {
    const without = unprescribed.filter(isIn)
    return {
      noPrescriptionSales: without.length,
      noPrescriptionDays: new Set(without).size,
      unsupervisedSales: new Set(unsupervised.filter(({ day }) => isIn(day)).map(({ sale }) => sale)).size,
      unsupervisedStretches: [...begun.values()].filter(isIn).length,
    }
  }
  // No found keys are passed, since by day `rowsOf` takes its keys from the period itself.
  return { total: figureOf(() => true), rows: rowsOf(read, [], key => figureOf(day => day === key)), leftOut: [] }
}

export const compliance: Metric<ComplianceFigure> = {
  summary: 'How often medicines were sold without a prescription, or without a pharmacist on duty.',
  definition:
    'Without a prescription: sales recorded as such. Without a pharmacist: sales of medicines that needed one, made while nobody was on duty. A stretch of such sales that goes on for days counts once, on the day of its first sale; its sales count on their own days. It gives counts only, no medicine, patient or staff member. It needs the permission to export data.',
  breakdowns: ['day'],
  filters: [],
  permission: 'exportData',
  quantityForm: false,
  privacy: { kind: 'totalsOnly' },
  leavesOut: null,
  read: readCompliance,
}
