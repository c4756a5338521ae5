/**
 * Suppliers are paid what the pharmacy owes them, out of the till or otherwise, and an approved adjustment puts right what
 * is owed, or brings in what was owed before this system.
 *
 * Cash from the till is a payout of the till like any other, written with the payment.
 */
import { prepared } from '../../database/prepared.ts'
import type { Transaction } from '../../database/tables.ts'
import { entryIdAt } from '../../log/position.ts'
import { formId, readSentBefore } from '../../log/sent-again.ts'
import type { WriteAs } from '../../people/actor.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, type Is, isText, orNone } from '../../projections/payload-fields.ts'
import {
  type Approval,
  approvalFacts,
  approvalLine,
  type HeldApprovals,
  isApproval,
  type ProtectedAction,
} from '../../selling/approvals/approval.ts'
import type { CheckAction } from '../../selling/approvals/protected-actions.ts'
import { tillSessionForSale } from '../../selling/tills/tills.ts'
import { isChange, isSum } from '../../vocabulary/ceilings.ts'
import { isWholeNumber, writtenOrNone } from '../../vocabulary/checks.ts'
import { isOneOf } from '../../vocabulary/lists.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import { copiesOfMovement, moveBalance } from './supplier-balances.ts'
import { SUPPLIER_PAYMENT_METHODS, SUPPLIER_REFERENCE_MAX } from './supplier-rules.ts'
import { findSupplier, SUPPLIER_PERMISSION, type SupplierView } from './suppliers.ts'

type SupplierPaymentMethod = (typeof SUPPLIER_PAYMENT_METHODS)[number]

export interface SupplierPayment {
  supplierPaymentId: string
  supplierId: string
  supplierName: string
  /**
   * Above zero, even though it lowers what is owed: the minus sign is put on when the entry is
   * applied.
   */
  amount: number
  method: SupplierPaymentMethod
  reference: string | null
  /** The till's payout, for cash from the till only. So is the till session. */
  payoutId: string | null
  tillSessionId: string | null
  by: string
}

export interface SupplierBalanceAdjusted {
  adjustmentId: string
  supplierId: string
  supplierName: string
  /** Above zero when the pharmacy owes more than was on record. */
  amount: number
  /**
   * Its reason tells an opening balance from a correction, and the entry takes who asked for the
   * adjustment from it too.
   */
  approval: Approval
}

export interface SupplierPaymentsDeps {
  device: { id: string; pharmacyId: string }
  ids: { next(): string }
  writeAs: WriteAs
  approvals: HeldApprovals
}

/**
 * The check and the two commands work on this PC's pharmacy, through the same supplier lookup.
 * checkAdjustment judges an adjustment with a reason given to it and returns the action to
 * approve; adjustSupplierBalance judges the same things again, with the reason on the approval,
 * when it writes.
 */
