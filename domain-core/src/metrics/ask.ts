/**
 * One figure of a pharmacy, for an owner who asks from afar: over some days, broken down and narrowed as the metric allows, and
 * in the form that the owner's permissions open. Every part of the request is checked.
 */
import type { CountryPack } from '@corvessa/country-pack-ghana'
import { analyticsTimeZone } from '../analytics/analytics-day.ts'
import { asOfOneMoment } from '../database/one-moment.ts'
import type { Db } from '../database/tables.ts'
import type { Permission } from '../people/permissions.ts'
import { isRecord, isWholeNumber } from '../vocabulary/checks.ts'
import { isOneOf } from '../vocabulary/lists.ts'
import { type Freshness, freshnessOf, type PcSync } from './freshness.ts'
import { METRICS, type MetricName, metricNamed } from './metrics.ts'
import { type Days, daysOf, invalidAsk, MAX_PERIOD_DAYS, type Period } from './period.ts'
import {
  DIMENSIONS,
  type Dimension,
  type Filters,
  type MetricDefinition,
  type MetricForm,
  type MetricReading,
  PERSON_DIMENSIONS,
} from './reading.ts'

/**
 * The types hold only for callers in TypeScript. A request from afar can carry anything, so
 * `openMetrics` checks every field again at run time.
 */
export interface MetricRequest<Name extends MetricName = MetricName> {
  metric: Name
  period: Period
  by?: Dimension | null
  filters?: Filters | null
}

export interface MetricContext {
  asker: {
    permissions: ReadonlySet<string>
    /** Whether names are kept from the person. Then no row by product shows dispensed medicine either. */
    noNames: boolean
  }
  /** All of the pharmacy's PCs. */
  devices: readonly PcSync[]
  /**
   * Optional. What is no whole number from 1 to `MAX_PERIOD_DAYS` gives way to
   * `SHRINKAGE_WINDOW_DAYS` without an error, unlike the parts of the request.
   */
  shrinkageWindowDays?: number
}

export interface MetricHeader extends Freshness, Days {
  metric: MetricName
  /** Null also where a breakdown by people was dropped. */
  by: Dimension | null
  /**
   * Tells the reader why money or people may be absent: the same metric answers differently
   * depending on the asker's permissions.
   */
  form: MetricForm
  leftOut: MetricReading<unknown>['leftOut']
}

/**
 * Only a lacking permission is an outcome here. A malformed request goes through `invalidAsk` and
 * gives no answer at all.
 */
export type MetricAnswer<Figure = unknown> =
  | ({ outcome: 'answered'; header: MetricHeader } & Pick<MetricReading<Figure>, 'total' | 'rows'>)
  /** The asker lacks the permission. */
  | { outcome: 'refused'; metric: MetricName; permission: Permission }

/**
 * Takes the figure's type from what the named metric's own `read` returns, so a new metric needs
 * no entry here.
 */
type FigureOf<Name extends MetricName> = Awaited<ReturnType<(typeof METRICS)[Name]['read']>>['total']

const FILTER_VALUE_MAX = 200
const SHRINKAGE_WINDOW_DAYS = 90
/** The permission for the form with quantities only. */
const QUANTITIES: Permission = 'viewStockAnalytics'

export interface MetricsDeps {
  db: Db
  scope: { pharmacyId: string; businessId: string }
  countryPack: CountryPack
  clock: { correctedNow(): number }
}

/**
 * Checks the whole request first, then settles the form, and reads the database last. A request
 * that is both malformed and not permitted is therefore told of as malformed.
 */
