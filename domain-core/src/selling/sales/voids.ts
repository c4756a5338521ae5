/**
 * A void takes a whole sale back while the till that it was made in is still open. Its stock goes back to the batches that it
 * came from, and what was bought on credit comes off the customer's account. The sale and its receipt number stay on record.
 *
 * A sale is voided once. Of voids made on PCs apart the earliest by position stands, and the others leave no trace in stock
 * and balances. A void's entry names all that it undoes, since it may come to a PC before the sale.
 */
import { markSaleVoided } from '../../analytics/sale-facts.ts'
import { takeOutVoidedSale } from '../../catalogue/tile-sales.ts'
import { prepared } from '../../database/prepared.ts'
import { preparedForTexts } from '../../database/prepared-for-texts.ts'
import { put } from '../../database/standing.ts'
import { bigint, index, table, text } from '../../database/table.ts'
import type { Db, Transaction } from '../../database/tables.ts'
import type { Actor, WriteAs } from '../../people/actor.ts'
import { entryType } from '../../projections/entry-type.ts'
import { fields, isText, listOf, maybe, orNone } from '../../projections/payload-fields.ts'
import { recordMovement, takeBackMovements } from '../../stock/stock-movements.ts'
import { isSum } from '../../vocabulary/ceilings.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import {
  type Approval,
  type ApprovalView,
  approvalFacts,
  approvalLine,
  approvalView,
  type HeldApprovals,
  isApproval,
} from '../approvals/approval.ts'
import type { CheckAction } from '../approvals/protected-actions.ts'
import { addMovement, takeBackVoid } from '../credit/credit-movements.ts'
import { isPaymentMethod, type PaymentMethod } from '../payments/payments.ts'
import { tillSessionForSale } from '../tills/tills.ts'
import type { SaleLine } from './sales.ts'

export const saleVoids = table(
  'sale_voids',
  { sale_id: text, void_id: text, voided_at: bigint, approval: text, entry_id: text, position: text },
  ['sale_id'],
  { indexes: [index('sale_voids_voided_at', ['voided_at'])] },
)

export interface SaleVoided {
  voidId: string
  saleId: string
  tillSessionId: string
  receiptNumber: string
  total: number
  /** What each line had taken out of stock, in the order of the lines. */
  stock: { stockItemId: string; batchId: string | null; baseUnitQuantity: number }[]
  /** Early voids lack the account. */
  payments: { paymentId: string; method: PaymentMethod; amount: number; creditAccountId?: string | null }[]
  approval: Approval
}

/** A void as lists show it. */
export interface VoidView {
  voidId: string
  at: number
  approval: ApprovalView
}

export interface VoidsDeps {
  device: { id: string; pharmacyId: string }
  ids: { next(): string }
  writeAs: WriteAs
  approvals: HeldApprovals
}

export const openVoids = ({ device, ids, writeAs, approvals }: VoidsDeps) => {
  const { pharmacyId, id: deviceId } = device

  const voidableSale = async (trx: Transaction, actor: Actor, asked: unknown) => {
    const sale = typeof asked === 'string' ? await saleOf.first(trx, { pharmacyId, id: asked }) : undefined
    if (!sale) return refuse('unknownSale', `No Sale ${asked}.`)
    const { id: saleId, receipt_number: receiptNumber, total } = sale
    if (await voidOf.first(trx, { saleId })) {
      refuse('saleAlreadyVoided', `Sale ${receiptNumber} is already Voided.`)
    }
    if (await returnOf.first(trx, { saleId })) {
      refuse('saleReturned', `Sale ${receiptNumber} has a Return, so it can't be Voided.`)
    }
    const { tillSessionId } = await tillSessionForSale(trx, { pharmacyId, deviceId }, actor)
    if (sale.till_session_id !== tillSessionId) {
      refuse(
        'saleNotInOpenTill',
        `Sale ${receiptNumber} isn't in the Till Session open on this PC, so it can't be Voided.`,
      )
    }
    return { saleId, tillSessionId, receiptNumber, total, lines: JSON.parse(sale.lines) as SaleLine[] }
  }

  return {
    checkVoid: (async (trx, { saleId }, { requester }) => ({
      kind: 'void',
      saleId: (await voidableSale(trx, requester, saleId)).saleId,
    })) satisfies CheckAction<'void'>,

    commands: {
      voidSale: async (asked: { saleId: string; approvalId: string }) => {
        const voidId = ids.next()
        return approvals.spending(takeApproval =>
          writeAs('sell', async (trx, add, actor) => {
            const { lines, ...sale } = await voidableSale(trx, actor, asked.saleId)
            const { saleId, receiptNumber } = sale
            const approval = takeApproval(asked.approvalId, { kind: 'void', saleId })
            const payments = await paymentsOf(trx, { saleId })
            const stock = lines.map(({ stockItemId, batchId, baseUnitQuantity }) => ({
              stockItemId,
              batchId,
              baseUnitQuantity,
            }))
            await add('saleVoided', { voidId, ...sale, stock, payments, approval })
            const paidBy = (method: PaymentMethod) =>
              payments.reduce((sum, payment) => sum + (payment.method === method ? payment.amount : 0), 0)
            return { voidId, receiptNumber, cashRefunded: paidBy('cash'), creditReversed: paidBy('credit') }
          }),
        )
      },
    },
  }
}

