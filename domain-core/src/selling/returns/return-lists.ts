/**
 * The returns made, on whichever PC, with how each was refunded and whether it fits its sale.
 */
import { type Expression, type SqlBool, sql } from 'kysely'
import { openGoodsNames } from '../../catalogue/stock-item-names.ts'
import { textsOf } from '../../database/dialect.ts'
import { asOfOneMoment } from '../../database/one-moment.ts'
import type { Db } from '../../database/tables.ts'
import type { RequireActor } from '../../people/actor.ts'
import { readStaffNames } from '../../people/staff-members.ts'
import {
  dayRange,
  type ListPage,
  optionalText,
  pageSize,
  RETURN_FILTERS,
  RETURN_SORTS,
  readChoice,
} from '../../vocabulary/lists.ts'
import {
  countRows,
  type Keyset,
  keysetPage,
  keysetSelect,
  likePattern,
  numberKey,
  readKeyset,
  textKey,
} from '../../vocabulary/paging.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { type ApprovalView, approvalView } from '../approvals/approval.ts'
import { readNamedLines } from '../sales/named-lines.ts'
import { idsNamed, saleWordsToFind } from '../sales/sale-search.ts'
import type { Mismatch } from './mismatches.ts'
import type { ReturnLine } from './returns.ts'

export interface ReturnsQuestion {
  filter?: (typeof RETURN_FILTERS)[number] | null
  sort?: (typeof RETURN_SORTS)[number] | null
  text?: string
  saleId?: string | null
  /** Calendar days. */
  from?: string | null
  to?: string | null
  limit?: number
  /**
   * Where the page before ended. It is read with the keys of the chosen sort, so it only fits a
   * question in the same order.
   */
  after?: string | null
}

export interface ReturnView {
  returnId: string
  returnNumber: string
  /** While its sale is not known here: "unseen:" and the receipt number. */
  saleId: string
  /** The sale's. */
  receiptNumber: string
  at: number
  total: number
  cash: number
  credit: number
  creditAccountName: string | null
  lines: (ReturnLine & { name: string })[]
  /** Base units. */
  writtenOff: number
  approval: ApprovalView
  /**
   * A part of `cash`, not an amount on top of it.
   */
  repaidInCash: number
  repaidInCashApproval: ApprovalView | null
  matching: 'waiting' | 'noMatch' | 'matched' | 'mismatch'
  /** The gravest of `mismatches`. */
  mismatch: Mismatch | null
  mismatches: Mismatch[]
}

export interface ReturnListsDeps {
  db: Db
  scope: Scope
  countryPack: { timeZone: string }
  requireActor: RequireActor
}

export const openReturnLists = ({ db, scope, countryPack, requireActor }: ReturnListsDeps) => {
  const readGoodsNames = openGoodsNames(scope)

  return {
    queries: {
      // Checks the actor and reads the whole question first, then reads names, rows, lines and the
      // count as of one moment, so that they agree with each other.
      returns: async (question: ReturnsQuestion): Promise<ListPage<ReturnView>> => {
        await requireActor(db, 'sell')
        const filter = readChoice(RETURN_FILTERS, question.filter, 'all', 'filter of Returns')
        const sort = readChoice(RETURN_SORTS, question.sort, 'newest', 'order of Returns')
        const number = wholeReturnNumber(question.text)
        // A whole return number replaces the search by words, so only one of the two ever narrows
        // the list.
        const words = number === null ? saleWordsToFind(question.text) : []
        const saleId = optionalText(question.saleId, 'A Sale')
        const { from, before } = dayRange(question, countryPack.timeZone)
        const limit = pageSize(question.limit)
        const keyset = KEYSETS[sort]
        // The result is not kept, as `keysetSelect` is given `question.after` itself. Here the
        // cursor is only checked, before the list is read.
        readKeyset(question.after, keyset)
        // Reads the names ahead, since nothing else gets a turn during `asOfOneMoment` below.
        if (words.length > 0) await readGoodsNames(db)

        // The inner `db` hides the outer one on purpose: a read through the outer one would fall
        // outside this moment.
        return asOfOneMoment(db, async db => {
          const staffNames = await readStaffNames(db, scope.businessId)
          // `found` holds the conditions alone. Join, cursor and limit go onto `columns`, so
          // `countRows(found)` counts all pages and not just this one. The query builder is
          // immutable, so each condition must be assigned back.
          let found = db.selectFrom('sale_returns as made').where('made.pharmacy_id', '=', scope.pharmacyId)
          if (saleId !== null) found = found.where('sale_id', '=', saleId)
          if (filter !== 'all') found = found.where(FILTERS[filter])
          if (from !== null) found = found.where('returned_at', '>=', from)
          // The end is exclusive: a return at the very instant of `before` is left out, while one
          // at `from` is included.
          if (before !== null) found = found.where('returned_at', '<', before)
          if (number !== null) found = found.where('return_number', 'like', number)
          if (words.length > 0) {
            const names = { staffNames, goodsNames: await readGoodsNames(db) }
            // Each word adds a condition, so all must be found, though each may be found in a
            // different place.
            for (const word of words) found = found.where(returnHoldsWord(db, word, names))
          }
          // A left join, since a return refunded only in cash may name no account and must still
          // be listed. Only the account's name is selected, so its id cannot take the place of the
          // return's.
          const columns = found
            .leftJoin('credit_accounts as account', 'account.id', 'credit_account_id')
            .selectAll('made')
            .select('account.name as account_name')
          const rows = await keysetSelect(columns, keyset, question.after, limit).execute()
          const linesOf = await readNamedLines<ReturnLine>(db, scope, rows)
          // The cursor's values must come in the order of the keys in `KEYSETS`: the time or the
          // total, then the id.
          return keysetPage(
            rows,
            limit,
            ({ id, total, returned_at }) => [sort === 'total' ? total : returned_at, id],
            row => ({
              returnId: row.id,
              returnNumber: row.return_number,
              saleId: row.sale_id,
              receiptNumber: row.receipt_number,
              at: row.returned_at,
              total: row.total,
              cash: row.cash_refund,
              credit: row.credit_refund,
              creditAccountName: row.account_name,
              lines: linesOf(row.id),
              writtenOff: row.written_off,
              approval: approvalView(JSON.parse(row.approval), staffNames),
              repaidInCash: row.repaid_in_cash,
              repaidInCashApproval:
                row.repaid_in_cash_approval === null
                  ? null
                  : approvalView(JSON.parse(row.repaid_in_cash_approval), staffNames),
              matching: matchingOf(row),
              mismatch: row.mismatch as Mismatch | null,
              mismatches: JSON.parse(row.mismatches),
            }),
            await countRows(found),
          )
        })
      },
    },
  }
}

