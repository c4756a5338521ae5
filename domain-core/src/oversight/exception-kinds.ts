/**
 * The kinds of exceptions, which owners and managers should look at, in the order in which they are shown. Each entry type says
 * itself which exception it raises; rules that weigh several entries raise theirs under ids of their own.
 */
export const EXCEPTION_LIST = {
  money: [
    'void',
    'return',
    'repaidCreditInCash',
    'priceChange',
    'cashPayout',
    'overCreditLimit',
    'creditOvershoot',
    'returnMismatch',
    'taxMismatch',
    'supplierBalanceCorrection',
    'tillVariance',
    'tillClosedTwice',
    'momoReferencesMissing',
  ],
  stock: [
    'stockAdjustment',
    'missingStock',
    'batchCorrection',
    'expiryCheckDifference',
    'lateSyncCorrection',
    'catalogueChange',
  ],
  medicines: ['noPharmacistOnDuty', 'noPrescriptionDay', 'dispensing', 'precursorSale'],
  staff: ['staffChange', 'roleChange', 'pinReset', 'repeatedLockouts', 'actionAfterRemoval'],
  devices: [
    'clockRollback',
    'clockDrift',
    'deviceUnseen',
    'unsentEntries',
    'dataLoss',
    'afterRetirement',
    'chainSplit',
    'lostChange',
    'mergeProblem',
    'newerVersion',
    'unprojectable',
    'clockSkew',
  ],
} as const

export type ExceptionCategory = keyof typeof EXCEPTION_LIST
export type ExceptionKind = (typeof EXCEPTION_LIST)[ExceptionCategory][number]

export const EXCEPTION_CATEGORIES = Object.keys(EXCEPTION_LIST) as ExceptionCategory[]

const categories = new Map<string, ExceptionCategory>(
  EXCEPTION_CATEGORIES.flatMap(category => EXCEPTION_LIST[category].map(kind => [kind, category] as const)),
)

export const isExceptionCategory = (value: unknown): value is ExceptionCategory =>
  typeof value === 'string' && Object.hasOwn(EXCEPTION_LIST, value)

export const isExceptionKind = (value: unknown): value is ExceptionKind =>
  typeof value === 'string' && categories.has(value)

export const categoryOf = (kind: string): ExceptionCategory => {
  const category = categories.get(kind)
  if (!category) throw new Error(`Unknown Exception kind ${kind}.`)
  return category
}

/** The facts of one exception; what is left out is not known or does not apply. */
export interface ExceptionFacts {
  kind: ExceptionKind
  /** The person whom it is about: for an approved action the one who asked. */
  staffMemberId?: string | null
  /** The person who approved or did it. */
  by?: string | null
  /** Minor units, signed. */
  amount?: number | null
  percent?: number | null
  receiptNumber?: string | null
  count?: number | null
  /** What it is about, in words. */
  subject?: string | null
  stockItemId?: string | null
  productId?: string | null
  saleId?: string | null
  reason?: string | null
  note?: string | null
  batchNumber?: string | null
  /** Exceptions with the same key tell of one thing: only the first is kept. */
  spanKey?: string | null
  /** A short code; what it means depends on the kind. */
  detail?: string | null
}
