/**
 * The entries of returns whose sale this PC knew, and the rows that follow from them. Such a return always counts, whatever
 * its position, and whatever was returned on other PCs.
 */
import { recordReturnFacts } from '../../analytics/sale-facts.ts'
import { prepared } from '../../database/prepared.ts'
import type { Row } from '../../database/table.ts'
import type { Transaction } from '../../database/tables.ts'
import type { Entry } from '../../log/entry.ts'
import { earliestAt } from '../../log/position.ts'
import { readSentBefore } from '../../log/sent-again.ts'
import type { ActivityLine } from '../../oversight/activity-line.ts'
import { type CopiesOf, entryType } from '../../projections/entry-type.ts'
import {
  type Fields,
  fields,
  type Is,
  isCount,
  isFlag,
  isText,
  listOf,
  maybe,
  orNone,
} from '../../projections/payload-fields.ts'
import { recordMovement } from '../../stock/stock-movements.ts'
import { isPrice, isQuantity, isSum } from '../../vocabulary/ceilings.ts'
import { isWholeNumber } from '../../vocabulary/checks.ts'
import { approvalFacts, approvalLine, isApproval } from '../approvals/approval.ts'
import { addMovement, movedAt } from '../credit/credit-movements.ts'
import { recordReturnTax } from '../tax/tax-records.ts'
import type {
  ReturnLine,
  ReturnMade,
  ReturnRefundedInCash,
  SaleReturned,
  saleReturnLines,
  saleReturns,
} from './returns.ts'

/**
 * The checks that the entries of both kinds of returns have in common, spread into the larger
 * check of `saleReturned` below. Its type leaves out `currency` and `countryPackVersion`, and so
 * does `CheckedReturn`.
 */
export const returnFields: Fields<Omit<ReturnMade, 'currency' | 'countryPackVersion'>> = {
  returnId: isText,
  receiptNumber: isText,
  tillSessionId: isText,
  returnSequence: isCount,
  returnNumber: isText,
  total: isSum,
  approval: isApproval,
}

type ReturnedGoods = Omit<ReturnLine, 'line' | 'batchId' | 'tax'>

/**
 * What a returned line holds in any case. `line` and `batchId` are added where a whole entry is
 * described, as they depend on the sale being known.
 */
export const returnedFields: Fields<ReturnedGoods> = {
  stockItemId: isText,
  packLevel: isText,
  quantity: isQuantity,
  baseUnitsPerPack: isCount,
  baseUnitQuantity: isSum,
  unitPrice: isPrice,
  lineTotal: isSum,
  restock: isFlag,
}

/**
 * With 0 as the bound, the -1 of a line that an unseen return could not find does not pass in
 * `saleReturned`, whose lines must point at a line of the sale.
 */
const isPlace: Is<number> = value => isWholeNumber(value, 0)

/** The columns of a return's row that differ between a return whose sale was at hand and an unseen one. */
type Told = 'sale_id' | 'cash_refund' | 'credit_refund' | 'repaid_in_cash' | 'credit_account_id' | 'waiting'

/**
 * Builds the row as it stands when the return is first recorded: without mismatches, and without
 * an approval for cash, which only a later entry brings. `written_off` adds up base units of the
 * lines that are not restocked: a restocked line of 10 and a written-off one of 20 give 20. `told`
 * supplies the six columns that the caller must decide.
 */
