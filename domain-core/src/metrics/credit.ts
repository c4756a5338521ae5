/** What customers owed at the end of a period, or owe now if it has not ended yet. */
import {
  ageingOf,
  type CreditState,
  isOverLimit,
  isQuiet,
  readCreditStates,
  readOwedAccount,
} from '../selling/credit/credit-owed.ts'
import { countRows } from '../vocabulary/paging.ts'
import { listing, mustName, type RecordsFigure, recordRow } from './listing.ts'
import { wholeSpan } from './period.ts'
import { type Metric, type MetricDefinition, type MetricRead, type MetricReading, sum } from './reading.ts'

export interface CreditOwedFigure {
  accounts: number
  owed: number
}

export interface CreditAgeingFigure {
  /** Repayments pay the oldest debts first. */
  basis: 'oldestFirst'
  owed: number
  upTo30: number
  from31To60: number
  over60: number
}

export interface CreditOverLimitFigure {
  accounts: number
  /** Null without names: for a single account it would give away the limit. */
  owed: number | null
  over: number
}

export interface CreditNearLimitFigure {
  accounts: number
  /**
   * Null without names, since for a single account this and `headroom` would add up to the limit.
   */
  owed: number | null
  headroom: number
}

const NEAR_LIMIT_PERCENT = 80

const owedBy = (states: readonly CreditState[]) => sum(states.map(({ balance }) => balance))
const limitsOf = (states: readonly CreditState[]) => sum(states.map(({ creditLimit }) => creditLimit ?? 0))

/**
 * A period that is over is read as of its end. For one still running the reader gets `undefined`
 * and `at` is now: with an end at 1,000 and now at 900, `at` is 900. Balances of zero or less are
 * dropped here, so `isKept` sees only accounts that owe.
 */
const owingAsOf = async ({ db, pharmacyId, days, timeZone, now }: MetricRead) => {
  const { ends } = wholeSpan(days, timeZone)
  const at = Math.min(ends, now)
  const states = await readCreditStates(db, pharmacyId, ends <= now ? ends : undefined)
  return { at, owing: states.filter(({ balance }) => balance > 0) }
}

/**
 * Builds the `read` of a metric from a test and a figure. The same `figureOf` runs over all kept
 * accounts for the total and over a list of one for each row, so it must cope with any number of
 * accounts, also none. Rows become null where no breakdown was asked for.
 */
const creditReader =
  <Figure>(
    isKept: (state: CreditState, at: number) => boolean,
    figureOf: (states: readonly CreditState[], at: number, read: MetricRead) => Figure,
  ) =>
  async (read: MetricRead): Promise<MetricReading<Figure>> => {
    const { at, owing } = await owingAsOf(read)
    const kept = owing.filter(state => isKept(state, at))
    const rows = kept.map(state => ({ key: state.creditAccountId, figure: figureOf([state], at, read) }))
    return { total: figureOf(kept, at, read), rows: read.by === null ? null : rows, leftOut: [] }
  }

const accountsOwing = (states: readonly CreditState[]): CreditOwedFigure => ({
  accounts: states.length,
  owed: owedBy(states),
})

const owedWithNames = (states: readonly CreditState[], { form }: MetricRead): number | null =>
  form.people === 'named' ? owedBy(states) : null

/**
 * Both ends count: with a limit of 5,000 a balance of 4,000 is in (400,000 against 400,000) and so
 * is 5,000, while 3,999 and 5,001 are out.
 */
const isNearLimit = ({ balance, creditLimit }: CreditState): boolean =>
  creditLimit !== null && creditLimit > 0 && balance <= creditLimit && balance * 100 >= creditLimit * NEAR_LIMIT_PERCENT

