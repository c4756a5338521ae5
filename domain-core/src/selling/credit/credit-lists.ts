/** The lists of credit accounts, of everything that moved an account's balance, and of the repayments into the open till. */
import { sql } from 'kysely'
import { nullsAsOnSqlite, textsOf } from '../../database/dialect.ts'
import type { Db } from '../../database/tables.ts'
import type { RequireActor } from '../../people/actor.ts'
import { readStaffNames } from '../../people/staff-members.ts'
import {
  CREDIT_ACCOUNT_FILTERS,
  CREDIT_ACCOUNT_SORTS,
  CREDIT_MOVEMENT_KINDS,
  HISTORY_ORDERS,
  type ListPage,
  pageSize,
  readChoice,
  TILL_MONEY_SORTS,
  TILL_REPAYMENT_FILTERS,
  textWords,
  wordsToFind,
} from '../../vocabulary/lists.ts'
import {
  countRows,
  type Keyset,
  keysetPage,
  keysetSelect,
  likePattern,
  numberKey,
  offsetPage,
  readKeyset,
  readOffset,
  textKey,
} from '../../vocabulary/paging.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { type ApprovalView, approvalView } from '../approvals/approval.ts'
import { readOpenTillSession } from '../tills/tills.ts'
import {
  CREDIT_PERMISSION,
  type CreditAccountView,
  creditAccountsOf,
  creditAccountView,
  findCreditAccount,
} from './credit-accounts.ts'

interface Paged {
  text?: string
  limit?: number
  after?: string | null
}

export interface CreditAccountsQuestion extends Paged {
  filter?: (typeof CREDIT_ACCOUNT_FILTERS)[number] | null
  sort?: (typeof CREDIT_ACCOUNT_SORTS)[number] | null
}

export interface CreditHistoryQuestion extends Paged {
  creditAccountId: string
  order?: (typeof HISTORY_ORDERS)[number] | null
  kind?: (typeof CREDIT_MOVEMENT_KINDS)[number] | null
}

export interface CreditMovementView {
  movementId: string
  kind: string
  at: number
  /** How much it added to what is owed; below zero for a repayment. */
  amount: number
  /** The sale's; for a return, the return's own number. */
  receiptNumber: string | null
  method: string | null
  staffName: string | null
  approval: ApprovalView | null
}

export interface TillRepaymentsQuestion extends Paged {
  filter?: (typeof TILL_REPAYMENT_FILTERS)[number] | null
  sort?: (typeof TILL_MONEY_SORTS)[number] | null
}

export interface TillRepaymentView {
  repaymentId: string
  at: number
  amount: number
  method: string | null
  reference: string | null
  creditAccountId: string
  creditAccountName: string | null
  staffName: string | null
}

export interface CreditListsDeps {
  db: Db
  scope: Scope
  device: { id: string }
  requireActor: RequireActor
}