export const returnRow = (
  { id, pharmacyId, deviceId, correctedTime, payload }: Entry<ReturnMade>,
  position: string,
  lines: readonly ReturnLine[],
  told: Pick<Row<typeof saleReturns>, Told>,
): Row<typeof saleReturns> => ({
  id: payload.returnId,
  pharmacy_id: pharmacyId,
  device_id: deviceId,
  till_session_id: payload.tillSessionId,
  return_sequence: payload.returnSequence,
  return_number: payload.returnNumber,
  receipt_number: payload.receiptNumber,
  returned_at: correctedTime,
  position,
  total: payload.total,
  repaid_in_cash_approval: null,
  written_off: lines.reduce((sum, { restock, baseUnitQuantity }) => sum + (restock ? 0 : baseUnitQuantity), 0),
  requested_by: payload.approval.requestedBy,
  approved_by: payload.approval.approvedBy,
  approval: JSON.stringify(payload.approval),
  lines: JSON.stringify(lines),
  mismatch: null,
  mismatches: '[]',
  no_match: 0,
  entry_id: id,
  ...told,
})

/**
 * The amount is the whole return, however it was refunded. The sale's id is not among these facts,
 * so the entry type of a return whose sale is known adds it.
 */
export const returnException = ({ approval, total, receiptNumber, returnNumber }: ReturnMade) => ({
  kind: 'return' as const,
  ...approvalFacts(approval),
  amount: total,
  receiptNumber,
  subject: returnNumber,
})

export const returnActivity = ({ approval, total, receiptNumber, returnNumber }: ReturnMade): ActivityLine => ({
  activityType: 'return',
  ...approvalLine(approval),
  receiptNumber,
  subject: returnNumber,
  amount: total,
})

export const insertReturn = prepared((db, row: Row<typeof saleReturns>) => db.insertInto('sale_returns').values(row))

export const insertReturnedLine = prepared((db, row: Row<typeof saleReturnLines>) =>
  db.insertInto('sale_return_lines').values(row),
)

/**
 * Finds a return by its own id. `entry_id` leads back to the entry in the log, and `position` says
 * where in the log it was recorded.
 */
const returnWithId = prepared((db, p: { returnId: string }) =>
  db.selectFrom('sale_returns').select(['entry_id', 'position']).where('id', '=', p.returnId),
)

/** The return that is on record under the form's id, if any. Refuses if the form says something else now. */
export const readReturnMade = async <Made extends ReturnMade>(
  trx: Transaction,
  returnId: string,
  says: object,
  inItsWords: (made: Made) => object,
): Promise<Made | null> => {
  const made = await returnWithId.first(trx, { returnId })
  // Null means that no return has this id yet, and the caller goes on to make one.
  return made ? readSentBefore(trx, made.entry_id, says, inItsWords) : null
}

/**
 * Writes the approval only if the same PC made the return, since the cash is paid out with it. Another PC that records this
 * is broken.
 */
const setCashApproval = prepared((db, p: { id: string; device: string; approval: string }) =>
  db
    .updateTable('sale_returns')
    .set({ repaid_in_cash_approval: p.approval })
    .where('id', '=', p.id)
    .where('device_id', '=', p.device),
)

/** Without `tax`, which is checked where it is read. */
type CheckedReturn = Omit<SaleReturned, 'currency' | 'countryPackVersion' | 'lines'> & {
  lines: Omit<ReturnLine, 'tax'>[]
}

export const copiesOfReturn: CopiesOf<ReturnMade> = {
  // A return's id can be in use in two places: as the id of its row, and as the id of the credit
  // movement that `apply` writes. The earlier position of the two counts.
  takenAt: async (trx, { payload: { returnId } }) =>
    earliestAt((await returnWithId.first(trx, { returnId }))?.position ?? null, await movedAt(trx, returnId)),
}

/**
 * `saleReturned` writes all that follows from the return: its row, lines, stock, credit, tax and
 * facts. `returnRefundedInCash` only fills in one column of that same row, so it has to be applied
 * after the return.
 */
