/**
 * Cash taken out of a till for something other than change, with someone's approval.
 */
import { prepared } from '../database/prepared.ts'
import { bigint, index, orNull, type Row, table, text } from '../database/table.ts'
import { entryType } from '../projections/entry-type.ts'
import { fields, isText } from '../projections/payload-fields.ts'
import { isSum } from '../vocabulary/ceilings.ts'
import { type Approval, approvalFacts, isApproval } from './approval.ts'

export const cashPayouts = table(
  'cash_payouts',
  {
    id: text,
    pharmacy_id: text,
    device_id: text,
    till_session_id: text,
    amount: bigint,
    paid_at: bigint,
    approval: text,
    requested_by: text,
    approved_by: text,
    reason: text,
    note: orNull(text),
  },
  ['id'],
  { indexes: [index('cash_payouts_till_session', ['till_session_id'])] },
)

export interface CashPayout {
  payoutId: string
  tillSessionId: string
  amount: number
  approval: Approval
}

const insertPayout = prepared((db, row: Row<typeof cashPayouts>) => db.insertInto('cash_payouts').values(row))

export const cashPayoutEntries = {
  cashPayout: entryType<CashPayout>({
    version: 1,
    carries: fields<CashPayout>({ payoutId: isText, tillSessionId: isText, amount: isSum, approval: isApproval }),
    needs: 'sell',
    exception: ({ payload: { approval, amount } }) => ({ kind: 'cashPayout', ...approvalFacts(approval), amount }),
    apply: async (
      trx,
      { pharmacyId, deviceId, correctedTime, payload: { payoutId, tillSessionId, amount, approval } },
    ) => {
      await insertPayout(trx, {
        id: payoutId,
        pharmacy_id: pharmacyId,
        device_id: deviceId,
        till_session_id: tillSessionId,
        amount,
        paid_at: correctedTime,
        approval: JSON.stringify(approval),
        requested_by: approval.requestedBy,
        approved_by: approval.approvedBy,
        reason: approval.reason,
        note: approval.note,
      })
    },
  }),
}
