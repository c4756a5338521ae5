/**
 * One sale as it stands on record, with how it was paid and whether it was voided since.
 */
import { asOfOneMoment } from '../../database/one-moment.ts'
import type { Db } from '../../database/tables.ts'
import { readStaffNames } from '../../people/staff-members.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { type PaymentMethod, readPayments } from '../payments/payments.ts'
import type { Buyer } from '../tax/tax.ts'
import { saleBuyer } from './buyers.ts'
import { findSale, type SaleLine } from './sales.ts'
import { readVoids, type VoidView } from './voids.ts'

export interface SaleView {
  saleId: string
  tillSessionId: string | null
  staffMemberId: string | null
  receiptNumber: string
  completedAt: number
  currency: string
  lines: SaleLine[]
  total: number
  payments: {
    paymentId: string
    method: PaymentMethod
    amount: number
    tendered: number
    change: number
    reference: string | null
    creditAccountId: string | null
  }[]
  buyerDetails: Buyer | null
  voided: VoidView | null
}

export const openSaleView = ({ db, scope }: { db: Db; scope: Scope }) => ({
  queries: {
    sale: async ({ saleId }: { saleId: string }): Promise<SaleView> =>
      asOfOneMoment(db, async db => {
        const sale = await findSale(db, scope.pharmacyId, saleId)
        const payments = await readPayments(db, sale.id)
        const voids = await readVoids(db, [sale.id], await readStaffNames(db, scope.businessId))
        return {
          saleId: sale.id,
          tillSessionId: sale.till_session_id,
          staffMemberId: sale.staff_member_id,
          receiptNumber: sale.receipt_number,
          completedAt: sale.completed_at,
          currency: sale.currency,
          lines: sale.lines,
          total: sale.total,
          payments: payments.map(({ id, method, amount, tendered, change, reference, credit_account_id }) => ({
            paymentId: id,
            method,
            amount,
            tendered,
            change,
            reference,
            creditAccountId: credit_account_id,
          })),
          buyerDetails: saleBuyer(sale, payments),
          voided: voids.get(sale.id) ?? null,
        }
      }),
  },
})
