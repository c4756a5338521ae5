/** Checks a return, and works out its lines and its refund. The approval and the return itself go through the same checks. */
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import type { Db, Transaction } from '../../database/tables.ts'
import type { Actor } from '../../people/actor.ts'
import { isRecord, isWholeNumber } from '../../vocabulary/checks.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { ReturnedQuantity } from '../approvals/approval.ts'
import type { ActionChecks } from '../approvals/protected-actions.ts'
import { creditLeft, isPaymentHere, readOwedAndRepaid, readSaleMoney } from '../sales/sale-money.ts'
import { findSale, type SaleLine } from '../sales/sales.ts'
import { isVoided } from '../sales/voided-sales.ts'
import { isLineTax, returnedTax } from '../tax/tax-back-out.ts'
import { tillSessionForSale } from '../tills/tills.ts'
import { refundOf, repaidCreditInCash } from './refund.ts'
import type { ReturnLine } from './returns.ts'

export interface ReturnChecksDeps {
  device: { id: string; pharmacyId: string }
}

/**
 * Ties the checks to one device: its pharmacy limits which sales are found, and its id picks the
 * till session. Nothing is kept between calls, so each check reads the sale, its returns and its
 * payments anew.
 */
export const openReturnChecks = ({ device }: ReturnChecksDeps) => {
  const { pharmacyId, id: deviceId } = device

  // The fields of `asked` are unknown until checked here. Each `refuse` ends the call, so the
  // later steps can count on a sale that isn't voided and on lines that can still come back.
  const checkReturn = async (trx: Transaction, actor: Actor, asked: { saleId?: unknown; lines?: unknown }) => {
    const sale = await findSale(trx, pharmacyId, asked.saleId)
    const { id: saleId, receipt_number: receiptNumber } = sale
    if (await isVoided(trx, saleId)) {
      refuse('saleAlreadyVoided', `Sale ${receiptNumber} is Voided, so nothing of it can be returned.`)
    }
    const returnedBefore = await readReturnedLines(trx, [saleId])
    const lines = checkLines(sale, asked.lines, line => returnedBefore(saleId, line))
    const total = lines.reduce((sum, { lineTotal }) => sum + lineTotal, 0)

    const money = (await readSaleMoney(trx, [saleId]))(saleId)
    // Has to come before the refund is split: without the payments, it isn't known how much of the
    // sale is on credit, and too much or too little could go out in cash.
    if (!isPaymentHere(money, sale.total)) {
      refuse(
        'salePaymentNotHere',
        `How ${receiptNumber} was paid hasn't arrived from its PC yet, so it can't be refunded here.`,
      )
    }
    const { creditAccountId } = money
    const refund = refundOf(total, creditLeft(money))
    // With a total of 1000 and 600 of the sale still on the account, the refund is 600 credit and
    // 400 cash. If the account owes 200 and 500 was repaid, up to 400 of that credit may be cash
    // instead.
    const repaidCredit = repaidCreditInCash(refund.credit, await readOwedAndRepaid(trx, creditAccountId))
    const { tillSessionId } = await tillSessionForSale(trx, { pharmacyId, deviceId }, actor)
    // Holds what was asked for but no prices or totals. Its lines come sorted from `checkLines`,
    // so asking for the same lines in another order gives the same request.
    const request = {
      kind: 'return' as const,
      saleId,
      lines: lines.map(({ line, quantity, restock }): ReturnedQuantity => ({ line, quantity, restock })),
    }
    return { request, receiptNumber, tillSessionId, lines, total, refund, creditAccountId, repaidCredit }
  }

  return {
    checkReturn,
    actionChecks: {
      // Runs as the requester, not the approver, so the till session is looked up for the one who
      // asked.
      return: async (trx, asked, { requester }) => (await checkReturn(trx, requester, asked)).request,

      // The limit is worked out again from the tables before the amount is checked against it, and
      // `kind` must come after the spread to replace "return".
      repaidCreditInCash: async (trx, asked, { requester }) => {
        const { request, repaidCredit } = await checkReturn(trx, requester, asked)
        return { ...request, kind: 'repaidCreditInCash', amount: inCashAmount(asked.amount, repaidCredit) }
      },
    } satisfies Partial<ActionChecks>,
  }
}

const invalidReturn = (sentence: string) => refuse('invalidReturn', sentence)

export const noLines = (): never => invalidReturn('A Return takes back at least one line.')

/**
 * A missing value or a text such as "true" is refused instead of being read as a choice.
 */
export const restockOf = (restock: unknown): boolean =>
  typeof restock === 'boolean'
    ? restock
    : invalidReturn('Say whether each line goes back into stock or is written off.')

