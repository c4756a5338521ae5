/**
 * Reads the cells of a workbook's row. People write them as they like: "1,200", "GHS 45.00" and "03/2027" are understood.
 * What could mean two things is shown as a problem.
 */
import { normalizeGtin } from '../../catalogue/gtin.ts'
import { isCalendarDate } from '../../vocabulary/calendar.ts'
import { isPrice } from '../../vocabulary/ceilings.ts'
import { cellText } from './cell-text.ts'
import type { ImportColumn, ImportRowRead, ReadProblem, WorkbookCell, WorkbookRow } from './import-records.ts'

const QUANTITY_MAX = 1_000_000
const UNITS_PER_PACK_MAX = 100_000

export type RowReading =
  | { read: ImportRowRead; warning: { problem: 'badBarcode'; value: string } | null }
  | { read: null; problem: ReadProblem; value: string | null }

/** Commas stand before groups of three digits or nowhere: "45,50" and "0,500" are another country's decimals. */
const DIGITS = String.raw`(?:\d+|[1-9]\d{0,2}(?:,\d{3})+)`
const WHOLE = new RegExp(`^${DIGITS}$`)
const DECIMAL = new RegExp(String.raw`^${DIGITS}(?:\.\d+)?$`)

const wholeNumber = (cell: WorkbookCell | undefined): number | null => {
  if (typeof cell === 'number') return Number.isSafeInteger(cell) ? cell : null
  const text = cellText(cell)
  return text !== null && WHOLE.test(text) ? Number(text.replaceAll(',', '')) : null
}

const wholeWithin = (cell: WorkbookCell | undefined, least: number, most: number): number | null => {
  const number = wholeNumber(cell)
  return number !== null && number >= least && number <= most ? number : null
}

export interface CellCurrency {
  code: string
  minorUnitsPerMajorUnit: number
}

/** Takes off a currency in front, as "GHS", "GHC", "GH₵" or "₵". Other words stay: "per tin 3" is no price of the pack. */
const withoutCurrency = (text: string, code: string): string =>
  text.replace(new RegExp(String.raw`^(?:${code.slice(0, 2)}\p{L}?)?\s*\p{Sc}?\s*`, 'iu'), '')

/** An amount in whole minor units: null where it has more decimals than the currency, or is more than a pack can cost. */
const readMoney = (cell: WorkbookCell | undefined, { code, minorUnitsPerMajorUnit }: CellCurrency): number | null => {
  const written = typeof cell === 'number' ? null : withoutCurrency(cellText(cell) ?? '', code)
  if (written !== null && !DECIMAL.test(written)) return null
  const exact = (written === null ? Number(cell) : Number(written.replaceAll(',', ''))) * minorUnitsPerMajorUnit
  const amount = Math.round(exact)
  return isPrice(amount) && exact >= 0 && Math.abs(amount - exact) <= 0.000001 ? amount : null
}

const FIRST_YEAR = 2000
const LAST_YEAR = 2199

const yearOf = (digits: string): number => (digits.length === 2 ? 2000 : 0) + Number(digits)

const monthText = (year: number, month: number): string | null =>
  month >= 1 && month <= 12 && year >= FIRST_YEAR && year <= LAST_YEAR
    ? `${year}-${String(month).padStart(2, '0')}`
    : null

const dayText = (year: number, month: number, day: number): string | null => {
  const date = `${monthText(year, month)}-${String(day).padStart(2, '0')}`
  return isCalendarDate(date) ? date : null
}

const YEAR_MONTH = /^(\d{4})-(\d{1,2})$/
const MONTH_YEAR = /^(\d{1,2})\s*[/.\s-]\s*(\d{4}|\d{2})$/
const MONTH_YEAR_TOGETHER = /^(\d{1,2})(\d{4})$/
const DAY_MONTH_YEAR = /^(\d{1,2})[/.-](\d{1,2})[/.-](\d{4}|\d{2})$/

/** A cell may hold 32,767 characters. With so many, blanks above all, the patterns would take seconds to find no date. */
const LONGEST_DATE = 50

/** A month "YYYY-MM" or a day "YYYY-MM-DD". */
const readExpiryCell = (cell: WorkbookCell | undefined): string | null => {
  const text = cellText(cell)
  if (text === null || text.length > LONGEST_DATE) return null
  const together = MONTH_YEAR_TOGETHER.exec(text)
  if (together) return monthText(Number(together[2]), Number(together[1]))
  if (typeof cell === 'number') return null
  // Refuses years before 2000: a spreadsheet takes "31/03/30" for 1930.
  if (isCalendarDate(text)) return monthText(Number(text.slice(0, 4)), Number(text.slice(5, 7))) && text
  const yearFirst = YEAR_MONTH.exec(text)
  if (yearFirst) return monthText(Number(yearFirst[1]), Number(yearFirst[2]))
  const monthFirst = MONTH_YEAR.exec(text)
  if (monthFirst) return monthText(yearOf(monthFirst[2]!), Number(monthFirst[1]))
  const [, day, month, year] = DAY_MONTH_YEAR.exec(text) ?? []
  return year === undefined ? null : dayText(yearOf(year), Number(month), Number(day))
}

export const readImportRow = (row: WorkbookRow, currency: CellCurrency): RowReading => {
  const unreadable = (problem: ReadProblem, column?: ImportColumn): RowReading => ({
    read: null,
    problem,
    value: column === undefined ? null : cellText(row[column]),
  })
  const isGiven = (column: ImportColumn) => cellText(row[column]) !== null

  const name = cellText(row.name)
  if (name === null) return unreadable('noName')
  if (!isGiven('quantity')) return unreadable('noQuantity')
  const quantity = wholeWithin(row.quantity, 0, QUANTITY_MAX)
  if (quantity === null) return unreadable('badQuantity', 'quantity')
  const unitsPerPack = wholeWithin(row.unitsPerPack, 1, UNITS_PER_PACK_MAX)
  if (unitsPerPack === null && isGiven('unitsPerPack')) return unreadable('badUnitsPerPack', 'unitsPerPack')
  const printed = cellText(row.barcode)
  const barcode = printed === null ? null : normalizeGtin(printed.replace(/\s+/g, ''))
  const expiry = readExpiryCell(row.expiry)
  if (expiry === null && isGiven('expiry')) return unreadable('badExpiry', 'expiry')
  const costPerPack = readMoney(row.cost, currency)
  if (costPerPack === null && isGiven('cost')) return unreadable('badCost', 'cost')
  const price = readMoney(row.price, currency)
  if (price === null && isGiven('price')) return unreadable('badPrice', 'price')

  return {
    read: {
      name,
      barcode,
      pack: cellText(row.pack),
      unitsPerPack,
      unit: cellText(row.unit),
      quantity,
      expiry,
      batchNumber: cellText(row.batch),
      costPerPack,
      // People write 0 when they don't have a price. Nothing is sold at that price.
      price: price || null,
    },
    warning: printed !== null && barcode === null ? { problem: 'badBarcode', value: printed } : null,
  }
}
