/**
 * The filters and orders of the lists that screens show page by page, and what reads them from a query. The screens build their
 * controls from the same choices. Until somebody chooses, the first one holds, or none where the list then isn't narrowed.
 */
import { isCalendarDate, nextCalendarDate, startOfDay } from './calendar.ts'
import { isWholeNumber } from './checks.ts'
import { refuse } from './refusal.ts'

export const HISTORY_ORDERS = ['newest', 'oldest'] as const

export const PATIENT_FILTERS = ['all', 'dispensed', 'controlled'] as const
export const PATIENT_SORTS = ['name', 'recent', 'newest'] as const
export const DISPENSING_FILTERS = ['all', 'prescription', 'noPrescription', 'controlled', 'noPharmacist'] as const
export const DUTY_FILTERS = ['all', 'ongoing', 'markedOff', 'tillClosed', 'handover'] as const
export const STAFF_FILTERS = ['all', 'owners', 'pharmacists', 'oneTimePin', 'lockedOut'] as const
export const STAFF_SORTS = ['name', 'nameDescending'] as const
export const EXCEPTION_SORTS = ['newest', 'oldest', 'amount'] as const
export const ACTIVITY_TYPES = [
  'sale',
  'void',
  'return',
  'cashPayout',
  'credit',
  'approval',
  'till',
  'delivery',
  'supplier',
  'stock',
  'staff',
  'dispensing',
  'signIn',
  'stockCount',
  'settings',
  'exceptionSeen',
] as const

export const PRODUCT_FILTERS = ['all', 'stocked', 'notStocked', 'local', 'pinned', 'hidden'] as const
export const PRODUCT_SORTS = ['name', 'nameDescending'] as const
export const PRODUCT_GROUP_PRODUCT_FILTERS = ['members', 'stocked', 'all'] as const
export const PRICE_REVIEW_SORTS = ['newest', 'name'] as const
export const ASKED_SORTS = ['asked', 'recent', 'word'] as const

export const EXPIRED_SORTS = ['expiry', 'name', 'quantity'] as const
export const EXPIRY_CHECK_FILTERS = ['all', 'due', 'checked'] as const
export const EXPIRING_SORTS = ['expiry', 'name', 'quantity'] as const
export const UNKNOWN_EXPIRY_SORTS = ['name', 'quantity'] as const
export const COUNT_ITEM_FILTERS = ['all', 'notYetCounted', 'counted'] as const
export const COUNT_ITEM_SORTS = ['name', 'nameDescending'] as const
export const STOCK_COUNT_FILTERS = ['all', 'counting', 'finished', 'approved', 'discarded'] as const
export const COUNT_LINE_FILTERS = ['all', 'different'] as const
export const COUNT_LINE_SORTS = ['latest', 'name', 'difference'] as const
export const MISSING_STOCK_SORTS = ['most', 'name'] as const
export const SUPPLIER_FILTERS = ['all', 'owing'] as const
export const SUPPLIER_SORTS = ['name', 'balance', 'lastDelivery'] as const
export const SUPPLIER_MOVEMENT_KINDS = ['creditDelivery', 'paidDelivery', 'payment', 'adjustment'] as const

export const DEMAND_HISTORY_FILTERS = ['all', 'enough', 'notEnough'] as const
export const DEMAND_SORTS = ['name', 'demand', 'cover'] as const
export const STOCK_OUT_SORTS = ['daysOut', 'name'] as const
export const REORDER_SORTS = ['cover', 'name'] as const
export const EXPIRY_RISK_STOCK = ['expiring', 'expired'] as const
export const EXPIRY_RISK_FILTERS = ['atRisk', 'all'] as const
export const EXPIRY_RISK_SORTS = ['expiry', 'atRisk', 'name'] as const
export const ABC_BASES = ['sales', 'margin'] as const
export const ABC_CLASSES = ['A', 'B', 'C'] as const
export const ABC_SORTS = ['rank', 'name'] as const
export const MOVER_KINDS = ['fast', 'slow', 'notEnoughHistory'] as const
export const DEAD_STOCK_SORTS = ['name', 'onHand', 'value'] as const

export const TILL_SESSION_RESULTS = ['open', 'balanced', 'short', 'over'] as const
export const TILL_SALE_FILTERS = ['all', 'cash', 'momo', 'credit', 'voided'] as const
export const TILL_SALE_SORTS = ['newest', 'oldest', 'total'] as const
export const TILL_REPAYMENT_FILTERS = ['all', 'cash', 'momo'] as const
export const TILL_MONEY_SORTS = ['newest', 'oldest', 'amount'] as const
export const PHARMACY_SALE_FILTERS = ['all', 'cash', 'momo', 'credit', 'returned', 'voided'] as const
export const PHARMACY_SALE_SORTS = ['newest', 'oldest', 'total'] as const
export const RETURN_FILTERS = ['all', 'cash', 'credit', 'writtenOff', 'waiting', 'mismatch'] as const
export const RETURN_SORTS = ['newest', 'oldest', 'total'] as const
export const CREDIT_ACCOUNT_FILTERS = ['all', 'owing', 'overLimit'] as const
export const CREDIT_ACCOUNT_SORTS = ['name', 'balance', 'lastUsed'] as const
export const CREDIT_MOVEMENT_KINDS = ['sale', 'void', 'return', 'repayment', 'adjustment'] as const

