/**
 * All that the receipt of a sale or a return says. It is put together anew each time: a reprint shows the pharmacy's
 * address of today, a MoMo reference that was added since, and that the sale was voided.
 */
import type { CountryPack } from '@corvessa/country-pack-ghana'
import { readStockItemNames } from '../../catalogue/stock-item-names.ts'
import { asOfOneMoment } from '../../database/one-moment.ts'
import { prepared } from '../../database/prepared.ts'
import type { Db } from '../../database/tables.ts'
import type { RequireActor } from '../../people/actor.ts'
import { readPharmacySettings } from '../../people/pharmacy-settings.ts'
import { readStaffNames } from '../../people/staff-members.ts'
import { calendarDateAt, timeOfDayAt } from '../../vocabulary/calendar.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { Scope } from '../../vocabulary/scope.ts'
import { type PaymentMethod, readPayments } from '../payments/payments.ts'
import { readBuyers, saleBuyer } from '../sales/buyers.ts'
import { findSale, type Sale } from '../sales/sales.ts'
import { isVoided } from '../sales/voided-sales.ts'
import { type ReceiptTax, returnReceiptTax, saleReceiptTax } from '../tax/receipt-tax.ts'
import type { Buyer } from '../tax/tax.ts'

export interface ReceiptDocument {
  kind: 'sale' | 'return'
  pharmacy: { name: string | null; address: string | null; phone: string | null }
  at: number
  /** In the pharmacy's time zone: a day as "2026-10-05", and hours and minutes. */
  date: string
  time: string
  currency: Pick<CountryPack['currency'], 'code' | 'minorUnitsPerMajorUnit'>
  number: string
  /** For a return: the receipt number of its sale. */
  saleReceiptNumber: string | null
  /** The seller, or the person who asked for the return. */
  staffName: string | null
  lines: ReceiptLine[]
  total: number
  /** For a return: what was refunded. */
  payments: ReceiptPayment[]
  buyerDetails: Buyer | null
  voided: boolean
  /** Null where no tax was charged. */
  tax: ReceiptTax | null
  notVatInvoice: boolean
}

export interface ReceiptLine {
  name: string
  packLevel: string
  quantity: number
  unitPrice: number
  lineTotal: number
  /** Only when the line sold at another price. */
  listPrice: number | null
}

export interface ReceiptPayment {
  method: PaymentMethod
  amount: number
  tendered: number
  change: number
  reference: string | null
  accountName: string | null
}

export interface ReceiptsDeps {
  db: Db
  scope: Scope
  countryPack: CountryPack
  requireActor: RequireActor
}

