/**
 * A customer brings back what was bought, and is refunded out of the till that is open here, or on their credit account. Each
 * line goes back to the batch that it was sold from, or is written off.
 *
 * A return is never taken back. PCs that were apart may return more of a sale than it sold, or return what another PC has
 * voided. Then money and stock stay as recorded, and an exception is raised: see receipt-matching.ts. The sale may also have
 * been made on a PC whose entries are not here yet: see unseen-returns.ts.
 */
import type { CountryPack } from '@corvessa/country-pack-ghana'
import { bigint, index, integer, orNull, table, text } from '../../database/table.ts'
import type { Transaction } from '../../database/tables.ts'
import type { DeviceIdentity } from '../../log/append.ts'
import { formId } from '../../log/sent-again.ts'
import type { WriteEntriesWithIds } from '../../log/write-entries.ts'
import type { RequireActor } from '../../people/actor.ts'
import type { Approval, HeldApprovals, ReturnedQuantity } from '../approvals/approval.ts'
import { readCreditAccount } from '../credit/credit-accounts.ts'
import { readBuyers } from '../sales/buyers.ts'
import { saidOfLines } from '../sales/said-lines.ts'
import { fiscalLines, runFiscalHook } from '../tax/fiscal.ts'
import { saleReceiptTax } from '../tax/receipt-tax.ts'
import type { LineTax } from '../tax/tax.ts'
import { inCashAmount, openReturnChecks } from './return-checks.ts'
import { readReturnMade } from './return-entries.ts'
import { nextReturnNumber } from './return-numbers.ts'

export const saleReturns = table(
  'sale_returns',
  {
    id: text,
    pharmacy_id: text,
    device_id: text,
    /** While an unseen return waits: "unseen:" and the receipt number. */
    sale_id: text,
    till_session_id: text,
    return_sequence: bigint,
    return_number: text,
    /** The sale's. */
    receipt_number: text,
    returned_at: bigint,
    position: text,
    total: bigint,
    cash_refund: bigint,
    credit_refund: bigint,
    /** The part that had been bought on credit and repaid since, and so was refunded in cash. */
    repaid_in_cash: bigint,
    repaid_in_cash_approval: orNull(text),
    credit_account_id: orNull(text),
    /** Base units that did not go back into stock. */
    written_off: bigint,
    requested_by: text,
    approved_by: text,
    approval: text,
    lines: text,
    waiting: integer,
    /** The gravest of `mismatches`. */
    mismatch: orNull(text),
    /** JSON list of how the return differs from its sale, gravest first. */
    mismatches: text,
    no_match: integer,
    entry_id: text,
  },
  ['id'],
  {
    indexes: [
      index('sale_returns_waiting', ['waiting', 'no_match', 'returned_at']),
      index('sale_returns_pharmacy_time', ['pharmacy_id', 'returned_at', 'id']),
      index('sale_returns_pharmacy_total', ['pharmacy_id', 'total', 'id']),
      index('sale_returns_sale', ['sale_id']),
      index('sale_returns_credit_account', ['credit_account_id']),
      index('sale_returns_till_session', ['till_session_id']),
    ],
  },
)

/** What was returned of each line of a sale. Lines of an unseen return are added once its sale has come. */
export const saleReturnLines = table(
  'sale_return_lines',
  {
    return_id: text,
    /** The line of the sale. */
    line: integer,
    sale_id: text,
    stock_item_id: text,
    /** In packs of the kind that was sold. */
    quantity: bigint,
    restock: integer,
  },
  ['return_id', 'line'],
  { indexes: [index('sale_return_lines_sale', ['sale_id', 'line'])] },
)

/** A line of a return, as `sale_returns.lines` and the entry of a return whose sale was at hand hold it. */
export interface ReturnLine {
  /** The number of the sale's line, from 0; -1 when an unseen return found none. */
  line: number
  stockItemId: string
  packLevel: string
  quantity: number
  baseUnitsPerPack: number
  baseUnitQuantity: number
  /** As it was charged. */
  unitPrice: number
  lineTotal: number
  batchId: string | null
  /** False when the goods are written off. */
  restock: boolean
  /** Its share of the sale line's tax. */
  tax: LineTax | null
}

/** The fields that the entries of both kinds of returns have. */
export interface ReturnMade {
  returnId: string
  /** The sale's. */
  receiptNumber: string
  /** The till that the cash came out of. */
  tillSessionId: string
  returnSequence: number
  returnNumber: string
  currency: string
  countryPackVersion: string
  total: number
  approval: Approval
}

export interface SaleReturned extends ReturnMade {
  saleId: string
  lines: ReturnLine[]
  refund: {
    cash: number
    credit: number
    /** The part of `cash` that had been bought on credit and repaid since. Early returns know none. */
    repaidInCash?: number
    creditAccountId: string | null
  }
}

