/** The lines of a return whose sale isn't on this PC: they are copied from the customer's receipt. */
import type { RowOf } from '../../../kit/clients/writer-client.ts'
import { isBarcode } from '../../../kit/formats/barcode.ts'
import { CURRENCY } from '../../../kit/formats/country.ts'
import { parseMoney } from '../../../kit/formats/money.ts'

export type StockItemMatch = RowOf<'searchStockItems'>

export interface UnseenLine extends Pick<StockItemMatch, 'stockItemId' | 'prices'> {
  /** Tells lines apart when others are taken out. */
  key: number
  name: string
  packLevel: string
  quantity: string
  price: string
  restock: boolean
}

const wholeNumber = (text: string): number | null =>
  /^\d+$/.test(text.trim()) && !isBarcode(text) ? Number(text) : null

type Checked =
  | { ok: true; lines: ReturnType<typeof asked>[]; total: number }
  /** `line` is the first one that is wrong; null when there is none at all. */
  | { ok: false; line: number | null }

const asked = ({ stockItemId, packLevel, restock }: UnseenLine, quantity: number, unitPrice: number) => ({
  stockItemId,
  packLevel,
  quantity,
  unitPrice,
  restock,
})

export const checkUnseenLines = (typed: readonly UnseenLine[]): Checked => {
  if (typed.length === 0) return { ok: false, line: null }
  const lines: ReturnType<typeof asked>[] = []
  for (const [place, line] of typed.entries()) {
    const quantity = wholeNumber(line.quantity)
    const price = isBarcode(line.price) ? null : parseMoney(line.price, CURRENCY)
    if (!quantity || price === null) return { ok: false, line: place }
    lines.push(asked(line, quantity, price))
  }
  return { ok: true, lines, total: lines.reduce((sum, { quantity, unitPrice }) => sum + quantity * unitPrice, 0) }
}
