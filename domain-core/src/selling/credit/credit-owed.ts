/**
 * What customers owe and for how long, for an owner who asks from afar. Whatever an account pays back pays its oldest debts
 * first; what is left of a debt keeps its own date.
 */
import { asOfOneMoment } from '../../database/one-moment.ts'
import type { Db } from '../../database/tables.ts'
import { byCodeUnits } from '../../log/position.ts'
import type { CREDIT_MOVEMENT_KINDS } from '../../vocabulary/lists.ts'
import { type ListPage, pageSize, readChoice, textWords, wordsToFind } from '../../vocabulary/lists.ts'
import { offsetPage, readOffset } from '../../vocabulary/paging.ts'
import { refuse } from '../../vocabulary/refusal.ts'

const DAY_MS = 86_400_000
const QUIET_DAYS = 30
const RECENT_MOVEMENTS = 8

/**
 * These lists give the question its types and are also what a question is checked against at run
 * time.
 */
const CREDIT_OWED_FILTERS = ['owing', 'overLimit', 'quiet'] as const
const CREDIT_OWED_SORTS = ['oldest', 'balance', 'name'] as const

/** Unpaid debts, by how long ago they were made. */
export interface Ageing {
  /** Less than 31 days. */
  upTo30: number
  /**
   * From 31 days to less than 61.
   */
  from31To60: number
  /**
   * 61 days or more.
   */
  over60: number
}

/**
 * What is left of one debt. `at` stays the time the debt was made, so a part payment does not make
 * it look younger.
 */
interface Debt {
  at: number
  remaining: number
}

/**
 * One account with its movements worked out. As long as the balance is not below zero, what
 * remains of the debts adds up to it. An account that has paid too much has a negative balance and
 * no debts.
 */
export interface CreditState {
  creditAccountId: string
  name: string
  sortName: string
  search: string
  phone: string | null
  creditLimit: number | null
  balance: number
  /** The oldest first. */
  debts: readonly Debt[]
  /** Its latest credit sale. */
  lastSaleAt: number | null
}

/** What each account of the pharmacy owes now, or owed just before the time `before`. Sorted by the accounts' ids. */
export const readCreditStates = (db: Db, pharmacyId: string, before?: number): Promise<CreditState[]> =>
  asOfOneMoment(db, db => readStates(db, pharmacyId, before))

/**
 * Reads accounts and movements in two queries, so it needs the single moment its caller puts
 * around it: a movement written between the two would otherwise belong to a later state than the
 * accounts.
 */
const readStates = async (db: Db, pharmacyId: string, before: number | undefined): Promise<CreditState[]> => {
  const accounts = await db
    .selectFrom('credit_accounts')
    .select(['id', 'name', 'sort_name', 'search', 'phone', 'credit_limit'])
    .where('home_pharmacy_id', '=', pharmacyId)
    .execute()
  // The rows come in no set order. What follows does not depend on one: balances are sums, the
  // last sale is a maximum, and `unpaidDebts` sorts for itself.
  let movements = db
    .selectFrom('credit_accounts as account')
    .innerJoin('credit_movements as moved', 'moved.credit_account_id', 'account.id')
    .select(['account.id as account', 'moved.id', 'moved.kind', 'moved.amount', 'moved.at'])
    .where('account.home_pharmacy_id', '=', pharmacyId)
  // A movement at exactly `before` is left out, and so is a later repayment: a debt paid since
  // then still counts as unpaid at that time.
  if (before !== undefined) movements = movements.where('moved.at', '<', before)
  const byAccount = Map.groupBy(await movements.execute(), ({ account }) => account)
  return accounts
    .map((row): CreditState => {
      // An account without movements is kept, with a balance of 0, no debts and no last sale.
      const moved = byAccount.get(row.id) ?? []
      // An adjustment above zero is a debt too, but it is no sale and does not move `lastSaleAt`.
      const sales = moved.filter(({ kind }) => kind === 'sale')
      return {
        creditAccountId: row.id,
        name: row.name,
        sortName: row.sort_name,
        search: row.search,
        phone: row.phone,
        creditLimit: row.credit_limit,
        balance: moved.reduce((owed, { amount }) => owed + amount, 0),
        debts: unpaidDebts(moved),
        lastSaleAt: sales.length === 0 ? null : sales.reduce((latest, { at }) => Math.max(latest, at), sales[0]!.at),
      }
    })
    .sort((a, b) => byCodeUnits(a.creditAccountId, b.creditAccountId))
}