/**
 * The id settles ties. Without it, returns made at the same instant could be repeated or skipped
 * where one page ends and the next begins.
 */
const byTime = [numberKey(sql.ref('made.returned_at')), textKey(sql.ref('made.id'))]

/**
 * After `pharmacy_id`, these keys follow the columns of the indexes on time and on total in
 * `sale_returns`.
 */
const KEYSETS: Record<(typeof RETURN_SORTS)[number], Keyset> = {
  newest: { direction: 'desc', keys: byTime },
  oldest: { direction: 'asc', keys: byTime },
  total: { direction: 'desc', keys: [numberKey(sql.ref('made.total')), textKey(sql.ref('made.id'))] },
}

/**
 * These overlap: a return of 5500 in cash and 1500 on credit is found under both `cash` and
 * `credit`, and `waiting` also finds returns that `matchingOf` calls "noMatch". There is none for
 * "all", which the query skips.
 */
const FILTERS = {
  cash: sql<boolean>`cash_refund > 0`,
  credit: sql<boolean>`credit_refund > 0`,
  writtenOff: sql<boolean>`written_off > 0`,
  waiting: sql<boolean>`waiting = 1`,
  mismatch: sql<boolean>`mismatch is not null`,
}

/**
 * Takes any kind of dash, spaces around it, either case, and at least six digits. The letters and
 * their dash are optional together.
 */
const RETURN_NUMBER = /^\s*(?:([a-z]+)\s*\p{Pd}\s*)?r(\d{6,})\s*$/iu

/**
 * The pattern for a return number, if nothing else was typed, with or without the PC's letters. Word by word, its digits
 * would also find the returns of the sale with the same number.
 */
const wholeReturnNumber = (text: unknown): string | null => {
  const typed = typeof text === 'string' ? RETURN_NUMBER.exec(text) : null
  // "ka – r000002" becomes "KA-R000002", and "r000002" becomes "%-R000002", which finds that
  // number from every PC. Anything else gives null.
  return typed && `${typed[1]?.toUpperCase() ?? '%'}-R${typed[2]}`
}

/**
 * Looks for the word in the return's numbers, in the names of the people who asked and approved, in the credit account, and
 * in the goods, once the return's sale is known.
 */
const returnHoldsWord = (
  db: Db,
  word: string,
  { staffNames, goodsNames }: Record<'staffNames' | 'goodsNames', ReadonlyMap<string, string>>,
): Expression<SqlBool> => {
  // People and goods are matched by name in memory, and only their ids go into the query.
  const staff = textsOf(db, idsNamed(staffNames, word))
  // Numbers may hold the word anywhere. For the credit account the pattern has a space before the
  // word, so it must begin a word there.
  return sql`(lower(return_number) like ${likePattern('%', word)}
    or lower(receipt_number) like ${likePattern('%', word)}
    or requested_by in ${staff} or approved_by in ${staff}
    or credit_account_id in (select id from credit_accounts where search like ${likePattern('% ', word)})
    or made.id in (select return_id from sale_return_lines
      where stock_item_id in ${textsOf(db, idsNamed(goodsNames, word))}))`
}

/**
 * `waiting` is looked at first, because a waiting return may have no mismatch yet and would
 * otherwise pass for "matched".
 */
const matchingOf = (row: { waiting: number; no_match: number; mismatch: string | null }): ReturnView['matching'] => {
  if (row.waiting === 1) return row.no_match === 1 ? 'noMatch' : 'waiting'
  return row.mismatch === null ? 'matched' : 'mismatch'
}