/**
 * Takes only the line, the quantity and `restock` from what was asked. Prices, pack size and batch
 * come from the sale's own line, so a return is valued at what was charged.
 */
const checkLines = (
  { receipt_number: receiptNumber, lines: sold }: { receipt_number: string; lines: readonly SaleLine[] },
  asked: unknown,
  returnedBefore: (line: number) => number,
): ReturnLine[] => {
  if (!Array.isArray(asked) || asked.length === 0) return noLines()
  const lines = new Map<number, ReturnLine>()
  for (const one of asked as unknown[]) {
    // Anything that isn't a record becomes an empty one, whose missing line number is then refused
    // below.
    const { line, quantity, restock } = isRecord(one) ? one : {}
    // A line asked for twice and a number past the end of the sale both leave this undefined.
    // Without the check for repeats, each could pass the limit below on its own though together
    // they exceed it.
    const of = isWholeNumber(line, 0) && !lines.has(line) ? sold[line] : undefined
    if (!isWholeNumber(line, 0) || !of) return invalidReturn('Each line returned is a line of the Sale, once.')
    if (!isWholeNumber(quantity, 1)) return refuse('invalidQuantity', 'Quantities are whole numbers above zero.')
    const back = restockOf(restock)
    const returned = returnedBefore(line)
    // Of 5 sold with 2 back, 3 are left, so 4 are refused. This can fall below zero, because PCs
    // that haven't heard of each other can take back more than was sold.
    const left = of.quantity - returned
    if (quantity > left) {
      refuse(
        'returnTooLarge',
        left <= 0
          ? `That line of ${receiptNumber} is returned already.`
          : `Only ${left} of that line of ${receiptNumber} can still be returned.`,
      )
    }
    // Two packs of 10 at 500 give 20 base units and a total of 1000. The tax is worked out from
    // the packs sold, back before and back now, and is null if the sale's line has none.
    lines.set(line, {
      line,
      stockItemId: of.stockItemId,
      packLevel: of.packLevel,
      quantity,
      baseUnitsPerPack: of.baseUnitsPerPack,
      baseUnitQuantity: quantity * of.baseUnitsPerPack,
      unitPrice: of.unitPrice,
      lineTotal: quantity * of.unitPrice,
      batchId: of.batchId,
      restock: back,
      tax: isLineTax(of.tax)
        ? returnedTax(of.tax, { sold: of.quantity, returnedBefore: returned, returnedNow: quantity })
        : null,
    })
  }
  return [...lines.values()].sort((a, b) => a.line - b.line)
}

/** Checks how much of a refund is paid in cash though the goods were bought on credit. */
export const inCashAmount = (amount: unknown, repaidCredit: number): number => {
  // Comes first because with 0 any valid amount would be refused as too large, which hides the
  // real reason.
  if (repaidCredit === 0) {
    refuse(
      'nothingRepaid',
      'None of this refund is credit the account has already repaid, so it goes back on the account.',
    )
  }
  if (!isWholeNumber(amount, 1)) {
    return refuse('invalidAmount', 'An amount paid in cash is a whole number of minor units above zero.')
  }
  // The whole repaid part is allowed: with 400 repaid, 400 passes and 401 is refused.
  return amount <= repaidCredit
    ? amount
    : refuse('repaidInCashTooLarge', 'That is more of this refund than the account has already repaid.')
}

/**
 * Returns made without their sale count here only once they are matched, as their lines are
 * written under the sale's id then.
 */
const returnedOf = preparedForTexts((db, _: object, ids) =>
  db.selectFrom('sale_return_lines').select(['sale_id', 'line', 'quantity']).where('sale_id', 'in', ids),
)

/** Answers how many packs of a sale's line came back so far, on whichever PC. */
export const readReturnedLines = async (
  db: Db,
  saleIds: readonly string[],
): Promise<(saleId: string, line: number) => number> => {
  const returned = new Map<string, number>()
  // The line number goes first, so the first space always ends it and two pairs can't share a key,
  // whatever the sale's id contains.
  const keyOf = (saleId: string, line: number) => `${line} ${saleId}`
  for (const { sale_id, line, quantity } of await returnedOf(db, {}, saleIds)) {
    const key = keyOf(sale_id, line)
    // A line can come back in several returns, so their quantities are added up.
    returned.set(key, (returned.get(key) ?? 0) + quantity)
  }
  // Answers from what was read above, with 0 for a line that never came back. Returns written
  // later need a new call.
  return (saleId, line) => returned.get(keyOf(saleId, line)) ?? 0
}
