/**
 * What each metric gets and answers.
 *
 * Money is in minor units, quantities in base units, shares in whole parts per ten thousand. A row's key is a day, a weekday
 * from "1" for Monday, an hour from "00", a word, or the id of what the row is about.
 */
import type { CountryPack } from '@corvessa/country-pack-ghana'
import type { Db } from '../database/tables.ts'
import type { Permission } from '../people/permissions.ts'
import { calendarDateAt } from '../vocabulary/calendar.ts'
import { isOneOf } from '../vocabulary/lists.ts'
import type { Days } from './period.ts'
import { shareOf } from './share.ts'

export const DIMENSIONS = [
  'day',
  'weekday',
  'hour',
  'stockItem',
  'product',
  'productGroup',
  /** "none" for deliveries that named no supplier. */
  'supplier',
  'staffMember',
  'creditAccount',
  'paymentMethod',
  'reason',
  'tillSession',
  'closeGap',
  /** A sale's receipt number, to narrow by only. */
  'receipt',
  /** The newest records of a list. */
  'record',
] as const
export type Dimension = (typeof DIMENSIONS)[number]

/** Breakdowns that would show who bought or did something. */
export const PERSON_DIMENSIONS: readonly Dimension[] = ['staffMember', 'creditAccount', 'tillSession']
/** Breakdowns that would show which medicine was dispensed. */
const GOODS = ['stockItem', 'product', 'productGroup'] as const
export const isGoods = (by: Dimension | null): by is (typeof GOODS)[number] => isOneOf(GOODS, by)

export type Filters = { readonly [D in Dimension]?: string }

export interface MetricForm {
  /** Whether rows may name people. */
  people: 'named' | 'totalsOnly'
  /** Quantities alone carry no money: its fields are null, or count base units instead. */
  values: 'full' | 'quantities'
}

export interface MetricRead {
  /** All that is read is read in this one transaction. */
  db: Db
  pharmacyId: string
  businessId: string
  countryPack: CountryPack
  /** The time zone of the days. */
  timeZone: string
  days: Days
  now: number
  by: Dimension | null
  filters: Filters
  form: MetricForm
  /** The person who asks may see neither people nor which medicines were dispensed. */
  noNames: boolean
  shrinkageWindowDays: number
  mayAskCredit: boolean
}

export interface MetricRow<Figure> {
  key: string
  figure: Figure
}

export interface MetricReading<Figure> {
  total: Figure
  /** Null without a breakdown. */
  rows: MetricRow<Figure>[] | null
  leftOut: LeftOutNote[]
}

/** What a figure leaves out, and why. */
export interface LeftOutNote {
  /** Sales of dispensed medicine, what has no cost on record, or batches without an expiry. */
  because: 'dispensed' | 'cost' | 'expiry'
  count: number
  /** The share of `amount` in `whole`, which also counts what was left out. */
  share?: number
  amount?: number
  whole?: number
}

export interface MetricDefinition {
  /** For the owner: what the figure is, and what exactly is counted. */
  summary: string
  definition: string
  breakdowns: readonly Dimension[]
  filters: readonly Dimension[]
  /** The permission for the full form. */
  permission: Permission
  /** Whether people without it who may see stock analytics get the form with quantities only. */
  quantityForm: boolean
  privacy: { kind: 'totalsOnly' } | { kind: 'nameBearing'; names: 'staffMember' | 'creditAccount' }
  leavesOut: LeftOutNote['because'] | null
}

export interface Metric<Figure = unknown> extends MetricDefinition {
  read: (read: MetricRead) => Promise<MetricReading<Figure>>
}

/** The day that figures about a single day are for: the period's last, or today if that is still to come. */
export const asOfDay = ({ days, now, timeZone }: MetricRead): string => {
  const today = calendarDateAt(now, timeZone)
  if (days.to < today) return days.to
  return today
}

export const isFull = ({ form }: MetricRead): boolean => form.values === 'full'

const narrows = ({ filters }: MetricRead): boolean => GOODS.some(one => filters[one] !== undefined)

/** Whether dispensed medicine is left out of the total, which would otherwise tell who buys what. */
export const narrowedByFilters = (read: MetricRead): boolean => read.noNames && narrows(read)

/** Whether dispensed medicine is left out of the rows. */
export const leavesOutDispensed = (read: MetricRead): boolean => read.noNames && (narrows(read) || isGoods(read.by))

/** Empty when nothing was left out. `whole` also counts what was left out. */
export const leftOutNote = (
  because: LeftOutNote['because'],
  { count, amount, whole }: { count: number; amount: number; whole: number },
): LeftOutNote[] => (count === 0 ? [] : [{ because, count, share: shareOf(amount, whole) ?? 0, amount, whole }])

export const sum = (numbers: readonly number[]): number => numbers.reduce((all, one) => all + one, 0)

/** Adds up each field of the figures. A field that is null in `none` stays null. */
export const addFields = <Figure extends object>(none: Figure, figures: readonly Figure[]): Figure => {
  const fields = Object.entries(none).map(([field, zero]) => [
    field,
    zero === null ? null : sum(figures.map(figure => Number(figure[field as keyof Figure] ?? 0))),
  ])
  return Object.fromEntries(fields) as Figure
}

/** How many different values there are, without null. */
export const distinct = (values: readonly (string | null)[]): number =>
  new Set(values.filter(value => value !== null)).size
