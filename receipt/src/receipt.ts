/** The receipt of a sale or a return, and the print that shows an owner that the printer works. */

import type { ReceiptDocument } from '@corvessa/domain-core'
import { amount, percent } from './amounts.ts'
import { align, bold, cut, initialize, raster, size } from './escpos.ts'
import { Lines, type PharmacyDetails } from './lines.ts'
import { PAPER_LAYOUT, type Paper } from './papers.ts'

type Line = ReceiptDocument['lines'][number]
type Payment = ReceiptDocument['payments'][number]
type Tax = NonNullable<ReceiptDocument['tax']>

/** The receipt's own texts. */
export interface ReceiptWords {
  copy: string
  voided: string
  returnTitle: string
  receiptNumber(number: string): string
  returnNumber(number: string): string
  forReceipt(number: string): string
  when(date: string, time: string): string
  servedBy(name: string): string
  phone(phone: string): string
  each(quantity: number, packLevel: string, price: string): string
  listPrice(price: string): string
  total: string
  refundTotal: string
  cash: string
  change: string
  momo: string
  reference(reference: string): string
  credit: string
  cashRefund: string
  creditRefund: string
  buyer(name: string): string
  tin(tin: string): string
  notVatInvoice: string
  pharmacyTin(tin: string): string
  taxIncluded: string
  taxRefunded: string
  beforeTax: string
  levy(code: string, rate: string): string
  exempt: string
  thanks: string
  testTitle: string
  testWidth(paper: Paper): string
  testMoney: string
}

type Money = (minor: number) => string

export const buildReceipt = (
  receipt: ReceiptDocument,
  { paper, words, copy = false }: { paper: Paper; words: ReceiptWords; copy?: boolean },
): Uint8Array => {
  const { columns, footer } = PAPER_LAYOUT[paper]
  const { currency, number, tax, buyerDetails } = receipt
  const isReturn = receipt.kind === 'return'
  const money: Money = minor => amount(minor, currency)
  const lines = new Lines(columns)

  lines.raw(initialize())
  lines.header(receipt.pharmacy, words)
  if (tax?.tin) lines.text(words.pharmacyTin(tax.tin))
  if (copy) lines.banner(words.copy)
  if (receipt.voided) lines.banner(words.voided)
  if (isReturn) lines.banner(words.returnTitle)

  lines.raw(align('left'))
  lines.rule()
  lines.row(isReturn ? words.returnNumber(number) : words.receiptNumber(number), words.when(receipt.date, receipt.time))
  if (receipt.saleReceiptNumber) lines.text(words.forReceipt(receipt.saleReceiptNumber))
  if (receipt.staffName) lines.text(words.servedBy(receipt.staffName))

  lines.rule()
  for (const line of receipt.lines) saleLine(lines, line, words, money)
  lines.rule()

  lines.raw(bold(true), size(1, 2))
  lines.row(isReturn ? words.refundTotal : words.total, `${currency.code} ${money(receipt.total)}`)
  lines.raw(size(1, 1), bold(false))
  for (const payment of receipt.payments) (isReturn ? refund : paid)(lines, payment, words, money)
  if (tax) taxBlock(lines, tax, isReturn, words, money)

  if (buyerDetails) {
    lines.rule()
    lines.text(words.buyer(buyerDetails.name))
    if (buyerDetails.tin) lines.text(words.tin(buyerDetails.tin))
  }
  lines.rule()
  lines.raw(align('center'))
  if (receipt.notVatInvoice) lines.text(words.notVatInvoice)
  lines.text(words.thanks)
  lines.raw(raster(footer), cut())
  return lines.bytes()
}

const saleLine = (
  lines: Lines,
  { name, packLevel, quantity, unitPrice, lineTotal, listPrice }: Line,
  words: ReceiptWords,
  money: Money,
): void => {
  lines.text(name)
  lines.row(`  ${words.each(quantity, packLevel, money(unitPrice))}`, money(lineTotal))
  if (listPrice !== null && listPrice !== unitPrice) lines.text(`  ${words.listPrice(money(listPrice))}`)
}

const paid = (lines: Lines, payment: Payment, words: ReceiptWords, money: Money): void => {
  const { method, amount, tendered, change, reference, accountName } = payment
  if (method === 'cash') {
    lines.row(words.cash, money(tendered))
    if (change > 0) lines.row(words.change, money(change))
  } else if (method === 'momo') {
    lines.row(words.momo, money(amount))
    if (reference) lines.text(`  ${words.reference(reference)}`)
  } else if (method === 'credit') {
    lines.row(words.credit, money(amount))
    if (accountName) lines.text(`  ${accountName}`)
  }
}

const refund = (lines: Lines, { method, amount, accountName }: Payment, words: ReceiptWords, money: Money): void => {
  const onAccount = method === 'credit'
  lines.row(onAccount ? words.creditRefund : words.cashRefund, money(amount))
  if (onAccount && accountName) lines.text(`  ${accountName}`)
}

const taxBlock = (lines: Lines, tax: Tax, isReturn: boolean, words: ReceiptWords, money: Money): void => {
  lines.rule()
  lines.text(isReturn ? words.taxRefunded : words.taxIncluded)
  if (tax.taxable > 0) {
    lines.row(`  ${words.beforeTax}`, money(tax.net))
    for (const { code, amount } of tax.levies) {
      lines.row(`  ${words.levy(code, percent(tax.rates[code] ?? 0))}`, money(amount))
    }
  }
  if (tax.exempt > 0) lines.row(`  ${words.exempt}`, money(tax.exempt))
}

export const buildTestPrint = (
  pharmacy: PharmacyDetails,
  { paper, words }: { paper: Paper; words: ReceiptWords },
): Uint8Array => {
  const { columns, footer } = PAPER_LAYOUT[paper]
  const lines = new Lines(columns)
  lines.raw(initialize())
  lines.header(pharmacy, words)
  lines.banner(words.testTitle)
  lines.raw(align('left'))
  lines.text(words.testWidth(paper))
  lines.text('1234567890'.repeat(5).slice(0, columns))
  lines.rule()
  lines.row(words.testMoney, 'GHS 12.50')
  lines.rule()
  lines.raw(align('center'), raster(footer), cut())
  return lines.bytes()
}