/** If two debts were made at the same moment, the one with the smaller id is paid first. */
const unpaidDebts = (moved: readonly { id: string; amount: number; at: number }[]): Debt[] => {
  // Whatever lowers the balance counts as paid, returns and negative adjustments as well as
  // repayments. When it happened makes no difference, only the total does.
  let paid = moved.reduce((sum, { amount }) => (amount < 0 ? sum - amount : sum), 0)
  const unpaid: Debt[] = []
  // `filter` makes a new array, so sorting it leaves the caller's movements in their order.
  const debts = moved.filter(({ amount }) => amount > 0).sort((a, b) => a.at - b.at || byCodeUnits(a.id, b.id))
  for (const { at, amount } of debts) {
    // With 1200 paid against debts of 1000 and then 500, the first is covered and 200 is left
    // over. The second keeps 300 and `paid` drops to 0, so the debts after it stay whole. A debt
    // paid exactly is not listed.
    if (amount > paid) unpaid.push({ at, remaining: amount - paid })
    paid = Math.max(0, paid - amount)
  }
  return unpaid
}

/**
 * Shares out what remains of the debts by their age at `now`. The order of the debts does not
 * matter.
 */
export const ageingOf = (debts: readonly Debt[], now: number): Ageing => {
  const ageing = { upTo30: 0, from31To60: 0, over60: 0 }
  for (const { at, remaining } of debts) {
    // The days are not rounded: 30.9 days still falls under `upTo30`, and 31 begins the next
    // group. A debt dated after `now` has a negative age and counts as the youngest.
    const days = (now - at) / DAY_MS
    ageing[days < 31 ? 'upTo30' : days < 61 ? 'from31To60' : 'over60'] += remaining
  }
  return ageing
}

/**
 * Owing exactly the limit is not over it, and an account without a limit cannot be over.
 */
export const isOverLimit = ({ balance, creditLimit }: Pick<CreditState, 'balance' | 'creditLimit'>): boolean =>
  creditLimit !== null && balance > creditLimit

/** Owes something, and has bought nothing on credit for a month. */
export const isQuiet = ({ balance, lastSaleAt }: CreditState, now: number): boolean =>
  balance > 0 && lastSaleAt !== null && now - lastSaleAt > QUIET_DAYS * DAY_MS

export interface OwedAccount {
  creditAccountId: string
  name: string
  balance: number
  creditLimit: number | null
  overLimit: boolean
  /** When the oldest debt that is not paid back was made, and how many whole days ago. */
  oldestAt: number | null
  oldestDays: number | null
  quiet: boolean
}

/**
 * The caller passes the time in, so the age and the quiet mark of a row are told from the same
 * moment.
 */
const toOwedAccount = (state: CreditState, now: number): OwedAccount => {
  // The debts come oldest first, so the first one is the oldest. There is none when everything is
  // paid back.
  const oldestAt = state.debts[0]?.at ?? null
  return {
    creditAccountId: state.creditAccountId,
    name: state.name,
    balance: state.balance,
    creditLimit: state.creditLimit,
    overLimit: isOverLimit(state),
    oldestAt,
    oldestDays: oldestAt === null ? null : Math.max(0, Math.floor((now - oldestAt) / DAY_MS)),
    quiet: isQuiet(state, now),
  }
}

export interface OwedMovement {
  movementId: string
  kind: (typeof CREDIT_MOVEMENT_KINDS)[number]
  at: number
  amount: number
  method: string | null
  receiptNumber: string | null
}

export interface OwedAccountDetail extends OwedAccount {
  phone: string | null
  /**
   * The latest by position, at most `RECENT_MOVEMENTS` of them, newest first.
   */
  recent: OwedMovement[]
}

export interface CreditOwedQuestion {
  filter?: (typeof CREDIT_OWED_FILTERS)[number] | null
  sort?: (typeof CREDIT_OWED_SORTS)[number] | null
  text?: string | null
  limit?: number
  after?: string | null
}

/**
 * Accounts that compare as equal keep the order of their ids, since the states arrive sorted by id
 * and the sort is stable. Pages read one after another depend on this.
 */
const inOrder: Record<(typeof CREDIT_OWED_SORTS)[number], (a: CreditState, b: CreditState) => number> = {
  // Debts of equal age are ordered by the larger balance. For two accounts without debts the
  // subtraction gives NaN, which counts as false, so the balance decides there too.
  oldest: (a, b) =>
    (a.debts[0]?.at ?? Number.NEGATIVE_INFINITY) - (b.debts[0]?.at ?? Number.NEGATIVE_INFINITY) ||
    b.balance - a.balance,
  balance: (a, b) => b.balance - a.balance || byCodeUnits(a.sortName, b.sortName),
  name: (a, b) => byCodeUnits(a.sortName, b.sortName),
}

