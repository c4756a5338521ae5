import type { Permission } from '../../people/permissions.ts'
import type { ProtectedAction } from './approval.ts'

export type ProtectedActionKind = ProtectedAction['kind']

/** The reason that needs a note. */
export const OTHER_REASON = 'other'
export const MAX_REASON_NOTE_LENGTH = 200

interface KindRules {
  /** What the person who asks must be allowed; it is also what their entries are judged by. */
  readonly requester: Permission
  readonly approver: Permission
  /** In the order in which they are offered. */
  readonly reasons: readonly string[]
}

const AT_THE_TILL = { requester: 'sell', approver: 'voidReturnDiscountPayout' } as const
const ON_STOCK = { requester: 'receiveStock', approver: 'approveStockChanges' } as const

const RETURN_REASONS = [
  'wrongItemGiven',
  'damagedOrExpired',
  'notNeeded',
  'sideEffects',
  'prescriptionChanged',
  OTHER_REASON,
]

/** What the counter only does once somebody who may approve it has said so with their PIN, and why. */
export const PROTECTED_ACTIONS: { readonly [K in ProtectedActionKind]: KindRules } = {
  void: {
    ...AT_THE_TILL,
    reasons: ['wrongItem', 'wrongQuantity', 'customerChangedMind', 'paymentProblem', OTHER_REASON],
  },
  return: { ...AT_THE_TILL, reasons: RETURN_REASONS },
  unseenReturn: { ...AT_THE_TILL, reasons: RETURN_REASONS },
  repaidCreditInCash: { ...AT_THE_TILL, reasons: ['customerAskedForCash', 'closingAccount', OTHER_REASON] },
  priceChange: {
    ...AT_THE_TILL,
    reasons: ['regularCustomer', 'damagedPack', 'nearExpiry', 'priceOnRecordWrong', 'bulkPurchase', OTHER_REASON],
  },
  cashPayout: {
    ...AT_THE_TILL,
    reasons: ['supplierPayment', 'transport', 'staffAdvance', 'suppliesAndCleaning', 'utilities', OTHER_REASON],
  },
  overCreditLimit: {
    ...AT_THE_TILL,
    reasons: ['trustedAccount', 'repaymentPromised', 'urgentMedicine', OTHER_REASON],
  },
  creditAdjustment: {
    ...AT_THE_TILL,
    reasons: ['enteredWrongly', 'dataLoss', 'paidElsewhere', 'debtWrittenOff', OTHER_REASON],
  },
  supplierAdjustment: {
    requester: 'editStockItems',
    approver: 'editStockItems',
    reasons: ['openingBalance', 'correction', OTHER_REASON],
  },
  stockCount: { ...ON_STOCK, reasons: ['countDifference', OTHER_REASON] },
  stockAdjustment: { ...ON_STOCK, reasons: ['damaged', 'expired', 'lost', OTHER_REASON] },
  batchCorrection: { ...ON_STOCK, reasons: ['enteredWrongly', 'misreadPack', 'supplierCorrected', OTHER_REASON] },
}

export const isProtectedActionKind = (value: unknown): value is ProtectedActionKind =>
  typeof value === 'string' && Object.hasOwn(PROTECTED_ACTIONS, value)

export const isReasonFor = (kind: ProtectedActionKind, value: unknown): value is string =>
  PROTECTED_ACTIONS[kind].reasons.some(reason => reason === value)