const saleOf = prepared((db, p: { pharmacyId: string; id: string }) =>
  db
    .selectFrom('sales')
    .select(['id', 'till_session_id', 'receipt_number', 'total', 'lines'])
    .where('id', '=', p.id)
    .where('pharmacy_id', '=', p.pharmacyId),
)

const voidOf = prepared((db, p: { saleId: string }) =>
  db.selectFrom('sale_voids').select(['void_id', 'entry_id', 'position']).where('sale_id', '=', p.saleId),
)

const returnOf = prepared((db, p: { saleId: string }) =>
  db.selectFrom('sale_returns').select('id').where('sale_id', '=', p.saleId),
)

const paymentsOf = prepared((db, p: { saleId: string }) =>
  db
    .selectFrom('sale_payments')
    .select(['id as paymentId', 'method', 'amount', 'credit_account_id as creditAccountId'])
    .where('sale_id', '=', p.saleId)
    .orderBy('position')
    .$narrowType<{ method: PaymentMethod }>(),
)

export const voidEntries = {
  saleVoided: entryType<SaleVoided>({
    version: 2,
    carries: fields<SaleVoided>({
      voidId: isText,
      saleId: isText,
      tillSessionId: isText,
      receiptNumber: isText,
      total: isSum,
      stock: listOf(
        fields<SaleVoided['stock'][number]>({ stockItemId: isText, batchId: orNone(isText), baseUnitQuantity: isSum }),
      ),
      payments: listOf(
        fields<SaleVoided['payments'][number]>({
          paymentId: isText,
          method: isPaymentMethod,
          amount: isSum,
          creditAccountId: maybe(orNone(isText)),
        }),
      ),
      approval: isApproval,
    }),
    needs: 'sell',
    exception: ({ payload: { approval, total, receiptNumber } }) => ({
      kind: 'void',
      ...approvalFacts(approval),
      amount: total,
      receiptNumber,
    }),
    activity: ({ approval, receiptNumber, total }) => ({
      activityType: 'void',
      ...approvalLine(approval),
      receiptNumber,
      amount: total,
    }),
    apply: async (trx, entry, position) => {
      const { id: entryId, correctedTime, payload } = entry
      const { voidId, saleId, receiptNumber, approval } = payload
      const standing = await voidOf.first(trx, { saleId })
      if (standing && standing.position <= position) return { stockItemIds: [] }
      const stockItemIds = standing ? await takeBackMovements(trx, standing.entry_id) : []
      if (standing) await takeBackVoid(trx, { saleId, voidId: standing.void_id }, position)

      await putVoid(trx, {
        sale_id: saleId,
        void_id: voidId,
        voided_at: correctedTime,
        approval: JSON.stringify(approval),
        entry_id: entryId,
        position,
      })
      await takeOutVoidedSale(trx, saleId, correctedTime)
      await markSaleVoided(trx, saleId, voidId, correctedTime)
      for (const [part, { stockItemId, batchId, baseUnitQuantity }] of payload.stock.entries()) {
        await recordMovement(trx, { entryId, part, position }, { stockItemId, batchId, baseUnits: baseUnitQuantity })
      }
      for (const { paymentId, amount, creditAccountId } of payload.payments) {
        if (!creditAccountId) continue
        const id = `${voidId}:${paymentId}`
        const asked = { receiptNumber, staffMemberId: approval.requestedBy, approval }
        await addMovement(trx, entry, position, {
          id,
          creditAccountId,
          kind: 'void',
          amount: -amount,
          saleId,
          ...asked,
        })
      }
      return { stockItemIds }
    },
  }),
}

const putVoid = put(saleVoids)

const voidsOf = preparedForTexts((db, _: object, ids) =>
  db.selectFrom('sale_voids').select(['sale_id', 'void_id', 'voided_at', 'approval']).where('sale_id', 'in', ids),
)

/** The voids that stand, by sale. */
export const readVoids = async (
  db: Db,
  saleIds: readonly string[],
  staffNames: ReadonlyMap<string, string>,
): Promise<Map<string, VoidView>> =>
  new Map(
    (await voidsOf(db, {}, saleIds)).map(row => [
      row.sale_id,
      { voidId: row.void_id, at: row.voided_at, approval: approvalView(JSON.parse(row.approval), staffNames) },
    ]),
  )
