/**
 * How an account's balance moves at this PC: a sale goes on it, the customer pays some of it back into the till, and an
 * approved adjustment puts it right.
 *
 * PCs that are apart cannot ask each other what an account owes: where their sales together go over its limit, it is
 * blocked once they hear of each other. See oversight/credit-rules.ts.
 */
import type { Transaction } from '../../database/tables.ts'
import { formId } from '../../log/sent-again.ts'
import type { Actor, WriteAs } from '../../people/actor.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, type Is, isText, orNone } from '../../projections/payload-fields.ts'
import { isChange, isSum } from '../../vocabulary/ceilings.ts'
import { isWholeNumber } from '../../vocabulary/checks.ts'
import { isOneOf } from '../../vocabulary/lists.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import {
  type Approval,
  approvalLine,
  type HeldApprovals,
  isApproval,
  type TakeApproval,
} from '../approvals/approval.ts'
import type { ActionChecks } from '../approvals/protected-actions.ts'
import { optionalReference } from '../payments/momo-references.ts'
import type { CreditCharge } from '../payments/payments.ts'
import { tillSessionForSale } from '../tills/tills.ts'
import { CREDIT_PERMISSION, type CreditAccountView, findCreditAccount } from './credit-accounts.ts'
import { addMovement, copiesOfMovement, hasMoved } from './credit-movements.ts'

/**
 * Gives the type its values and is the list `isMethod` checks against at run time, both for what
 * is asked and for what an entry carries.
 */
const REPAYMENT_METHODS = ['cash', 'momo'] as const

type RepaymentMethod = (typeof REPAYMENT_METHODS)[number]

/**
 * What a repayment's entry carries. The amount is above zero here and turns negative when it
 * becomes a movement.
 */
export interface Repayment {
  repaymentId: string
  creditAccountId: string
  tillSessionId: string
  amount: number
  method: RepaymentMethod
  /** Only for MoMo. */
  reference: string | null
  by: string
}

export interface CreditBalanceAdjusted {
  adjustmentId: string
  creditAccountId: string
  /** Above zero the customer owes more. */
  amount: number
  /**
   * Kept whole in the entry, so the movement can show later who asked and why.
   */
  approval: Approval
}

export interface CreditPaymentsDeps {
  device: { id: string; pharmacyId: string }
  ids: { next(): string }
  writeAs: WriteAs
  approvals: HeldApprovals
}

/**
 * Gives the commands that move a balance, the part of a sale that goes on credit, and the checks
 * made when an approval is asked for. The limit and the adjustment rules are shared functions, so
 * what is approved is judged as it will be when it is spent.
 */
