/**
 * The reference of a MoMo payment is the transaction id from the customer's SMS. Who sells may take the payment without
 * it and add it later; a till that closes without some lists them once.
 *
 * Of references added to one payment on PCs apart, the earliest by position stands, and all of them are kept.
 */
import { bigint, index, integer, orNull, table, text } from '../database/table.ts'
import { refuse } from '../vocabulary/refusal.ts'

/** The reference that stands for a payment: the earliest added by position. */
export const momoReferences = table(
  'momo_references',
  { payment_id: text, reference: text, added_by: text, position: text },
  ['payment_id'],
)

/** Every reference that was added, also those that came second. */
export const momoReferenceAdditions = table(
  'momo_reference_additions',
  {
    entry_id: text,
    payment_id: text,
    reference: text,
    added_by: text,
    at: bigint,
    device_id: text,
    position: text,
    /** The till close's exception that it answers. */
    exception_entry_id: orNull(text),
  },
  ['entry_id'],
  { indexes: [index('momo_reference_additions_payment', ['payment_id', 'position'])] },
)

/** The payments that still lacked their reference when a till was closed. */
export const momoClosePayments = table(
  'momo_close_payments',
  {
    exception_entry_id: text,
    payment_id: text,
    sale_id: text,
    receipt_number: text,
    amount: bigint,
    /** Its place in the close's list. */
    place: integer,
  },
  ['exception_entry_id', 'payment_id'],
  { indexes: [index('momo_close_payments_payment', ['payment_id'])] },
)

const MOMO_REFERENCE_MAX = 64

export const requiredReference = (value: unknown): string => {
  const reference = typeof value === 'string' ? value.trim() : ''
  return reference !== '' && reference.length <= MOMO_REFERENCE_MAX
    ? reference
    : refuse(
        'invalidMomoReference',
        "A MoMo Reference is the transaction ID from the customer's SMS, up to 64 characters.",
      )
}

/** None when it is missing or blank. */
export const optionalReference = (value: unknown): string | null =>
  value === undefined || value === null || (typeof value === 'string' && value.trim() === '')
    ? null
    : requiredReference(value)