export const openReceipts = ({ db, scope, countryPack, requireActor }: ReceiptsDeps) => {
  const { pharmacyId } = scope
  const { code, minorUnitsPerMajorUnit } = countryPack.currency

  /** The head of every receipt: the pharmacy, the time and the person. */
  const headOf = async (db: Db, at: number, staffMemberId: string | null) => {
    const settings = await readPharmacySettings(db, pharmacyId)
    const staffNames = await readStaffNames(db, scope.businessId)
    return {
      pharmacy: {
        name: settings.pharmacyName,
        address: settings.pharmacyAddress,
        phone: settings.pharmacyPhone,
      },
      at,
      date: calendarDateAt(at, countryPack.timeZone),
      time: timeOfDayAt(at, countryPack.timeZone),
      currency: { code, minorUnitsPerMajorUnit },
      staffName: staffNames.get(staffMemberId ?? '') ?? null,
    }
  }

  const taxOf = (tax: ReceiptTax | null) => ({ tax, notVatInvoice: tax !== null && countryPack.tax.notTaxInvoice })

  const named = async <L extends { stockItemId: string }>(db: Db, lines: readonly L[]) => {
    const names = await readStockItemNames(
      db,
      scope,
      lines.map(({ stockItemId }) => stockItemId),
    )
    return lines.map(line => ({ ...line, name: names.get(line.stockItemId) ?? line.stockItemId }))
  }

  const receiptOfSale = async (db: Db, saleId: unknown): Promise<ReceiptDocument> => {
    const sale = await findSale(db, pharmacyId, saleId)
    const payments = await readPayments(db, sale.id)
    return {
      kind: 'sale',
      ...(await headOf(db, sale.completed_at, sale.staff_member_id)),
      number: sale.receipt_number,
      saleReceiptNumber: null,
      lines: (await named(db, sale.lines)).map(({ listPrice, priceChange, ...line }) => ({
        ...lineOf(line),
        listPrice: priceChange && listPrice,
      })),
      total: sale.total,
      payments: payments.map(({ method, amount, tendered, change, reference, buyer_name }) => ({
        method,
        amount,
        tendered,
        change,
        reference,
        accountName: buyer_name,
      })),
      buyerDetails: saleBuyer(sale, payments),
      voided: await isVoided(db, sale.id),
      ...taxOf(await saleReceiptTax(db, pharmacyId, sale.id, countryPack)),
    }
  }

  const receiptOfReturn = async (db: Db, returnId: unknown): Promise<ReceiptDocument> => {
    const made = typeof returnId === 'string' ? await returnOf.first(db, { pharmacyId, returnId }) : undefined
    if (!made) return refuse('unknownReturn', `No Return ${returnId}.`)
    const { credit_refund: onAccount, cash_refund: inCash, account_name: accountName } = made
    const lines: Omit<ReceiptLine & { stockItemId: string }, 'name' | 'listPrice'>[] = JSON.parse(made.lines)
    return {
      kind: 'return',
      ...(await headOf(db, made.returned_at, made.requested_by)),
      number: made.return_number,
      saleReceiptNumber: made.receipt_number,
      lines: (await named(db, lines)).map(line => ({ ...lineOf(line), listPrice: null })),
      total: made.total,
      payments: [
        ...(onAccount > 0 ? [refundOf('credit', onAccount, accountName)] : []),
        ...(inCash > 0 ? [refundOf('cash', inCash, null)] : []),
      ],
      buyerDetails: (await readBuyers(db, [made.sale_id])).get(made.sale_id) ?? null,
      voided: false,
      ...taxOf(await returnReceiptTax(db, pharmacyId, made.id, countryPack)),
    }
  }

  return {
    queries: {
      saleReceipt: async ({ saleId }: { saleId: string }) =>
        asOfOneMoment(db, async db => {
          await requireActor(db, 'sell')
          return receiptOfSale(db, saleId)
        }),

      returnReceipt: async ({ returnId }: { returnId: string }) =>
        asOfOneMoment(db, async db => {
          await requireActor(db, 'sell')
          return receiptOfReturn(db, returnId)
        }),
    },

    /** The receipt of the sale that an entry recorded. For a host that reads the activity log, whose rows name entries. */
    saleReceiptOfEntry: async (entryId: string): Promise<ReceiptDocument> =>
      asOfOneMoment(db, async db => {
        const entry = typeof entryId === 'string' ? await saleEntry.first(db, { pharmacyId, entryId }) : undefined
        if (!entry) return refuse('unknownSale', `No Sale in Entry ${entryId}.`)
        return receiptOfSale(db, (JSON.parse(entry.payload) as Sale).saleId)
      }),
  }
}

const lineOf = ({ name, packLevel, quantity, unitPrice, lineTotal }: Omit<ReceiptLine, 'listPrice'>) => ({
  name,
  packLevel,
  quantity,
  unitPrice,
  lineTotal,
})

const refundOf = (method: PaymentMethod, amount: number, accountName: string | null): ReceiptPayment => ({
  method,
  amount,
  tendered: amount,
  change: 0,
  reference: null,
  accountName,
})

const returnOf = prepared((db, p: { pharmacyId: string; returnId: string }) =>
  db
    .selectFrom('sale_returns')
    .leftJoin('credit_accounts as account', 'account.id', 'sale_returns.credit_account_id')
    .selectAll('sale_returns')
    .select('account.name as account_name')
    .where('sale_returns.id', '=', p.returnId)
    .where('sale_returns.pharmacy_id', '=', p.pharmacyId),
)

const saleEntry = prepared((db, p: { pharmacyId: string; entryId: string }) =>
  db
    .selectFrom('entries')
    .select('payload')
    .where('id', '=', p.entryId)
    .where('pharmacy_id', '=', p.pharmacyId)
    .where('type', '=', 'sale'),
)