export const openCreditPayments = ({ device, ids, writeAs, approvals }: CreditPaymentsDeps) => {
  const { pharmacyId, id: deviceId } = device

  return {
    commands: {
      // Checks the form first, then writes one entry inside a transaction. The movement itself is
      // made by that entry's `apply`, not here.
      recordRepayment: async (asked: {
        /** Made by the form: sent again under the same id, it is taken once. */
        repaymentId?: string
        creditAccountId: string
        amount: number
        method: RepaymentMethod
        reference?: string | null
      }) => {
        const { amount, method } = asked
        if (!isWholeNumber(amount, 1)) {
          refuse('invalidAmount', 'A Repayment is a whole number of minor units above zero.')
        }
        if (!isMethod(method)) refuse('unsupportedPaymentMethod', 'A Repayment is made in cash or by MoMo.')
        // Cash has no reference, so one sent with it is passed over.
        const reference = method === 'momo' ? optionalReference(asked.reference) : null
        const repaymentId = formId(asked.repaymentId, ids)
        return writeAs(CREDIT_PERMISSION, async (trx, add, actor) => {
          // What the form itself said, to be compared with the entry already recorded under this
          // id. The till session and the staff member are left out, because the form does not name
          // them.
          const says = { repaymentId, creditAccountId: asked.creditAccountId, amount, method, reference }
          // This must come before the checks below. When a repayment of all that was owed is sent
          // twice, the balance is already 0 the second time, and it would be refused as too large.
          // The balance given back is today's, which may have moved since.
          if (await hasMoved(trx, repaymentId, says)) {
            const { balance } = await findCreditAccount(trx, pharmacyId, asked.creditAccountId)
            return { repaymentId, balance }
          }
          const { tillSessionId } = await tillSessionForSale(trx, { pharmacyId, deviceId }, actor)
          const { creditAccountId, name, balance } = await findCreditAccount(trx, pharmacyId, asked.creditAccountId)
          // Repaying exactly the balance is allowed. With a balance of zero or less every
          // repayment is refused, since the amount is at least 1. `isSum` is what the entry
          // demands of its amount, so it is checked before the entry is added.
          if (amount > balance || !isSum(amount)) refuse('repaymentTooLarge', `${name} owes less than that.`)
          const by = actor.staff.staffMemberId
          await add('repayment', { repaymentId, creditAccountId, tillSessionId, amount, method, reference, by })
          // The balance was read before the entry was added, so the amount is still to be taken
          // off: 1000 owed and 200 repaid gives 800.
          return { repaymentId, balance: balance - amount }
        })
      },

      // Moves the balance by an approved amount, up or down. The credit limit is not looked at,
      // and the balance may go below zero.
      adjustCreditBalance: async (asked: {
        /** Made by the form: sent again under the same id, it is adjusted once. */
        adjustmentId?: string
        creditAccountId: string
        amount: number
        approvalId: string
      }) => {
        const amount = adjustment(asked.amount)
        const adjustmentId = formId(asked.adjustmentId, ids)
        return approvals.spending(takeApproval =>
          writeAs(CREDIT_PERMISSION, async (trx, add) => {
            const { creditAccountId, balance } = await findCreditAccount(trx, pharmacyId, asked.creditAccountId)
            // Comes before the approval is taken. The first sending spent it, so a second one
            // would be refused instead of getting its answer.
            if (await hasMoved(trx, adjustmentId, { adjustmentId, creditAccountId, amount })) {
              return { adjustmentId, balance }
            }
            // The approval must be for this account and this very amount, sign included.
            const approval = takeApproval(asked.approvalId, { kind: 'creditAdjustment', creditAccountId, amount })
            await add('creditBalanceAdjusted', { adjustmentId, creditAccountId, amount, approval })
            return { adjustmentId, balance: balance + amount }
          }),
        )
      },
    },

    /** Part of recording a sale: puts its credit payment on the account, or refuses it. */
    chargeSale: async (
      trx: Transaction,
      { permissions }: Actor,
      charge: { creditAccountId: string; overLimitApprovalId: string | null; amount: number },
      takeApproval: TakeApproval,
    ): Promise<CreditCharge> => {
      // This runs in the transaction of the sale, whose own permission does not cover credit, so
      // it is checked here.
      if (!permissions.has(CREDIT_PERMISSION)) {
        refuse('notPermitted', "You don't have permission to sell on credit.")
      }
      const { amount, overLimitApprovalId } = charge
      const account = await findCreditAccount(trx, pharmacyId, charge.creditAccountId)
      const { creditAccountId, name, tin, creditLimit, balance: balanceBefore } = account
      // A block is looked at before the limit, so an approval does not get a sale past it.
      if (account.blocked) {
        refuse(
          'creditBlocked',
          `${name} went over their credit limit on PCs that were apart: no more credit until a Repayment brings it within the limit.`,
        )
      }
      const goesOver = goesOverLimit(account, amount)
      // An approval is asked for just when the limit is passed. With 1000 owed and a limit of
      // 1000, a sale of 500 needs one. With 500 owed it does not, and an approval id sent along
      // stays unspent.
      if (goesOver && overLimitApprovalId === null) {
        refuse('overCreditLimit', `This takes ${name} over their credit limit: a manager must approve.`)
      }
      const overLimit = goesOver
        ? takeApproval(overLimitApprovalId, { kind: 'overCreditLimit', creditAccountId, amount })
        : null
      // Nothing is written here. The caller gets what it needs to record the charge, with the
      // balance as it stood before the sale.
      return { creditAccountId, name, tin, creditLimit, balanceBefore, overLimit }
    },

    actionChecks: {
      // Decides whether an approval to go over the limit may be asked for at all. It gives back
      // the account as found and the checked amount, which `chargeSale` must later match exactly.
      overCreditLimit: async (trx, asked) => {
        const account = await findCreditAccount(trx, pharmacyId, asked.creditAccountId)
        const { creditAccountId, name } = account
        const { amount } = asked
        if (!isWholeNumber(amount, 1)) {
          return refuse('invalidAmount', 'A credit payment is a whole number of minor units above zero.')
        }
        // The same test as in `chargeSale`, so nobody approves what needs no approval. The balance
        // may still change before the approval is used.
        if (!goesOverLimit(account, amount)) {
          refuse('withinCreditLimit', `That keeps ${name} within their credit limit.`)
        }
        return { kind: 'overCreditLimit', creditAccountId, amount }
      },

      // There is no limit to compare with: it is enough that the account exists and the amount is
      // a valid adjustment.
      creditAdjustment: async (trx, asked) => {
        const { creditAccountId } = await findCreditAccount(trx, pharmacyId, asked.creditAccountId)
        return { kind: 'creditAdjustment', creditAccountId, amount: adjustment(asked.amount) }
      },
    } satisfies Partial<ActionChecks>,
  }
}