/** Recorded right after the return when credit that was repaid is refunded in cash, which needs an approval of its own. */
export interface ReturnRefundedInCash {
  returnId: string
  saleId: string
  receiptNumber: string
  returnNumber: string
  tillSessionId: string
  creditAccountId: string
  amount: number
  approval: Approval
}

export interface ReturnSale {
  /** Made by the form: sent again under the same id, it is returned once. */
  returnId?: string
  saleId: string
  lines: ReturnedQuantity[]
  approvalId: string
  repaidInCash?: { amount: number; approvalId: string } | null
}

export interface ReturnsDeps {
  device: DeviceIdentity
  clock: { correctedNow(): number }
  ids: { next(): string }
  countryPack: CountryPack
  writeEntriesWithIds: WriteEntriesWithIds
  requireActor: RequireActor
  approvals: HeldApprovals
}

export const openReturns = (deps: ReturnsDeps) => {
  const { device, clock, ids, countryPack, writeEntriesWithIds, requireActor, approvals } = deps
  const { pharmacyId } = device
  const { currency, version: countryPackVersion } = countryPack
  const { checkReturn, actionChecks } = openReturnChecks({ device })

  const answerOf = async (trx: Transaction, made: SaleReturned) => {
    const { returnId, returnNumber, receiptNumber, total, refund } = made
    const { cash, credit, repaidInCash = 0, creditAccountId } = refund
    const account = credit > 0 ? await readCreditAccount(trx, pharmacyId, creditAccountId) : null
    return {
      returnId,
      returnNumber,
      receiptNumber,
      total,
      cash,
      credit,
      repaidInCash,
      creditAccount: account && {
        creditAccountId: account.creditAccountId,
        name: account.name,
        balance: account.balance,
      },
    }
  }

  return {
    actionChecks,
    commands: {
      returnSale: async (asked: ReturnSale) => {
        const returnId = formId(asked.returnId, ids)
        const { answer, document } = await approvals.spending(takeApproval =>
          writeEntriesWithIds(async (trx, add) => {
            const actor = await requireActor(trx, 'sell')
            const says = saidOf(asked.saleId, asked.lines, asked.repaidInCash?.amount)
            const before = await readReturnMade<SaleReturned>(trx, returnId, says, ({ saleId, lines, refund }) =>
              saidOf(saleId, lines, refund.repaidInCash),
            )
            if (before) return { answer: await answerOf(trx, before), document: null }
            const { request, repaidCredit, ...checked } = await checkReturn(trx, actor, asked)
            const { receiptNumber, tillSessionId, lines, total, refund, creditAccountId } = checked
            const { saleId } = request
            const approval = takeApproval(asked.approvalId, request)
            const paidOut = asked.repaidInCash ? inCashAmount(asked.repaidInCash.amount, repaidCredit) : 0
            const paidOutApproval =
              asked.repaidInCash &&
              takeApproval(asked.repaidInCash.approvalId, { ...request, kind: 'repaidCreditInCash', amount: paidOut })

            const cash = refund.cash + paidOut
            const credit = refund.credit - paidOut
            const { returnSequence, returnNumber } = await nextReturnNumber(trx, device)
            const made: SaleReturned = {
              returnId,
              saleId,
              receiptNumber,
              tillSessionId,
              returnSequence,
              returnNumber,
              currency: currency.code,
              countryPackVersion,
              lines,
              total,
              refund: {
                cash,
                credit,
                repaidInCash: paidOut,
                creditAccountId: refund.credit > 0 ? creditAccountId : null,
              },
              approval,
            }
            const entryId = await add('saleReturned', made)
            if (paidOutApproval && creditAccountId !== null) {
              await add('returnRefundedInCash', {
                returnId,
                saleId,
                receiptNumber,
                returnNumber,
                tillSessionId,
                creditAccountId,
                amount: paidOut,
                approval: paidOutApproval,
              })
            }
            const document = {
              kind: 'return' as const,
              taxed: (await saleReceiptTax(trx, pharmacyId, saleId, countryPack)) !== null,
              buyer: (await readBuyers(trx, [saleId])).get(saleId) ?? null,
              id: returnId,
              entryId,
              number: returnNumber,
              saleReceiptNumber: receiptNumber,
              at: clock.correctedNow(),
              currency: currency.code,
              total,
              lines: fiscalLines(lines),
            }
            return { answer: await answerOf(trx, made), document }
          }),
        )
        if (document) runFiscalHook(countryPack, document)
        return answer
      },
    },
  }
}

/** What the form says of a return, for telling whether it is sent again unchanged. */
const saidOf = (saleId: unknown, lines: unknown, inCash = 0) => ({
  saleId,
  lines: saidOfLines(lines, ['line', 'quantity', 'restock']),
  inCash,
})
