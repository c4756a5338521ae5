/**
 * Turns a paid basket into the record of a sale: priced, taxed, dispensed, numbered and signed, in one transaction.
 *
 * 1. A sale that is refused leaves nothing on record: it uses up no number, and its approvals and authorisations are there
 *    for the next try.
 * 2. A PC's receipts are numbered without gaps or repeats: each goes on from this PC's newest sale in the log.
 * 3. Once the sale is on record, nothing undoes it.
 */
import type { CountryPack, FiscalDocument } from '@corvessa/country-pack-ghana'
import type { FindStockItem } from '../../catalogue/stock-items.ts'
import type { Transaction } from '../../database/tables.ts'
import type { DeviceIdentity } from '../../log/append.ts'
import { newestOf } from '../../log/reads.ts'
import { formId } from '../../log/sent-again.ts'
import type { WriteEntriesWithIds } from '../../log/write-entries.ts'
import type { DispensingRequest, ForSale, openDispensing } from '../../medicines/dispensing-at-sale.ts'
import type { Actor, RequireActor } from '../../people/actor.ts'
import { entriesWithLinesLeft } from '../../projections/lines-later.ts'
import { isCounted } from '../../stock/counts/counted-stock-items.ts'
import { isSum } from '../../vocabulary/ceilings.ts'
import { refuse } from '../../vocabulary/refusal.ts'
import type { HeldApprovals, TakeApproval } from '../approvals/approval.ts'
import { type CheckedPayment, checkPayments, type RequestedPayment } from '../payments/payment-checks.ts'
import type { CreditCharge } from '../payments/payments.ts'
import { fiscalLines, runFiscalHook } from '../tax/fiscal.ts'
import type { Buyer } from '../tax/tax.ts'
import { lineTaxOf } from '../tax/tax-back-out.ts'
import { tillSessionForSale } from '../tills/tills.ts'
import { checkBuyer } from './buyers.ts'
import { openSalePicking, priceLines, type RequestedLine, refuseTooMuch } from './sale-lines.ts'
import { readSaleSentBefore, type SaleAnswer } from './sale-sent-again.ts'
import type { Sale, SaleLine } from './sales.ts'

/** Puts the credit part of a sale on its account, or refuses it. */
export type ChargeSale = (
  trx: Transaction,
  seller: Actor,
  charge: { creditAccountId: string; overLimitApprovalId: string | null; amount: number },
  takeApproval: TakeApproval,
) => Promise<CreditCharge>

export interface RecordSale {
  /** Made with the basket: sent again under the same id, it is sold once. */
  saleId?: string
  lines: RequestedLine[]
  payments: RequestedPayment[]
  dispensing?: DispensingRequest | null
  buyer?: { name: string; tin?: string | null } | null
}

export interface SaleRecordingDeps {
  device: DeviceIdentity
  clock: { correctedNow(): number }
  ids: { next(): string }
  countryPack: CountryPack
  today: () => string
  writeEntriesWithIds: WriteEntriesWithIds
  requireActor: RequireActor
  approvals: HeldApprovals
  findStockItem: FindStockItem
  duringSale: ReturnType<typeof openDispensing>['duringSale']
  chargeSale: ChargeSale
  chargedNow: (trx: Transaction, now: number) => Promise<boolean>
}

const newestSale = newestOf<Sale>('sale')

/** The PC's letters and at least six digits. */
const formatReceiptNumber = (prefix: string, sequence: number): string =>
  `${prefix}-${String(sequence).padStart(6, '0')}`