const readCreditAccountHistory = async (read: MetricRead): Promise<MetricReading<RecordsFigure>> => {
  const id = mustName(read.filters.creditAccount, 'the Credit Account')
  const account = await readOwedAccount(read.db, read.pharmacyId, id, read.now)
  // An account that isn't found ends here with no records. The count below goes by the account's
  // id alone, so it has to come after this lookup, which is given the pharmacy's id as well.
  if (!account) return listing(read, [0, null], async () => [])
  const records = await countRows(read.db.selectFrom('credit_movements').where('credit_account_id', '=', id))
  const { oldestAt: owedSince, oldestDays, creditLimit } = account
  // The count covers all movements of the account, while the list holds just those in
  // `account.recent`, so the two may differ.
  return listing(read, [records, account.balance, { owedSince, oldestDays, creditLimit }], async () =>
    account.recent.map(({ movementId, amount, kind, at, method, receiptNumber }) =>
      recordRow(movementId, amount, { kind, at, method, receiptNumber }),
    ),
  )
}

/**
 * Spread first in each metric, so that fields written after it win, as `breakdowns` and `filters`
 * do in `creditAccountHistory`.
 */
const CREDIT: Omit<MetricDefinition, 'summary' | 'definition'> = {
  breakdowns: ['creditAccount'],
  filters: [],
  permission: 'sellOnCredit',
  quantityForm: false,
  privacy: { kind: 'nameBearing', names: 'creditAccount' },
  leavesOut: null,
}

const AS_OF =
  'As of the end of the last day, or as of now if that is still to come. It needs the permission to sell on credit. Without names only totals are given.'

export const creditOwed: Metric<CreditOwedFigure> = {
  ...CREDIT,
  summary: 'How many customers owe something, and how much.',
  definition: `Every credit account whose balance is above zero. ${AS_OF}`,
  read: creditReader(() => true, accountsOwing),
}

/**
 * For the total, the debts of all accounts go into one list before they are aged. They are aged at
 * `at`, the moment the balances are from, so a past period isn't aged up to today.
 */
export const creditAgeing: Metric<CreditAgeingFigure> = {
  ...CREDIT,
  summary: 'How long customers have owed what they owe.',
  definition: `What is owed for up to 30 days, for 31 to 60, and for longer. Whatever was paid back has paid the oldest debts first. ${AS_OF}`,
  read: creditReader(
    () => true,
    (states, at) => ({
      basis: 'oldestFirst',
      owed: owedBy(states),
      ...ageingOf(
        states.flatMap(({ debts }) => debts),
        at,
      ),
    }),
  ),
}

/**
 * Limits are taken off as one sum: 120 owed against 100 and 90 against 50 give 210 - 150 = 60
 * over.
 */
export const creditOverLimit: Metric<CreditOverLimitFigure> = {
  ...CREDIT,
  summary: 'Customers who owe more than their limit, and by how much.',
  definition: `Accounts without a limit are never over it. ${AS_OF}`,
  read: creditReader(isOverLimit, (states, _, read) => ({
    accounts: states.length,
    owed: owedWithNames(states, read),
    over: owedBy(states) - limitsOf(states),
  })),
}

export const creditQuiet: Metric<CreditOwedFigure> = {
  ...CREDIT,
  summary: 'Customers who owe something and have stopped buying on credit.',
  definition: `Accounts that owe something and had their last credit sale more than 30 days before. ${AS_OF}`,
  read: creditReader(isQuiet, accountsOwing),
}

/**
 * Limits of 5,000 and 1,000 with 4,000 and 900 owed leave 6,000 - 4,900 = 1,100 of room.
 * `isNearLimit` keeps no balance above its limit, so no account eats into the room of another.
 */
export const creditNearLimit: Metric<CreditNearLimitFigure> = {
  ...CREDIT,
  summary: 'Customers who are close to their limit, and what room is left.',
  definition: `Accounts that owe at least ${NEAR_LIMIT_PERCENT} % of their limit and not more than it. ${AS_OF}`,
  read: creditReader(isNearLimit, (states, _, read) => ({
    accounts: states.length,
    owed: owedWithNames(states, read),
    headroom: limitsOf(states) - owedBy(states),
  })),
}

export const creditAccountHistory: Metric<RecordsFigure> = {
  ...CREDIT,
  summary: 'One customer: what they owe now, since when, and the latest that moved it.',
  definition:
    'The balance, the limit, the oldest debt not paid back and the latest eight movements of the credit account that is named, as of now, whatever days are asked for. It needs the permission to sell on credit.',
  breakdowns: ['record'],
  filters: ['creditAccount'],
  read: readCreditAccountHistory,
}
