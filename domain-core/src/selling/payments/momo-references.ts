/**
 * The reference of a MoMo payment is the transaction id from the customer's SMS. The payment may be taken without it, and the
 * reference added later.
 *
 * Of references added to one payment on PCs apart, the earliest by position stands, and all of them are kept.
 */
import { prepared } from '../../database/prepared.ts'
import { earliestStands } from '../../database/standing.ts'
import { bigint, index, orNull, type Row, table, text } from '../../database/table.ts'
import type { WriteAs } from '../../people/actor.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, isText, maybe, orNone } from '../../projections/payload-fields.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { MOMO_REFERENCE_MAX } from '../sales/sale-texts.ts'
import { readCloseWithout } from './momo-close-payments.ts'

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
    /** The exception of the till close that listed the payment as missing its reference. */
    exception_entry_id: orNull(text),
  },
  ['entry_id'],
  { indexes: [index('momo_reference_additions_payment', ['payment_id', 'position'])] },
)

const requiredReference = (value: unknown): string => {
  const reference = typeof value === 'string' ? value.trim() : ''
  return reference !== '' && reference.length <= MOMO_REFERENCE_MAX
    ? reference
    : refuse(
        'invalidMomoReference',
        "A MoMo Reference is the transaction ID from the customer's SMS, up to 64 characters.",
      )
}

/** Null when it is missing or blank. */
export const optionalReference = (value: unknown): string | null =>
  value === undefined || value === null || (typeof value === 'string' && value.trim() === '')
    ? null
    : requiredReference(value)

export interface MomoReferenceAdded {
  paymentId: string
  saleId: string
  reference: string
  by: string
  /** The exception of the till close that listed the payment as missing its reference. */
  exceptionEntryId?: string | null
}

export interface MomoReferencesDeps {
  scope: Scope
  writeAs: WriteAs
}

export const openMomoReferences = ({ scope, writeAs }: MomoReferencesDeps) => ({
  commands: {
    /** Works for a sale that was voided since, and for a till that is closed, too. */
    addMomoReference: async ({ paymentId: asked, reference: given }: { paymentId: string; reference: string }) => {
      const reference = requiredReference(given)
      const paymentId = typeof asked === 'string' ? asked : ''
      await writeAs('sell', async (trx, add, { staff }) => {
        const payment = await paymentHere.first(trx, { id: paymentId, pharmacy: scope.pharmacyId })
        if (!payment) return refuse('unknownPayment', `No payment ${paymentId}.`)
        if (payment.method !== 'momo') refuse('notMomoPayment', 'Only a MoMo payment has a MoMo Reference.')
        if (payment.reference !== null) {
          refuse('momoReferenceAlreadyGiven', 'That MoMo payment already has its MoMo Reference.')
        }
        const exceptionEntryId = await readCloseWithout(trx, paymentId)
        const by = staff.staffMemberId
        await add('momoReferenceAdded', { paymentId, saleId: payment.sale_id, reference, by, exceptionEntryId })
      })
      return {}
    },
  },
})

/** A payment of this pharmacy, with the reference given at the sale, or else the one that was added. */
const paymentHere = prepared((db, p: { id: string; pharmacy: string }) =>
  db
    .selectFrom('sale_payments as payment')
    .innerJoin('sales', 'sales.id', 'payment.sale_id')
    .leftJoin('momo_references as added', 'added.payment_id', 'payment.id')
    .select(({ fn }) => [
      'payment.sale_id',
      'payment.method',
      fn.coalesce('payment.reference', 'added.reference').as('reference'),
    ])
    .where('payment.id', '=', p.id)
    .where('sales.pharmacy_id', '=', p.pharmacy),
)

const setReference = earliestStands(momoReferences, 'position')

const insertAddition = prepared((db, row: Row<typeof momoReferenceAdditions>) =>
  db.insertInto('momo_reference_additions').values(row),
)

export const momoReferenceEntries = {
  momoReferenceAdded: entryType<MomoReferenceAdded>({
    version: 2,
    carries: fields<MomoReferenceAdded>({
      paymentId: isText,
      saleId: isText,
      reference: isText,
      by: isText,
      exceptionEntryId: maybe(orNone(isText)),
    }),
    needs: 'sell',
    activity: ({ by, saleId, reference }) => ({ activityType: 'sale', staffMemberId: by, saleId, subject: reference }),
    apply: async (trx, { id, deviceId, correctedTime, payload }, position) => {
      const { paymentId, reference, by, exceptionEntryId = null } = payload
      const addition = { payment_id: paymentId, reference, added_by: by, position }
      await insertAddition(trx, {
        ...addition,
        entry_id: id,
        at: correctedTime,
        device_id: deviceId,
        exception_entry_id: exceptionEntryId,
      })
      await setReference(trx, addition)
    },
  }),
}