export const openSupplierPayments = ({ device, ids, writeAs, approvals }: SupplierPaymentsDeps) => {
  const { pharmacyId, id: deviceId } = device

  return {
    checkAdjustment: (async (trx, asked, { reason }) => {
      const amount = adjustment(asked.amount)
      const supplier = await findSupplier(trx, pharmacyId, asked.supplierId)
      refuseAdjustment(supplier, amount, reason)
      // The command builds an action of this same shape for takeApproval, so kind, supplier and
      // amount must stay alike in both places.
      return { kind: 'supplierAdjustment', supplierId: supplier.supplierId, amount }
    }) satisfies CheckAction<'supplierAdjustment'>,

    commands: {
      recordSupplierPayment: async (asked: {
        /** Made by the form: sent again under the same id, it is paid once. */
        supplierPaymentId?: string
        supplierId: string
        amount: number
        method: SupplierPaymentMethod
        reference?: string | null
        /** For cash from the till only: the approval of a payout of that amount, to pay a supplier. */
        approvalId?: string
      }) => {
        const { amount, method } = asked
        // The least amount is 1, so neither zero nor a negative amount can pass as a payment and
        // raise what is owed.
        if (!isWholeNumber(amount, 1)) {
          refuse('invalidAmount', 'A Supplier Payment is a whole number of minor units above zero.')
        }
        if (!isMethod(method)) {
          refuse(
            'unsupportedPaymentMethod',
            'A Supplier is paid from the till, in other cash, by MoMo or through the bank.',
          )
        }
        const reference = paymentReference(asked.reference)
        const supplierPaymentId = formId(asked.supplierPaymentId, ids)
        // Drawn for cash from the till only. Further down, a payout id that is not null is what
        // marks the payment as a till payment.
        const payoutId = method === 'till' ? ids.next() : null
        // The write runs inside approvals.spending, which hands it takeApproval. The approval is
        // thus taken in the middle of the write, after the checks on supplier, repeat, till and
        // balance.
        return approvals.spending(takeApproval =>
          writeAs(SUPPLIER_PERMISSION, async (trx, add, actor) => {
            const { supplierId, name: supplierName, balance } = await findSupplier(trx, pharmacyId, asked.supplierId)
            // Looked up before the balance is checked. If 500 was owed and 500 was paid, the same
            // form sent again finds a balance of 0 and would otherwise be refused as too large.
            const recorded = await readRecorded<SupplierPayment>(trx, supplierPaymentId, {
              supplierId,
              amount,
              method,
              reference,
            })
            // The payout id is the one recorded the first time, not the one just drawn above. The
            // balance is returned as read, since the payment has already been taken off it.
            if (recorded) return { supplierPaymentId, payoutId: recorded.payoutId, balance }
            // Other methods leave payoutId null, so they ask for no till session and can be
            // recorded without one.
            const till = payoutId && (await tillSessionForSale(trx, { pharmacyId, deviceId }, actor))
            const tillSessionId = till ? till.tillSessionId : null
            // Paying exactly what is owed is allowed: with 500 owed, 500 passes and 501 is
            // refused. A balance of zero or below refuses any payment. The amount must also pass
            // isSum, which the entry asks of it as well.
            if (amount > balance || !isSum(amount)) {
              refuse('supplierPaymentTooLarge', `${supplierName} is owed less than that.`)
            }
            if (payoutId && tillSessionId) {
              // The approval is asked for as a cash payout of this very amount. That action names
              // no purpose, so the reason has to be compared separately below.
              const approval = takeApproval(asked.approvalId, { kind: 'cashPayout', amount })
              if (approval.reason !== 'supplierPayment') {
                refuse('invalidReason', 'Cash paid to a Supplier from the till is approved as a Supplier payment.')
              }
              // Payout and payment are added in the same write and carry the same payoutId and
              // tillSessionId, which ties the cash that left the till to the supplier it went to.
              await add('cashPayout', { payoutId, tillSessionId, amount, approval })
            }
            await add('supplierPayment', {
              supplierPaymentId,
              supplierId,
              supplierName,
              amount,
              method,
              reference,
              payoutId,
              tillSessionId,
              by: actor.staff.staffMemberId,
            })
            // The balance was read before the payment was added, so the amount is taken off here:
            // 500 owed and 200 paid gives 300.
            return { supplierPaymentId, payoutId, balance: balance - amount }
          }),
        )
      },

      adjustSupplierBalance: async (asked: {
        /** Made by the form: sent again under the same id, it is adjusted once. */
        adjustmentId?: string
        supplierId: string
        amount: number
        approvalId: string
      }) => {
        const adjustmentId = formId(asked.adjustmentId, ids)
        return approvals.spending(takeApproval =>
          writeAs(SUPPLIER_PERMISSION, async (trx, add) => {
            const supplier = await findSupplier(trx, pharmacyId, asked.supplierId)
            const { supplierId, name: supplierName, balance } = supplier
            const amount = adjustment(asked.amount)
            // Compared by supplier and amount, not by approval. A form sent again returns before
            // takeApproval, so it needs no second approval.
            const recorded = await readRecorded<SupplierBalanceAdjusted>(trx, adjustmentId, { supplierId, amount })
            if (recorded) return { adjustmentId, balance }
            const action: ProtectedAction = { kind: 'supplierAdjustment', supplierId, amount }
            const approval = takeApproval(asked.approvalId, action)
            // The balance may have moved since the approval was given, so the adjustment is judged
            // against the balance read in this write.
            refuseAdjustment(supplier, amount, approval.reason)
            await add('supplierBalanceAdjusted', { adjustmentId, supplierId, supplierName, amount, approval })
            return { adjustmentId, balance: balance + amount }
          }),
        )
      },
    },
  }
}

/**
 * Payments and adjustments are both kept as movements under their own id, so one lookup serves
 * both commands.
 */
const movementWithId = prepared((db, p: { id: string }) =>
  db.selectFrom('supplier_movements').select('position').where('id', '=', p.id),
)

/** What was recorded under the id of a form; null when nothing was. Refused if the form says something else now. */
const readRecorded = async <Recorded extends SupplierPayment | SupplierBalanceAdjusted>(
  trx: Transaction,
  id: string,
  says: Partial<Recorded>,
): Promise<Recorded | null> => {
  // The movement gives the log position, and the position leads back to the entry, whose payload
  // is compared with what the form says now.
  const movement = await movementWithId.first(trx, { id })
  return movement ? readSentBefore<Recorded>(trx, entryIdAt(movement.position), says) : null
}

