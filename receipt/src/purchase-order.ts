/** A purchase order for its supplier: on paper, or as the text of a message. */
import type { PurchaseOrderView } from '@corvessa/domain-core'
import { align, bold, cut, initialize, raster } from './escpos.ts'
import { Lines, type PharmacyDetails } from './lines.ts'
import { PAPER_LAYOUT, type Paper } from './papers.ts'
import type { ReceiptWords } from './receipt.ts'

export interface PurchaseOrderPrint {
  order: Pick<PurchaseOrderView, 'number' | 'supplierName' | 'supplierPhone' | 'staffName' | 'note' | 'lines'>
  pharmacy: PharmacyDetails
  /** When the order was made, in the pharmacy's zone: a calendar day, and hours and minutes. */
  date: string
  time: string
}

/** "box (20 sachets)"; for so many packs "3 boxes (20 sachets)" has the pack in the plural. */
export type PackWords = (packLevel: string, baseUnitsPerPack: number, baseUnit: string, packs?: number) => string

export interface PurchaseOrderWords {
  title: string
  number(number: string): string
  when(date: string, time: string): string
  to(supplier: string): string
  phone(phone: string): string
  orderedBy(name: string): string
  pack: PackWords
  quantity(quantity: number): string
  products(count: number): string
  note(note: string): string
}

export const buildPurchaseOrder = (
  { order, pharmacy, date, time }: PurchaseOrderPrint,
  {
    paper,
    words,
    receiptWords,
  }: { paper: Paper; words: PurchaseOrderWords; receiptWords: Pick<ReceiptWords, 'phone'> },
): Uint8Array => {
  const { columns, footer } = PAPER_LAYOUT[paper]
  const lines = new Lines(columns)
  lines.raw(initialize())
  lines.header(pharmacy, receiptWords)
  lines.banner(words.title)
  lines.raw(align('left'))
  lines.rule()
  lines.row(words.number(order.number), words.when(date, time))
  lines.raw(bold(true))
  lines.text(words.to(order.supplierName))
  lines.raw(bold(false))
  if (order.supplierPhone) lines.text(words.phone(order.supplierPhone))
  if (order.staffName) lines.text(words.orderedBy(order.staffName))
  lines.rule()
  for (const line of order.lines) {
    lines.text(nameAndStrength(line))
    lines.raw(bold(true))
    lines.row(`  ${words.pack(line.packLevel, line.baseUnitsPerPack, line.baseUnit)}`, words.quantity(line.quantity))
    lines.raw(bold(false))
  }
  lines.rule()
  lines.text(words.products(order.lines.length))
  if (order.note) lines.text(words.note(order.note))
  lines.raw(align('center'), raster(footer), cut())
  return lines.bytes()
}

export const nameAndStrength = ({ name, strength }: { name: string; strength: string | null }): string =>
  strength ? `${name} ${strength}` : name