export const openCreditOwedReads = (db: Db, pharmacyId: string, now: () => number) => ({
  /**
   * The names of all customers and patients, which are never to be shown. A host finds people's names in free text by them,
   * and takes them out before it passes the text on.
   */
  peopleNames: async (): Promise<{ kind: 'customer' | 'patient'; id: string; name: string }[]> => {
    const namesIn = (table: 'credit_accounts' | 'patients') =>
      db.selectFrom(table).select(['id', 'name']).where('home_pharmacy_id', '=', pharmacyId).orderBy('id').execute()
    const customers = await namesIn('credit_accounts')
    const patients = await namesIn('patients')
    return [
      ...customers.map(({ id, name }) => ({ kind: 'customer', id, name }) as const),
      ...patients.map(({ id, name }) => ({ kind: 'patient', id, name }) as const),
    ]
  },

  // Filters, sorts and pages in memory, because balances and ages of debts are worked out from the
  // movements and are not columns to query by. The question is checked before anything is read.
  creditOwed: async (question: CreditOwedQuestion): Promise<ListPage<OwedAccount>> => {
    const filter = readChoice(CREDIT_OWED_FILTERS, question.filter, 'owing', 'filter of accounts')
    const sort = readChoice(CREDIT_OWED_SORTS, question.sort, 'oldest', 'order of accounts')
    const words = wordsToFind(textWords(question.text))
    const offset = readOffset(question.after)
    const limit = pageSize(question.limit, 20, 100)
    // Taken once, so that the filter and the rows agree on which accounts are quiet.
    const at = now()
    // A word is looked for with a space before it, so it matches where a word of the search text
    // begins: "to" finds "hill top", but "op" does not. All words must match, and a question
    // without words leaves nobody out.
    const found = (await readCreditStates(db, pharmacyId))
      .filter(state => state.balance > 0 && words.every(word => state.search.includes(` ${word}`)))
      .filter(state => filter === 'owing' || (filter === 'quiet' ? isQuiet(state, at) : isOverLimit(state)))
      .sort(inOrder[sort])
    // Takes one row more than the limit, which tells whether another page follows. With offset 20
    // and limit 20 that is up to 21 rows.
    const page = found.slice(offset, offset + limit + 1).map(state => toOwedAccount(state, at))
    return offsetPage(page, offset, limit, found.length)
  },

  // The ages are taken over all accounts, not just those that owe. The sums still agree, since an
  // account with a balance of zero or less has no unpaid debts.
  creditOwedSummary: async () => {
    const at = now()
    const states = await readCreditStates(db, pharmacyId)
    const owing = states.filter(({ balance }) => balance > 0)
    return {
      accounts: owing.length,
      owed: owing.reduce((owed, { balance }) => owed + balance, 0),
      ageing: ageingOf(
        states.flatMap(({ debts }) => debts),
        at,
      ),
      overLimit: owing.filter(isOverLimit).length,
      quiet: owing.filter(state => isQuiet(state, at)).length,
    }
  },

  creditOwedAccount: async (creditAccountId: string): Promise<OwedAccountDetail> => {
    const detail = await readOwedAccount(db, pharmacyId, creditAccountId, now())
    return detail ?? refuse('unknownCreditAccount', `No Credit Account ${creditAccountId} here.`)
  },
})

/**
 * Finds the account among the states of the pharmacy, so that its debts are worked out as they are
 * for the list. An account of another pharmacy gives null, like one that does not exist.
 */
export const readOwedAccount = async (
  db: Db,
  pharmacyId: string,
  creditAccountId: string,
  now: number,
): Promise<OwedAccountDetail | null> => {
  const state = (await readCreditStates(db, pharmacyId)).find(one => one.creditAccountId === creditAccountId)
  if (!state) return null
  // Repayments and adjustments have no sale, so the join must not drop them. A movement's own
  // receipt number comes before the sale's: a return shows its own, a sale the one from `sales`.
  // The id settles the order of movements that share a position.
  const recent = await db
    .selectFrom('credit_movements as moved')
    .leftJoin('sales as sale', 'sale.id', 'moved.sale_id')
    .select(['moved.id', 'moved.kind', 'moved.at', 'moved.amount', 'moved.method'])
    .select(({ fn }) => fn.coalesce('moved.receipt_number', 'sale.receipt_number').as('receipt'))
    .where('moved.credit_account_id', '=', creditAccountId)
    .orderBy('moved.position', 'desc')
    .orderBy('moved.id', 'desc')
    .limit(RECENT_MOVEMENTS)
    .execute()
  return {
    ...toOwedAccount(state, now),
    phone: state.phone,
    recent: recent.map(({ id, kind, at, amount, method, receipt }) => ({
      movementId: id,
      kind: kind as OwedMovement['kind'],
      at,
      amount,
      method,
      receiptNumber: receipt,
    })),
  }
}