/** Defaults and limits of the settings that lists use, in whole days or whole base units. The least number of days is 1. */
export const EXPIRING_SOON_DEFAULT_DAYS = 90
export const EXPIRING_SOON_MAX_DAYS = 365
export const EXPIRY_CHECK_LEAD_DEFAULT_DAYS = 60
export const EXPIRY_CHECK_LEAD_MAX_DAYS = 365
export const COVER_TARGET_DEFAULT_DAYS = 14
export const COVER_TARGET_MAX_DAYS = 90
export const REORDER_LEVEL_MIN = 1
export const REORDER_LEVEL_MAX = 10_000_000

/** How long a batch number may be that is typed in, without the blanks around it. */
export const BATCH_NUMBER_MAX = 40

/** As many characters as a group's pill has room for. */
export const PRODUCT_GROUP_NAME_MAX = 24

export interface ListPage<Row> {
  rows: Row[]
  /** What to ask for as `after` to get the following page; null on the last one. */
  next: string | null
  /** How many rows the list holds with these filters, whatever the page. */
  total: number
  /** True while `total` is only what was found so far: after a start it takes seconds until years of rows are counted. */
  counting?: true
}

const notGiven = (value: unknown): value is undefined | null => value === undefined || value === null

export const isOneOf = <Choice extends string>(values: readonly Choice[], value: unknown): value is Choice =>
  values.some(one => one === value)

/**
 * Reads a filter or an order from a list's query, and refuses an unknown one. `unchosen` is the answer when the query has none:
 *
 *   readChoice(EXPIRED_SORTS, question.sort, 'expiry', 'order of expired stock')
 */
export const readChoice = <Choice extends string, Unchosen extends Choice | null>(
  values: readonly Choice[],
  value: unknown,
  unchosen: Unchosen,
  words: string,
): Choice | Unchosen => {
  if (notGiven(value)) return unchosen
  return isOneOf(values, value) ? value : refuse('invalidFilter', `No such ${words}.`)
}

/** How many rows a page has. A bad `limit` isn't refused: the list's usual size takes its place. */
export const pageSize = (limit: unknown, usual = 50, most = 200): number =>
  isWholeNumber(limit, 1) ? Math.min(limit, most) : usual

export const optionalText = (value: unknown, words: string): string | null => {
  if (notGiven(value) || value === '') return null
  return typeof value === 'string' ? value : refuse('invalidFilter', `${words} is text.`)
}

export const optionalDate = (value: unknown, words: string): string | null => {
  const date = optionalText(value, words)
  if (date !== null && !isCalendarDate(date)) {
    refuse('invalidFilter', `${words} is a calendar date, written YYYY-MM-DD.`)
  }
  return date
}

/** The instants from the start of the `from` day until just before the end of the `to` day. */
export const dayRange = (
  query: { readonly from?: unknown; readonly to?: unknown },
  timeZone: string,
): { from: number | null; before: number | null } => {
  const from = optionalDate(query.from, 'From')
  const to = optionalDate(query.to, 'To')
  return {
    from: from === null ? null : startOfDay(from, timeZone),
    before: to === null ? null : startOfDay(nextCalendarDate(to), timeZone),
  }
}

/** The words to find in what someone typed: its runs of letters and digits, in any script. */
export const textWords = (text: unknown): string[] =>
  typeof text === 'string' ? (text.toLowerCase().match(/[\p{L}\p{Nd}]+/gu) ?? []) : []

/** More than anyone types. A database takes only so many conditions in one query. */
const WORDS_TO_FIND_MAX = 50

/** The words that a search looks for, each once. A text that is stored to be found keeps all of its words. */
export const wordsToFind = (words: readonly string[]): string[] => [...new Set(words)].slice(0, WORDS_TO_FIND_MAX)

/**
 * The words of a search in texts of any kind, in lower case. They end only at blanks, and at control characters, which no
 * record holds.
 */
export const typedWords = (text: unknown): string[] =>
  wordsToFind(
    (optionalText(text, 'Words to find') ?? '')
      .toLowerCase()
      .split(/[\s\p{Cc}]+/u)
      .filter(word => word !== ''),
  )
