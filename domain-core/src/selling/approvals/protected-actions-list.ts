import type { Permission } from '../../people/permissions.ts'
import type { ProtectedAction } from './approval.ts'

export type ProtectedActionKind = ProtectedAction['kind']

const OTHER = 'other'
export const MAX_REASON_NOTE_LENGTH = 200

/** "Other" needs a note, since only that says what the reason is. */
export const needsNote = (reason: string | null): boolean => reason === OTHER

interface KindRules {
  /** The permission that the person who asks needs. */
  readonly requester: Permission
  readonly approver: Permission
  /** The reasons, in the order of their buttons. */
  readonly reasons: readonly string[]
}

const AT_THE_TILL = { requester: 'sell', approver: 'voidReturnDiscountPayout' } as const
const ON_STOCK = { requester: 'receiveStock', approver: 'approveStockChanges' } as const

const A_RETURN = {
  ...AT_THE_TILL,
  reasons: ['wrongItemGiven', 'damagedOrExpired', 'notNeeded', 'sideEffects', 'prescriptionChanged', OTHER],
} as const

/** The actions that somebody must approve with their PIN: who may ask, who may approve, and the reasons to pick from. */
export const PROTECTED_ACTIONS = {
  void: {
    ...AT_THE_TILL,
    reasons: ['wrongItem', 'wrongQuantity', 'customerChangedMind', 'paymentProblem', OTHER],
  },
  return: A_RETURN,
  unseenReturn: A_RETURN,
  repaidCreditInCash: { ...AT_THE_TILL, reasons: ['customerAskedForCash', 'closingAccount', OTHER] },
  priceChange: {
    ...AT_THE_TILL,
    reasons: ['regularCustomer', 'damagedPack', 'nearExpiry', 'priceOnRecordWrong', 'bulkPurchase', OTHER],
  },
  cashPayout: {
    ...AT_THE_TILL,
    reasons: ['supplierPayment', 'transport', 'staffAdvance', 'suppliesAndCleaning', 'utilities', OTHER],
  },
  overCreditLimit: {
    ...AT_THE_TILL,
    reasons: ['trustedAccount', 'repaymentPromised', 'urgentMedicine', OTHER],
  },
  creditAdjustment: {
    ...AT_THE_TILL,
    reasons: ['enteredWrongly', 'dataLoss', 'paidElsewhere', 'debtWrittenOff', OTHER],
  },
  supplierAdjustment: {
    requester: 'editStockItems',
    approver: 'editStockItems',
    reasons: ['openingBalance', 'correction', OTHER],
  },
  stockCount: { ...ON_STOCK, reasons: ['countDifference', OTHER] },
  stockAdjustment: { ...ON_STOCK, reasons: ['damaged', 'expired', 'lost', OTHER] },
  batchCorrection: { ...ON_STOCK, reasons: ['enteredWrongly', 'misreadPack', 'supplierCorrected', OTHER] },
} as const satisfies { readonly [K in ProtectedActionKind]: KindRules }

/** The kind of action, ".", and a reason for it. */
export type ReasonName = {
  [K in ProtectedActionKind]: `${K}.${(typeof PROTECTED_ACTIONS)[K]['reasons'][number]}`
}[ProtectedActionKind]

export const isProtectedActionKind = (value: unknown): value is ProtectedActionKind =>
  typeof value === 'string' && Object.hasOwn(PROTECTED_ACTIONS, value)

export const isReasonFor = (kind: ProtectedActionKind, value: unknown): value is string =>
  PROTECTED_ACTIONS[kind].reasons.some(reason => reason === value)
