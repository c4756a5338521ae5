/**
 * The reference of a MoMo payment is the transaction id from the customer's SMS. Who sells may take the payment without
 * it and add it later; a till that closes without some lists them once.
 *
 * Of references added to one payment on PCs apart, the earliest by position stands, and all of them are kept.
 */
import { sql } from 'kysely'
import { prepared } from '../../database/prepared.ts'
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import { earliestStands } from '../../database/standing.ts'
import { bigint, index, integer, orNull, type Row, table, text } from '../../database/table.ts'
import type { Db } from '../../database/tables.ts'
import type { WriteAs } from '../../people/actor.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, isText, isWhole, listOf, maybe, orNone } from '../../projections/payload-fields.ts'
import { isSum } from '../../vocabulary/ceilings.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { MOMO_REFERENCE_MAX } from '../sales/sale-texts.ts'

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

const requiredReference = (value: unknown): string => {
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

export interface MomoReferenceAdded {
  paymentId: string
  saleId: string
  reference: string
  by: string
  /** Of the till close that listed the payment. */
  exceptionEntryId?: string | null
}

/** Written by the close of a till, for what was still missing then. */
export interface MomoReferencesMissing {
  tillSessionId: string
  openedBy: string
  by: string
  payments: { paymentId: string; saleId: string; receiptNumber: string; amount: number }[]
  /** Their sum. */
  amount: number
}

export interface MomoReferencesDeps {
  scope: Scope
  writeAs: WriteAs
}

export const openMomoReferences = ({ scope, writeAs }: MomoReferencesDeps) => ({
  commands: {
    /** Also for a sale that was voided since, and for a till that is closed. */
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
        const listed = await closeListing.first(trx, { payment: paymentId })
        const exceptionEntryId = listed?.exception_entry_id ?? null
        const by = staff.staffMemberId
        await add('momoReferenceAdded', { paymentId, saleId: payment.sale_id, reference, by, exceptionEntryId })
      })
      return {}
    },
  },
})

/** With the reference given at the sale, or else the one that was added. */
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

const closeListing = prepared((db, p: { payment: string }) =>
  db
    .selectFrom('momo_close_payments')
    .select('exception_entry_id')
    .where('payment_id', '=', p.payment)
    .orderBy('exception_entry_id')
    .limit(sql.lit(1)),
)

const setReference = earliestStands(momoReferences, 'position')

const insertAddition = prepared((db, row: Row<typeof momoReferenceAdditions>) =>
  db.insertInto('momo_reference_additions').values(row),
)

const insertListed = prepared((db, row: Row<typeof momoClosePayments>) =>
  db.insertInto('momo_close_payments').values(row),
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

  momoReferencesMissing: entryType<MomoReferencesMissing>({
    version: 1,
    carries: fields<MomoReferencesMissing>({
      tillSessionId: isText,
      openedBy: isText,
      by: isText,
      payments: listOf(
        fields<MomoReferencesMissing['payments'][number]>({
          paymentId: isText,
          saleId: isText,
          receiptNumber: isText,
          amount: isSum,
        }),
      ),
      amount: isWhole,
    }),
    needs: null,
    exception: ({ payload: { openedBy, by, payments, amount } }) => ({
      kind: 'momoReferencesMissing',
      staffMemberId: openedBy,
      by,
      amount,
      count: payments.length,
    }),
    activity: ({ by, openedBy, amount }) => ({ activityType: 'till', staffMemberId: by, about: openedBy, amount }),
    apply: async (trx, { id, payload: { payments } }) => {
      for (const [place, { paymentId, saleId, receiptNumber, amount }] of payments.entries()) {
        await insertListed(trx, {
          exception_entry_id: id,
          payment_id: paymentId,
          sale_id: saleId,
          receipt_number: receiptNumber,
          amount,
          place,
        })
      }
    },
  }),
}

export interface MomoPaymentMissing {
  paymentId: string
  saleId: string
  receiptNumber: string
  completedAt: number
  amount: number
  /** Who sold. */
  staffName: string | null
}

