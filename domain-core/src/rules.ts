/** What the page uses of this package, so that it calculates as the records do. Nothing here needs Node.js. */
export type * from './analytics/lists/questions.ts'
export { ASKED_COUNT_MAX, ASKED_WORD_MAX, askedWordOf } from './catalogue/asked-word.ts'
export { normalizeGtin } from './catalogue/gtin.ts'
export { productKindOf } from './catalogue/product-kind.ts'
export { calledAs, countedUnit, namesFirst, normalisedText, searchWords, standardWord } from './catalogue/words.ts'
export {
  DUTY_CONFIRM_AFTER_MS,
  dispensingNeeds,
  type MedicineAttributes,
  medicineAttributesOf,
  PATIENT_NAME_MAX,
  PATIENT_PHONE_MAX,
  PRESCRIBER_MAX,
  PRESCRIPTION_REFERENCE_MAX,
  REGISTRATION_NUMBER_MAX,
} from './medicines/medicine-rules.ts'
export { type Freshness, freshnessOf, type PcBehind, type PcSync } from './metrics/freshness.ts'
export {
  EXCEPTION_CATEGORIES,
  EXCEPTION_LIST,
  type ExceptionCategory,
  type ExceptionKind,
} from './oversight/exception-kinds.ts'
export { PC_NAME_MAX, pcNameOf, unsafeInName } from './oversight/pc-name-rules.ts'
export { isLockedOut } from './people/lockout.ts'
export { CREDIT_LIMIT_PERMISSION, PERMISSIONS, type Permission } from './people/permissions.ts'
export { isWeakPin } from './people/pins.ts'
export {
  PHARMACY_ADDRESS_MAX,
  PHARMACY_NAME_MAX,
  PHARMACY_PHONE_MAX,
  type SettingName,
} from './people/setting-values.ts'
export type { EntryTypeName } from './projections/entry-types.ts'
export type { ProtectedAction } from './selling/approvals/approval.ts'
export {
  isProtectedActionKind,
  isReasonFor,
  MAX_REASON_NOTE_LENGTH,
  needsNote,
  PROTECTED_ACTIONS,
  type ProtectedActionKind,
  type ReasonName,
} from './selling/approvals/protected-actions-list.ts'
export { CREDIT_ACCOUNT_NAME_MAX, CREDIT_ACCOUNT_PHONE_MAX } from './selling/credit/credit-account-rules.ts'
export type { PaymentMethod } from './selling/payments/payments.ts'
export type { Mismatch } from './selling/returns/mismatches.ts'
export { refundOf, repaidCreditInCash } from './selling/returns/refund.ts'
export { percentOf } from './selling/sales/percent.ts'
export type { RecordSale } from './selling/sales/sale-recording.ts'
export { buyerNameOf, isBlank, MOMO_REFERENCE_MAX, TIN_MAX, tinOf } from './selling/sales/sale-texts.ts'
export type { LineEntered } from './selling/sales/sales.ts'
export type { NewDelivery } from './stock/deliveries.ts'
export { cellText, rowNameKey } from './stock/opening-import/cell-text.ts'
export { IMPORT_COLUMNS, type ImportColumn } from './stock/opening-import/import-records.ts'
export { judgeRows, keepsOut, PRODUCT_FAULTS } from './stock/opening-import/row-faults.ts'
export { looseUnit, newPackName } from './stock/opening-import/row-packs.ts'
export type { NewPurchaseOrder } from './stock/orders/purchase-orders.ts'
export {
  PURCHASE_ORDER_NOTE_MAX,
  SUPPLIER_NAME_MAX,
  SUPPLIER_NOTES_MAX,
  SUPPLIER_PAYMENT_METHODS,
  SUPPLIER_PHONE_MAX,
  SUPPLIER_REFERENCE_MAX,
} from './stock/suppliers/supplier-rules.ts'
export {
  addCalendarDays,
  calendarDateAt,
  daysBetween,
  isCalendarDate,
  lastOfMonth,
  timeOfDayAt,
} from './vocabulary/calendar.ts'
/** The filters and the orders of the lists. */
export * from './vocabulary/lists.ts'