export const openMetrics = ({ db, scope, countryPack, clock }: MetricsDeps) => ({
  metric: async <Name extends MetricName>(
    request: MetricRequest<Name>,
    { asker, devices, shrinkageWindowDays }: MetricContext,
  ): Promise<MetricAnswer<FigureOf<Name>>> => {
    const name = metricNamed(request?.metric)
    const metric = METRICS[name]
    const days = daysOf(request.period)
    const breakdown = breakdownOf(request.by, metric.breakdowns)
    const filters = filtersOf(request.filters, metric.filters)
    const form = formFor(metric, asker)
    // Returned before any reading starts, so a refusal costs no query and carries no figure.
    if ('refused' in form) return { outcome: 'refused', metric: name, permission: form.refused }
    // Has to come after `formFor`: whether a breakdown by people may stay depends on the form.
    const by = breakdownIn(form, breakdown, filters)

    // The inner `db` hides the outer one on purpose of scope: the time zone and the metric's
    // queries must go through it to see the same moment.
    const { total, rows, leftOut } = await asOfOneMoment(db, async db =>
      metric.read({
        db,
        ...scope,
        countryPack,
        timeZone: await analyticsTimeZone(db),
        days,
        now: clock.correctedNow(),
        by,
        filters,
        form,
        noNames: asker.noNames,
        shrinkageWindowDays: shrinkageWindowOf(shrinkageWindowDays),
        mayAskCredit: asker.permissions.has('sellOnCredit'),
      }),
    )
    // Without names a note is cut down to its reason and its count. Whatever else a metric put in
    // it stays here.
    const notes = asker.noNames ? leftOut.map(({ because, count }) => ({ because, count })) : leftOut
    const fresh = freshnessOf(devices, clock.correctedNow())
    const header = { metric: name, ...days, by, form, ...fresh, leftOut: notes }
    return { outcome: 'answered', header, total: total as FigureOf<Name>, rows: rows as never }
  },
})

/**
 * A missing breakdown means the total alone. One that the metric doesn't list is an error, not a
 * silent total.
 */
const breakdownOf = (by: unknown, allowed: readonly Dimension[]): Dimension | null => {
  if (by === undefined || by === null) return null
  return isOneOf(allowed, by) ? by : invalidAsk("That figure isn't broken down that way.")
}

/**
 * A filter set to undefined counts as not given: `{ product: 'p1', stockItem: undefined }` narrows
 * by product only. An empty value is an error, as is one of 201 characters, while 200 pass.
 */
const filtersOf = (filters: unknown, allowed: readonly Dimension[]): Filters => {
  if (filters === undefined || filters === null) return {}
  if (!isRecord(filters)) return invalidAsk('Filters are named values.')
  const narrowed: [Dimension, string][] = []
  for (const [name, value] of Object.entries(filters)) {
    if (value === undefined) continue
    if (!isOneOf(DIMENSIONS, name) || !allowed.includes(name)) invalidAsk("That figure can't be narrowed that way.")
    if (typeof value !== 'string' || value === '' || value.length > FILTER_VALUE_MAX) {
      return invalidAsk("A filter's value is an id or a day.")
    }
    narrowed.push([name as Dimension, value])
  }
  return Object.fromEntries(narrowed)
}

/**
 * The full form needs the metric's own permission. Failing that, a metric with a quantity form
 * falls back on `QUANTITIES`, and a refusal then names that lesser permission. Someone with only
 * `viewStockAnalytics` thus gets the stock adjustments without money.
 */
const formFor = (
  { permission, quantityForm, privacy }: MetricDefinition,
  { permissions, noNames }: MetricContext['asker'],
): MetricForm | { refused: Permission } => {
  const people = noNames || privacy.kind === 'totalsOnly' ? 'totalsOnly' : 'named'
  if (permissions.has(permission)) return { people, values: 'full' }
  if (!quantityForm) return { refused: permission }
  return permissions.has(QUANTITIES) ? { people, values: 'quantities' } : { refused: QUANTITIES }
}

/** Without names a breakdown by people is dropped, and a filter for one person is refused. */
const breakdownIn = ({ people }: MetricForm, by: Dimension | null, filters: Filters): Dimension | null => {
  if (people === 'named') return by
  // Dropping such a filter would widen the answer to everybody while it still looked narrowed.
  if (PERSON_DIMENSIONS.some(person => filters[person] !== undefined)) {
    invalidAsk("A figure without names can't be narrowed to a person.")
  }
  return by !== null && PERSON_DIMENSIONS.includes(by) ? null : by
}

/**
 * For 0, 1.5 or a missing value the window is 90 days.
 */
const shrinkageWindowOf = (days: unknown): number =>
  isWholeNumber(days, 1) && days <= MAX_PERIOD_DAYS ? days : SHRINKAGE_WINDOW_DAYS