const missingIn = prepared((db, p: { till: string }) =>
  db
    .selectFrom('sales')
    .innerJoin('sale_payments as payment', 'payment.sale_id', 'sales.id')
    .leftJoin('momo_references as added', 'added.payment_id', 'payment.id')
    .leftJoin('sale_voids', 'sale_voids.sale_id', 'sales.id')
    .leftJoin('staff_members as seller', 'seller.id', 'sales.staff_member_id')
    .select([
      'payment.id as paymentId',
      'sales.id as saleId',
      'sales.receipt_number as receiptNumber',
      'sales.completed_at as completedAt',
      'payment.amount',
      'seller.name as staffName',
    ])
    .where('sales.till_session_id', '=', p.till)
    .where('payment.method', '=', 'momo')
    .where('payment.reference', 'is', null)
    .where('added.reference', 'is', null)
    .where('sale_voids.void_id', 'is', null)
    .orderBy('sales.completed_at')
    .orderBy('sales.receipt_number')
    .orderBy('payment.id'),
)

/** The MoMo payments of a till that still lack their reference. Of a voided sale none is asked for. */
export const readMomoPaymentsMissingReference = (db: Db, tillSessionId: string): Promise<MomoPaymentMissing[]> =>
  missingIn(db, { till: tillSessionId })

const lateReferences = preparedForTexts((db, _: object, ids) =>
  db
    .selectFrom('momo_reference_additions as added')
    .innerJoin('momo_close_payments as listed', 'listed.payment_id', 'added.payment_id')
    .innerJoin('exceptions', 'exceptions.entry_id', 'listed.exception_entry_id')
    .select(({ fn }) => ['added.entry_id', fn.min('exceptions.entry_id').as('exception_id')])
    .where('added.entry_id', 'in', ids)
    .where(({ eb, or }) =>
      or([
        eb('added.exception_entry_id', '=', eb.ref('exceptions.entry_id')),
        eb('added.position', '>', eb.ref('exceptions.position')),
      ]),
    )
    .groupBy('added.entry_id'),
)

/** Of the references added, by their entries, those that a till was closed without: the exception of one such close. */
export const readLateReferences = async (db: Db, entryIds: readonly string[]): Promise<Map<string, string>> =>
  new Map((await lateReferences(db, {}, entryIds)).map(row => [row.entry_id, row.exception_id]))

export interface ClosePayment {
  paymentId: string
  saleId: string
  receiptNumber: string
  amount: number
  references: {
    entryId: string
    reference: string
    by: string
    byName: string | null
    at: number
    deviceId: string
    /** Whether it came only after the till was closed without it. */
    afterClose: boolean
  }[]
}

const listedOf = preparedForTexts((db, _: object, ids) =>
  db
    .selectFrom('momo_close_payments as listed')
    .innerJoin('exceptions', 'exceptions.entry_id', 'listed.exception_entry_id')
    .leftJoin('momo_reference_additions as added', 'added.payment_id', 'listed.payment_id')
    .leftJoin('staff_members as adder', 'adder.id', 'added.added_by')
    .selectAll('listed')
    .select(['exceptions.position as closed_at', 'added.entry_id', 'added.reference', 'added.added_by', 'added.at'])
    .select(['added.device_id', 'added.position', 'added.exception_entry_id as answers', 'adder.name'])
    .where('listed.exception_entry_id', 'in', ids)
    .orderBy('listed.exception_entry_id')
    .orderBy('listed.place')
    .orderBy('added.position'),
)

/** What closes of tills listed as missing, by the id of the close's exception, with the references that came since. */
export const readCloseMomoPayments = async (
  db: Db,
  exceptionIds: readonly string[],
): Promise<Map<string, ClosePayment[]>> => {
  const closes = new Map<string, ClosePayment[]>()
  if (exceptionIds.length === 0) return closes
  for (const row of await listedOf(db, {}, exceptionIds)) {
    const { exception_entry_id: exceptionId, payment_id: paymentId } = row
    const payments = closes.get(exceptionId) ?? []
    closes.set(exceptionId, payments)
    let payment = payments.at(-1)
    if (payment?.paymentId !== paymentId) {
      payment = {
        paymentId,
        saleId: row.sale_id,
        receiptNumber: row.receipt_number,
        amount: row.amount,
        references: [],
      }
      payments.push(payment)
    }
    if (row.entry_id === null) continue
    payment.references.push({
      entryId: row.entry_id,
      reference: row.reference!,
      by: row.added_by!,
      byName: row.name,
      at: row.at!,
      deviceId: row.device_id!,
      afterClose: row.answers === exceptionId || row.position! > row.closed_at,
    })
  }
  return closes
}
