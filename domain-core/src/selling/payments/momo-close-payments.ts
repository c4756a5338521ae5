/**
 * A till may close while MoMo payments still lack their reference. The close raises an exception that lists them, and also
 * shows the references that were added after it.
 */
import { type SqlBool, sql } from 'kysely'
import { prepared } from '../../database/prepared.ts'
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import { bigint, index, integer, type Row, table, text } from '../../database/table.ts'
import type { Db } from '../../database/tables.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, isText, isWhole, listOf } from '../../projections/payload-fields.ts'
import { isSum } from '../../vocabulary/ceilings.ts'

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

/** Recorded by the close of a till, with the payments that still lacked their reference. */
export interface MomoReferencesMissing {
  tillSessionId: string
  openedBy: string
  by: string
  payments: { paymentId: string; saleId: string; receiptNumber: string; amount: number }[]
  /** The sum of the payments. */
  amount: number
}

const insertListed = prepared((db, row: Row<typeof momoClosePayments>) =>
  db.insertInto('momo_close_payments').values(row),
)

export const momoCloseEntries = {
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
  /** The seller. */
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

/** The MoMo payments of a till that still lack their reference, without those of voided sales. */
export const readMomoPaymentsMissingReference = (db: Db, tillSessionId: string): Promise<MomoPaymentMissing[]> =>
  missingIn(db, { till: tillSessionId })

const closeWithout = prepared((db, p: { payment: string }) =>
  db
    .selectFrom('momo_close_payments')
    .select('exception_entry_id')
    .where('payment_id', '=', p.payment)
    .orderBy('exception_entry_id')
    .limit(sql.lit(1)),
)

/** The exception of the till close that listed the payment as missing its reference; null when there is none. */
export const readCloseWithout = async (db: Db, paymentId: string): Promise<string | null> =>
  (await closeWithout.first(db, { payment: paymentId }))?.exception_entry_id ?? null

/** Every reference that was added to a payment which a close listed, with the exception of that close. */
const addedToListed = (db: Db) =>
  db
    .selectFrom('momo_close_payments as listed')
    .innerJoin('exceptions as close', 'close.entry_id', 'listed.exception_entry_id')
    .innerJoin('momo_reference_additions as added', 'added.payment_id', 'listed.payment_id')

/** The reference came after the close: its entry names the close's exception, or has a later position. */
const CAME_AFTER_CLOSE = sql<SqlBool>`(added.exception_entry_id = close.entry_id or added.position > close.position)`

const lateReferences = preparedForTexts((db, _: object, ids) =>
  addedToListed(db)
    .select(({ fn }) => ['added.entry_id', fn.min('close.entry_id').as('exception_id')])
    .where('added.entry_id', 'in', ids)
    .where(CAME_AFTER_CLOSE)
    .groupBy('added.entry_id'),
)

/** For each of the entries that added a reference after a till was closed without it: the exception of one such close. */
export const readLateReferences = async (db: Db, entryIds: readonly string[]): Promise<Map<string, string>> =>
  new Map((await lateReferences(db, {}, entryIds)).map(row => [row.entry_id, row.exception_id]))

export interface ClosePayment {
  paymentId: string
  saleId: string
  receiptNumber: string
  amount: number
  references: AddedReference[]
}

export interface AddedReference {
  entryId: string
  reference: string
  by: string
  byName: string | null
  at: number
  deviceId: string
  /** Whether it came only after the till was closed without it. */
  afterClose: boolean
}

const listedBy = preparedForTexts((db, _: object, ids) =>
  db
    .selectFrom('momo_close_payments as listed')
    .innerJoin('exceptions as close', 'close.entry_id', 'listed.exception_entry_id')
    .selectAll('listed')
    .where('listed.exception_entry_id', 'in', ids)
    .orderBy('listed.place'),
)

const addedSince = preparedForTexts((db, _: object, ids) =>
  addedToListed(db)
    .leftJoin('staff_members as adder', 'adder.id', 'added.added_by')
    .select(['listed.exception_entry_id', 'added.payment_id', 'added.entry_id', 'added.reference', 'added.added_by'])
    .select(['adder.name', 'added.at', 'added.device_id'])
    .select(sql<number>`case when ${CAME_AFTER_CLOSE} then 1 else 0 end`.as('after_close'))
    .where('listed.exception_entry_id', 'in', ids)
    .orderBy('added.position'),
)

/**
 * The payments that till closes listed as missing their reference, with every reference that was added to them. The keys are
 * the ids of the closes' exceptions.
 */
export const readCloseMomoPayments = async (
  db: Db,
  exceptionIds: readonly string[],
): Promise<Map<string, ClosePayment[]>> => {
  if (exceptionIds.length === 0) return new Map()
  const keyOf = (row: { exception_entry_id: string; payment_id: string }) =>
    `${row.exception_entry_id} ${row.payment_id}`
  const added = Map.groupBy(await addedSince(db, {}, exceptionIds), keyOf)
  const closes = Map.groupBy(await listedBy(db, {}, exceptionIds), row => row.exception_entry_id)
  const paymentOf = (listed: Row<typeof momoClosePayments>): ClosePayment => ({
    paymentId: listed.payment_id,
    saleId: listed.sale_id,
    receiptNumber: listed.receipt_number,
    amount: listed.amount,
    references: (added.get(keyOf(listed)) ?? []).map(row => ({
      entryId: row.entry_id,
      reference: row.reference,
      by: row.added_by,
      byName: row.name,
      at: row.at,
      deviceId: row.device_id,
      afterClose: row.after_close === 1,
    })),
  })
  return new Map([...closes].map(([id, listed]) => [id, listed.map(paymentOf)]))
}