const isMethod: Is<SupplierPaymentMethod> = value => isOneOf(SUPPLIER_PAYMENT_METHODS, value)

const paymentReference = (value: unknown): string | null =>
  writtenOrNone(
    value,
    reference => reference.length <= SUPPLIER_REFERENCE_MAX,
    'invalidPayment',
    `A reference is at most ${SUPPLIER_REFERENCE_MAX} characters.`,
  )

/**
 * Used for what is typed and for the payload of the entry, so both hold to the same rule: a change
 * up or down, but not zero.
 */
const isAdjustment: Is<number> = (value): value is number => isChange(value) && value !== 0

const adjustment = (amount: unknown): number =>
  isAdjustment(amount) ? amount : refuse('invalidAmount', 'An adjustment is a whole number of minor units, not zero.')

/**
 * The one reason treated apart: it may not lower a balance, and it raises no exception.
 */
const OPENING_BALANCE = 'openingBalance'

/** Checks only adjustments that lower what is owed. It may always be raised, also where PCs apart have paid too much. */
const refuseAdjustment = ({ name, balance }: SupplierView, amount: number, reason: string): void => {
  // Zero cannot get here from the callers, as both pass the amount through adjustment first.
  if (amount > 0) return
  if (reason === OPENING_BALANCE) {
    refuse('invalidAmount', 'An opening balance is what was owed before, so it adds to the balance.')
  }
  // Lowering to exactly zero is allowed. With 300 owed, -300 passes and -301 is refused.
  if (balance + amount < 0) refuse('supplierBalanceTooLow', `${name} is owed less than that.`)
}

/**
 * Both kinds of entry end in moveBalance, with a total that is not negative and a signed change.
 * The total says how large the movement is, and the change is what it does to the balance.
 */
export const supplierPaymentEntries = {
  supplierPayment: entryType<SupplierPayment>({
    version: 1,
    carries: fields<SupplierPayment>({
      supplierPaymentId: isText,
      supplierId: isText,
      supplierName: isText,
      amount: isSum,
      method: isMethod,
      reference: orNone(isText),
      payoutId: orNone(isText),
      tillSessionId: orNone(isText),
      by: isText,
    }),
    needs: SUPPLIER_PERMISSION,
    activity: ({ by, supplierName, amount, reference }) => ({
      activityType: 'supplier',
      staffMemberId: by,
      subject: supplierName,
      amount,
      note: reference,
    }),
    apply: (trx, entry, position) => {
      const { supplierPaymentId: id, supplierId, amount: total, method, reference, by } = entry.payload
      // A payment of 200 becomes total 200 and change -200.
      const paid = { kind: 'payment', total, change: -total, method, reference, by } as const
      return moveBalance(trx, entry, position, { id, supplierId, ...paid })
    },
    copies: copiesOfMovement(({ supplierPaymentId }) => supplierPaymentId),
  }),

  supplierBalanceAdjusted: entryType<SupplierBalanceAdjusted>({
    version: 1,
    carries: fields<SupplierBalanceAdjusted>({
      adjustmentId: isText,
      supplierId: isText,
      supplierName: isText,
      amount: isAdjustment,
      approval: isApproval,
    }),
    needs: SUPPLIER_PERMISSION,
    // An opening balance brings in an old debt and is no correction, so it is left out of the
    // exceptions. Other reasons are reported with the facts of their approval.
    exception: ({ payload: { approval, amount, supplierName: subject } }) =>
      approval.reason === OPENING_BALANCE
        ? null
        : { kind: 'supplierBalanceCorrection', ...approvalFacts(approval), amount, subject },
    activity: ({ approval, supplierName, amount }) => ({
      activityType: 'supplier',
      ...approvalLine(approval),
      subject: supplierName,
      amount,
    }),
    apply: (trx, entry, position) => {
      const { adjustmentId: id, supplierId, amount: change, approval } = entry.payload
      // An adjustment of -200 has total 200 and change -200; one of 200 has 200 for both.
      const adjusted = { kind: 'adjustment', total: Math.abs(change), change, approval } as const
      // The payload has no field of its own for the person, so the movement is put down to whoever
      // requested the approval.
      return moveBalance(trx, entry, position, { id, supplierId, ...adjusted, by: approval.requestedBy })
    },
    copies: copiesOfMovement(({ adjustmentId }) => adjustmentId),
  }),
}
