/**
 * If the answer to a sale is lost and its form is sent again, the sale is on record, and is answered as it was. Stock, prices
 * and approvals may have changed since, and are not looked at again.
 */
import type { FindStockItem } from '../../catalogue/stock-items.ts'
import { prepared } from '../../database/prepared.ts'
import type { Transaction } from '../../database/tables.ts'
import type { DispensingRequest, DispensingSummary } from '../../medicines/dispensing-at-sale.ts'
import { isCounted } from '../../stock/counts/counted-stock-items.ts'
import { trimmedOrNull, type Unchecked } from '../../vocabulary/checks.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import { readCreditAccount } from '../credit/credit-accounts.ts'
import type { RequestedPayment } from '../payments/payment-checks.ts'
import { readPayments } from '../payments/payments.ts'
import type { Buyer } from '../tax/tax.ts'
import { saidOfLines } from './said-lines.ts'
import type { RecordSale } from './sale-recording.ts'
import { readSale } from './sales.ts'

export interface SaleAnswer {
  saleId: string
  receiptNumber: string
  total: number
  change: number
  /** Stock items of which more was sold than was on record. */
  oversold: string[]
  /** The credit account that the sale went on, with what it owes now. */
  creditAccount: { creditAccountId: string; name: string; tin: string | null; balance: number } | null
  dispensing: DispensingSummary | null
}

export const readSaleSentBefore = async (
  trx: Transaction,
  { pharmacyId, findStockItem }: { pharmacyId: string; findStockItem: FindStockItem },
  { saleId = '', lines, payments: asked, dispensing }: RecordSale,
  buyer: Buyer | null,
): Promise<SaleAnswer | null> => {
  const sale = await readSale(trx, pharmacyId, saleId)
  if (!sale) return null
  const payments = await readPayments(trx, saleId)
  const record = (await recordOf.first(trx, { saleId })) ?? null
  const isSame =
    JSON.stringify(saidOfLines(lines, SAID)) === JSON.stringify(saidOfLines(sale.lines, SAID)) &&
    sale.buyer_name === (buyer?.name ?? null) &&
    sale.buyer_tin === (buyer?.tin ?? null) &&
    Array.isArray(asked) &&
    asked.length === payments.length &&
    payments.every((payment, place) => isSamePayment(payment, Object(asked[place]))) &&
    isSameRecord(record, dispensing ?? null)
  // If the sale was voided or returned since, the person means to sell once more.
  if (!isSame || (await takenBack.first(trx, { saleId }))) {
    refuse('saleRecorded', `That is on record already as Sale ${sale.receipt_number}, or was until it was taken back.`)
  }

  const oversold: string[] = []
  for (const stockItemId of new Set(sale.lines.map(line => line.stockItemId))) {
    const { quantity } = await findStockItem(trx, stockItemId)
    if (quantity < 0 && (await isCounted(trx, stockItemId))) oversold.push(stockItemId)
  }
  const onCredit = payments.find(({ method }) => method === 'credit')
  const account = onCredit && (await readCreditAccount(trx, pharmacyId, onCredit.credit_account_id))
  return {
    saleId,
    receiptNumber: sale.receipt_number,
    total: sale.total,
    change: payments.reduce((sum, { change }) => sum + change, 0),
    oversold,
    creditAccount: account
      ? { creditAccountId: account.creditAccountId, name: account.name, tin: account.tin, balance: account.balance }
      : null,
    dispensing: record && {
      dispensingId: record.id,
      patientId: record.patient_id,
      patientName: record.patient_name,
      pharmacistName: record.pharmacist,
    },
  }
}

const SAID = ['stockItemId', 'packLevel', 'quantity']

type Payment = Awaited<ReturnType<typeof readPayments>>[number]

/** Compares a recorded payment with the form's. Amounts that the form leaves out were worked out when the sale was recorded. */
const isSamePayment = (made: Payment, asked: Unchecked<RequestedPayment>): boolean => {
  const { method, amount = made.amount, tendered = made.amount, reference, creditAccountId } = asked
  if (method !== made.method || amount !== made.amount) return false
  if (method === 'cash') return tendered === made.tendered
  if (method === 'credit') return creditAccountId === made.credit_account_id
  const said = typeof reference === 'string' ? trimmedOrNull(reference) : null
  return said === null || said === made.reference
}

type DispensingRecord = NonNullable<Awaited<ReturnType<typeof recordOf.first>>>

/** Answers whether both are for the same patient, on the same prescription. */
const isSameRecord = (made: DispensingRecord | null, asked: DispensingRequest | null): boolean => {
  if (!made || !asked) return made === asked
  const { patientId, newPatient, patientName, prescriber, prescriptionReference } = asked
  return (
    (patientId ? patientId === made.patient_id : asWritten(newPatient?.name ?? patientName) === made.patient_name) &&
    asWritten(prescriber) === made.prescriber &&
    asWritten(prescriptionReference) === made.reference
  )
}

const asWritten = (text: unknown): string | null =>
  typeof text === 'string' ? trimmedOrNull(text.replace(/\s+/g, ' ')) : null

const takenBack = prepared((db, p: { saleId: string }) =>
  db
    .selectFrom('sale_voids')
    .select('sale_id')
    .where('sale_id', '=', p.saleId)
    .union(db.selectFrom('sale_returns').select('sale_id').where('sale_id', '=', p.saleId)),
)

const recordOf = prepared((db, p: { saleId: string }) =>
  db
    .selectFrom('dispensings as record')
    .leftJoin('staff_members as person', 'person.id', 'record.pharmacist_id')
    .select(['record.id', 'record.patient_id', 'record.patient_name', 'record.prescriber', 'record.reference'])
    .select('person.name as pharmacist')
    .where('record.sale_id', '=', p.saleId),
)