export const openCreditLists = ({ db, scope, device, requireActor }: CreditListsDeps) => ({
  queries: {
    creditAccounts: async (question: CreditAccountsQuestion): Promise<ListPage<CreditAccountView>> => {
      await requireActor(db, CREDIT_PERMISSION)
      const filter = readChoice(CREDIT_ACCOUNT_FILTERS, question.filter, 'all', 'filter of accounts')
      const sort = readChoice(CREDIT_ACCOUNT_SORTS, question.sort, 'name', 'order of accounts')
      const offset = readOffset(question.after)
      const limit = pageSize(question.limit)

      let matching = creditAccountsOf(db, scope.pharmacyId)
      for (const word of wordsToFind(textWords(question.text))) {
        matching = matching.where('search', 'like', likePattern('% ', word))
      }
      if (filter === 'owing') matching = matching.where('owed.balance', '>', 0)
      if (filter === 'overLimit') matching = matching.whereRef('owed.balance', '>', 'credit_limit')
      const inOrder = {
        name: matching,
        balance: matching.orderBy('balance', 'desc'),
        lastUsed: matching.orderBy(sql`last_used_at ${nullsAsOnSqlite(db, 'desc')}`),
      }[sort]
      const rows = await inOrder
        .orderBy('sort_name')
        .orderBy('credit_accounts.id')
        .limit(limit + 1)
        .offset(offset)
        .execute()
      return offsetPage(rows.map(creditAccountView), offset, limit, await countRows(matching))
    },

    creditAccountHistory: async (question: CreditHistoryQuestion): Promise<ListPage<CreditMovementView>> => {
      await requireActor(db, CREDIT_PERMISSION)
      const { creditAccountId } = await findCreditAccount(db, scope.pharmacyId, question.creditAccountId)
      const order = readChoice(HISTORY_ORDERS, question.order, 'newest', 'order of history')
      const kind = readChoice(CREDIT_MOVEMENT_KINDS, question.kind, null, 'kind of movement')
      const offset = readOffset(question.after)
      const limit = pageSize(question.limit)

      const receiptNumber = sql<string | null>`coalesce(moved.receipt_number, sales.receipt_number)`
      let matching = db
        .selectFrom('credit_movements as moved')
        .leftJoin('sales', 'sales.id', 'moved.sale_id')
        .where('credit_account_id', '=', creditAccountId)
      if (kind !== null) matching = matching.where('kind', '=', kind)
      for (const word of wordsToFind(textWords(question.text))) {
        matching = matching.where(sql`lower(${receiptNumber})`, 'like', likePattern('%', word))
      }
      const direction = order === 'newest' ? 'desc' : 'asc'
      const rows = await matching
        .select(['moved.id as movementId', 'kind', 'at', 'amount', 'method', 'approval'])
        .select([receiptNumber.as('receiptNumber'), 'moved.staff_member_id as by', 'sales.staff_member_id as seller'])
        .orderBy('position', direction)
        .orderBy('moved.id', direction)
        .limit(limit + 1)
        .offset(offset)
        .execute()
      const staffNames = await readStaffNames(db, scope.businessId)
      const views = rows.map(({ by, seller, approval, ...row }) => ({
        ...row,
        staffName: staffNames.get(by ?? seller ?? '') ?? null,
        approval: approval === null ? null : approvalView(JSON.parse(approval), staffNames),
      }))
      return offsetPage(views, offset, limit, await countRows(matching))
    },

    /** The repayments in the till that is open on this PC. */
    tillRepayments: async (question: TillRepaymentsQuestion): Promise<ListPage<TillRepaymentView>> => {
      await requireActor(db, CREDIT_PERMISSION)
      const filter = readChoice(TILL_REPAYMENT_FILTERS, question.filter, 'all', 'filter of Repayments')
      const sort = readChoice(TILL_MONEY_SORTS, question.sort, 'newest', 'order of Repayments')
      const words = wordsToFind(textWords(question.text))
      const limit = pageSize(question.limit)
      const keyset = KEYSETS[sort]
      readKeyset(question.after, keyset)
      const till = await readOpenTillSession(db, device.id)
      if (!till) return { rows: [], next: null, total: 0 }

      const staffNames = await readStaffNames(db, scope.businessId)
      let matching = db
        .selectFrom('credit_movements as moved')
        .leftJoin('credit_accounts as account', 'account.id', 'credit_account_id')
        .where('till_session_id', '=', till.tillSessionId)
        .where('kind', '=', 'repayment')
      if (filter !== 'all') matching = matching.where('method', '=', filter)
      if (words.length > 0) {
        const all = await matching.select(['moved.id', 'search', 'reference', 'staff_member_id']).execute()
        const found = all.filter(({ search, reference, staff_member_id }) => {
          const texts = [reference, staffNames.get(staff_member_id ?? '')]
          return words.every(
            word => search?.includes(` ${word}`) || texts.some(text => text?.toLowerCase().includes(word)),
          )
        })
        const ids = found.map(({ id }) => id)
        matching = matching.where(sql<boolean>`moved.id in ${textsOf(db, ids)}`)
      }
      const columns = matching
        .select(['moved.id', 'at', paid.as('paid'), 'position', 'method', 'reference'])
        .select(['credit_account_id', 'name', 'staff_member_id'])
      const rows = await keysetSelect(columns, keyset, question.after, limit).execute()
      return keysetPage(
        rows,
        limit,
        ({ paid, position }) => (sort === 'amount' ? [paid, position] : [position]),
        row => ({
          repaymentId: row.id,
          at: row.at,
          amount: row.paid,
          method: row.method,
          reference: row.reference,
          creditAccountId: row.credit_account_id,
          creditAccountName: row.name,
          staffName: staffNames.get(row.staff_member_id ?? '') ?? null,
        }),
        await countRows(matching),
      )
    },
  },
})

/** The amount of a repayment. Its movement is below zero, since it lowers what the customer owes. */
const paid = sql<number>`-amount`

const byPosition = textKey(sql.ref('position'))

const KEYSETS: Record<(typeof TILL_MONEY_SORTS)[number], Keyset> = {
  newest: { direction: 'desc', keys: [byPosition] },
  oldest: { direction: 'asc', keys: [byPosition] },
  amount: { direction: 'desc', keys: [numberKey(paid), byPosition] },
}