export const returnEntries = {
  saleReturned: entryType<SaleReturned>({
    version: 2,
    carries: fields<CheckedReturn>({
      ...returnFields,
      saleId: isText,
      lines: listOf(fields<Omit<ReturnLine, 'tax'>>({ ...returnedFields, line: isPlace, batchId: orNone(isText) })),
      refund: fields<SaleReturned['refund']>({
        cash: isSum,
        credit: isSum,
        repaidInCash: maybe(isSum),
        creditAccountId: orNone(isText),
      }),
    }),
    needs: 'sell',
    exception: ({ payload }) => ({ ...returnException(payload), saleId: payload.saleId }),
    activity: returnActivity,
    apply: async (trx, entry, position) => {
      const { id: entryId, payload } = entry
      const { returnId, saleId, lines, refund, approval } = payload
      await insertReturn(
        trx,
        returnRow(entry, position, lines, {
          sale_id: saleId,
          cash_refund: refund.cash,
          credit_refund: refund.credit,
          repaid_in_cash: refund.repaidInCash ?? 0,
          credit_account_id: refund.creditAccountId,
          waiting: 0,
        }),
      )
      // Numbers the stock movements within the entry. It goes up only for restocked lines, so
      // lines that are restocked, written off and restocked get parts 0, none and 1.
      let part = 0
      for (const { line, stockItemId, quantity, restock, batchId, baseUnitQuantity: baseUnits } of lines) {
        // `quantity` counts packs, while the stock movement below takes base units: 2 packs of 10
        // are 2 here and 20 there.
        const returned = { return_id: returnId, line, sale_id: saleId, stock_item_id: stockItemId, quantity }
        await insertReturnedLine(trx, { ...returned, restock: Number(restock) })
        // Goods written off keep their line, so they count as returned, but no stock comes back
        // for them.
        if (restock) await recordMovement(trx, { entryId, part: part++, position }, { stockItemId, batchId, baseUnits })
      }
      // The amount is tested as well as the account, since the account is also named when all of
      // the credit was paid out in cash. Then `credit` is 0 and the account stays as it is.
      if (refund.credit > 0 && refund.creditAccountId !== null) {
        // Negative, as a return lowers what the account owes: 1500 back on an account that owes
        // 1000 leaves -500. The movement takes the return's id, which `copiesOfReturn` looks for,
        // and shows the return's number where a receipt number goes.
        await addMovement(trx, entry, position, {
          id: returnId,
          creditAccountId: refund.creditAccountId,
          kind: 'return',
          amount: -refund.credit,
          saleId,
          receiptNumber: payload.returnNumber,
          tillSessionId: payload.tillSessionId,
          staffMemberId: approval.requestedBy,
          approval,
        })
      }
      await recordReturnTax(trx, entry, position)
      return { stockItemIds: await recordReturnFacts(trx, entry, position) }
    },
    copies: copiesOfReturn,
  }),

  returnRefundedInCash: entryType<ReturnRefundedInCash>({
    version: 1,
    carries: fields<ReturnRefundedInCash>({
      returnId: isText,
      saleId: isText,
      receiptNumber: isText,
      returnNumber: isText,
      tillSessionId: isText,
      creditAccountId: isText,
      amount: isSum,
      approval: isApproval,
    }),
    needs: 'sell',
    // Raised besides the exception of the return itself, and only for the part paid out: a return
    // of 7000 with 2500 of repaid credit in cash gives one of 7000 and one of 2500.
    exception: ({ payload: { approval, amount, receiptNumber, returnNumber, saleId } }) => ({
      kind: 'repaidCreditInCash',
      ...approvalFacts(approval),
      amount,
      receiptNumber,
      subject: returnNumber,
      saleId,
    }),
    activity: ({ approval, receiptNumber, returnNumber, amount, creditAccountId }) => ({
      activityType: 'return',
      ...approvalLine(approval),
      receiptNumber,
      subject: returnNumber,
      amount,
      creditAccountId,
    }),
    // Moves no money: `cash_refund` and `repaid_in_cash` were written with the return and include
    // this amount already. Adding it here would count it twice.
    apply: async (trx, { deviceId: device, payload: { returnId, approval } }) => {
      await setCashApproval(trx, { id: returnId, device, approval: JSON.stringify(approval) })
    },
  }),
}