const isMethod: Is<RepaymentMethod> = value => isOneOf(REPAYMENT_METHODS, value)

/**
 * Reaching the limit exactly is not going over, and an account without a limit cannot go over.
 */
const goesOverLimit = ({ balance, creditLimit }: CreditAccountView, amount: number): boolean =>
  creditLimit !== null && balance + amount > creditLimit

/**
 * Both signs are allowed. Zero is not, since it would spend an approval and leave a movement that
 * changes nothing.
 */
const isAdjustment: Is<number> = (value): value is number => isChange(value) && value !== 0

/**
 * Takes an unknown value, as it may come from a form or a request for approval, and gives back a
 * number that the entry will accept.
 */
const adjustment = (amount: unknown): number =>
  isAdjustment(amount) ? amount : refuse('invalidAmount', 'An adjustment is a whole number of minor units, not zero.')

/**
 * How the two entries are checked, shown in the activity and turned into movements. Their
 * `carries` use the same checks as the commands, so an entry a command adds fits them.
 */
export const creditPaymentEntries = {
  repayment: entryType<Repayment>({
    version: 1,
    carries: fields<Repayment>({
      repaymentId: isText,
      creditAccountId: isText,
      tillSessionId: isText,
      amount: isSum,
      method: isMethod,
      reference: orNone(isText),
      by: isText,
    }),
    needs: CREDIT_PERMISSION,
    // The amount stays above zero here, unlike in the movement. The note holds the MoMo reference
    // and is null for cash.
    activity: ({ by, creditAccountId, method, amount, reference }) => ({
      activityType: 'credit',
      staffMemberId: by,
      creditAccountId,
      subject: method,
      amount,
      note: reference,
    }),
    // The sign is turned, because a movement tells what is added to the debt: a repayment of 200
    // adds -200. The repayment's id becomes the movement's id, by which `hasMoved` and `copies`
    // find it again, so the two must stay the same.
    apply: (trx, entry, position) => {
      const { repaymentId: id, creditAccountId, amount, method, reference, tillSessionId, by } = entry.payload
      const paid = { method, reference, tillSessionId, staffMemberId: by }
      return addMovement(trx, entry, position, { id, creditAccountId, kind: 'repayment', amount: -amount, ...paid })
    },
    copies: copiesOfMovement(({ repaymentId }) => repaymentId),
  }),

  creditBalanceAdjusted: entryType<CreditBalanceAdjusted>({
    version: 1,
    carries: fields<CreditBalanceAdjusted>({
      adjustmentId: isText,
      creditAccountId: isText,
      amount: isAdjustment,
      approval: isApproval,
    }),
    needs: CREDIT_PERMISSION,
    // The amount keeps its sign, so the activity shows which way the balance went.
    activity: ({ approval, creditAccountId, amount }) => ({
      activityType: 'credit',
      ...approvalLine(approval),
      creditAccountId,
      amount,
    }),
    // The amount goes in as it is, since an adjustment already counts above zero as owing more.
    // The movement names the person who asked for the approval, and the approval is stored with
    // it.
    apply: (trx, entry, position) => {
      const { adjustmentId: id, creditAccountId, amount, approval } = entry.payload
      const asked = { staffMemberId: approval.requestedBy, approval }
      return addMovement(trx, entry, position, { id, creditAccountId, kind: 'adjustment', amount, ...asked })
    },
    copies: copiesOfMovement(({ adjustmentId }) => adjustmentId),
  }),
}