export const openSaleRecording = (deps: SaleRecordingDeps) => {
  const { device, clock, ids, countryPack, today, writeEntriesWithIds, requireActor, approvals } = deps
  const { findStockItem, duringSale, chargeSale, chargedNow } = deps
  const { pharmacyId } = device
  const here = { pharmacyId, deviceId: device.id }
  const { currency, version: countryPackVersion } = countryPack

  const record = (sale: RecordSale, buyer: Buyer | null, takeApproval: TakeApproval, forSale: ForSale) =>
    writeEntriesWithIds(async (trx, add) => {
      const saleId = formId(sale.saleId, ids)
      const seller = await requireActor(trx, 'sell')
      const before = sale.saleId && (await readSaleSentBefore(trx, { pharmacyId, findStockItem }, sale, buyer))
      if (before) return { answer: before, document: null }
      const by = seller.staff.staffMemberId
      const { tillSessionId } = await tillSessionForSale(trx, here, seller)

      const picking = openSalePicking(today())
      const priced = await priceLines(trx, sale.lines, { findStockItem, takeApproval, picking })
      const medicines = await forSale(
        trx,
        seller,
        // Names and marks are the product's, quantities the line's.
        priced.map(({ line, product }) => ({ ...product, ...line })),
        sale.dispensing,
      )
      const lines = priced.map(
        ({ line, product }, place): SaleLine => ({
          ...line,
          medicine: medicines.lines[place] ?? null,
          tax: lineTaxOf(line.lineTotal, product.taxCategory, countryPack),
        }),
      )
      const counted = new Set<string>()
      for (const stockItemId of new Set(lines.map(line => line.stockItemId))) {
        if (await isCounted(trx, stockItemId)) counted.add(stockItemId)
      }
      const total = lines.reduce((sum, { lineTotal }) => sum + lineTotal, 0)
      if (!isSum(total)) refuseTooMuch()
      const payments = checkPayments(sale.payments, total)

      const receiptSequence = ((await newestSale(trx, device.id))?.receiptSequence ?? 0) + 1
      const receiptNumber = formatReceiptNumber(device.receiptPrefix, receiptSequence)
      const entryId = await add('sale', {
        saleId,
        tillSessionId,
        staffMemberId: by,
        receiptSequence,
        receiptNumber,
        currency: currency.code,
        countryPackVersion,
        lines,
        total,
        pharmacistOnDuty: medicines.pharmacistOnDuty,
        stretchId: medicines.stretchId,
        buyer,
      })
      const dispensing = await medicines.write(add, { saleId, receiptNumber })
      const missing = picking.belowZero().filter(({ stockItemId }) => counted.has(stockItemId))
      // While lines of a count are still to be applied, nobody can tell whether the stock is missing. If it is, it is flagged
      // then.
      const isKnown = missing.length > 0 && (await entriesWithLinesLeft(trx)).length === 0
      for (const { stockItemId, quantity } of isKnown ? missing : []) {
        await add('missingStock', { stockItemId, quantity, saleId, receiptNumber, by })
      }
      let charged: CreditCharge | null = null
      let onAccount = 0
      for (const { method, amount, tendered, change, reference, credit: asked } of payments) {
        const credit = asked && (await chargeSale(trx, seller, { ...asked, amount }, takeApproval))
        if (credit) {
          charged = credit
          onAccount = credit.balanceBefore + amount
        }
        const paymentId = ids.next()
        await add('salePayment', { paymentId, saleId, method, amount, tendered, change, reference, credit })
      }
      const at = clock.correctedNow()
      const document: FiscalDocument = {
        kind: 'sale',
        taxed: await chargedNow(trx, at),
        buyer: buyer ?? (charged && { name: charged.name, tin: charged.tin }),
        id: saleId,
        entryId,
        number: receiptNumber,
        saleReceiptNumber: null,
        at,
        currency: currency.code,
        total,
        lines: fiscalLines(lines),
      }
      const answer: SaleAnswer = {
        saleId,
        receiptNumber,
        total,
        change: changeOf(payments),
        oversold: picking.oversold().filter(stockItemId => counted.has(stockItemId)),
        creditAccount: charged && {
          creditAccountId: charged.creditAccountId,
          name: charged.name,
          tin: charged.tin,
          balance: onAccount,
        },
        dispensing,
      }
      return { answer, document }
    })

  return {
    commands: {
      recordSale: async (sale: RecordSale) => {
        if (!Array.isArray(sale.lines) || sale.lines.length === 0) {
          refuse('emptySale', 'A Sale needs at least one line.')
        }
        const buyer = checkBuyer(sale.buyer)
        const { answer, document } = await duringSale(forSale =>
          approvals.spending(takeApproval => record(sale, buyer, takeApproval, forSale)),
        )
        if (document) runFiscalHook(countryPack, document)
        return answer
      },
    },
  }
}

const changeOf = (payments: readonly CheckedPayment[]): number => payments.reduce((sum, { change }) => sum + change, 0)
