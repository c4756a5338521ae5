/**
 * The tax block of a receipt: what of its total carried levies, and what they were. A sale that was not charged has none,
 * and a return is charged as its sale was.
 */
import type { CountryPack } from '@corvessa/country-pack-ghana'
import { prepared } from '../../database/prepared.ts'
import type { Db } from '../../database/tables.ts'
import type { Levy } from './tax.ts'
import { taxesOfSales } from './tax-records.ts'
import { chargedAt, readRegistrations } from './tax-registrations.ts'

/** The tax amounts of a receipt, or of a day or document in a tax report. */
export interface TaxAmounts {
  /** The amount that carried levies, with its tax. */
  taxable: number
  exempt: number
  tax: number
  /** The taxable part before tax. */
  net: number
  /** Every levy of the country in its order, then whatever else was charged. */
  levies: { code: string; amount: number }[]
}

export interface ReceiptTax extends TaxAmounts {
  /** The pharmacy's, as it was registered then. */
  tin: string | null
  /** By levy, in hundredths of a percent. */
  rates: Record<string, number>
}

type Pack = Pick<CountryPack, 'tax' | 'timeZone'>

/** -1 for returns, whose amounts are shown below zero. */
export type Sign = 1 | -1

export const amountsOf = (
  { taxable, exempt, tax }: Pick<TaxAmounts, 'taxable' | 'exempt' | 'tax'>,
  levies: ReadonlyMap<string, number>,
  pack: Pick<CountryPack, 'tax'>,
  sign: Sign,
): TaxAmounts => {
  // `|| 0` turns -0 into 0.
  const signed = (amount: number) => sign * amount || 0
  const codes = new Set([...pack.tax.levies.map(({ code }) => code), ...levies.keys()])
  return {
    taxable: signed(taxable),
    exempt: signed(exempt),
    tax: signed(tax),
    net: signed(taxable - tax),
    levies: [...codes].map(code => ({ code, amount: signed(levies.get(code) ?? 0) })),
  }
}

interface LineRow {
  taxed: number
  gross: number
  tax: number
  /** The sale's. */
  position: string
  completed_at: number
}

const blockOf = async (
  db: Db,
  pharmacyId: string,
  pack: Pack,
  lines: readonly LineRow[],
  readLevies: () => Promise<Levy[]>,
): Promise<ReceiptTax | null> => {
  const [sold] = lines
  if (!sold) return null
  const registrations = await readRegistrations(db, pharmacyId)
  const charged = chargedAt(registrations, sold.position, sold.completed_at, pack.timeZone)
  if (!charged) return null
  const sumOf = (field: 'gross' | 'tax', taxed?: number) =>
    lines.reduce((sum, line) => sum + (taxed === undefined || line.taxed === taxed ? line[field] : 0), 0)
  const levies = new Map<string, number>()
  const rates: Record<string, number> = {}
  for (const { code, rate, amount } of await readLevies()) {
    levies.set(code, (levies.get(code) ?? 0) + amount)
    rates[code] ??= rate
  }
  const sums = { taxable: sumOf('gross', 1), exempt: sumOf('gross', 0), tax: sumOf('tax') }
  return { ...amountsOf(sums, levies, pack, 1), tin: charged.tin, rates }
}

export const saleReceiptTax = async (
  db: Db,
  pharmacyId: string,
  saleId: string,
  pack: Pack,
): Promise<ReceiptTax | null> => {
  const of = { id: saleId, pharmacy: pharmacyId }
  return blockOf(db, pharmacyId, pack, await linesOfSale(db, of), () => leviesOfSale(db, { id: saleId }))
}

/** The tax on everything that came back, even if tax reports count only a part of it. */
export const returnReceiptTax = async (
  db: Db,
  pharmacyId: string,
  returnId: string,
  pack: Pack,
): Promise<ReceiptTax | null> => {
  const of = { id: returnId, pharmacy: pharmacyId }
  return blockOf(db, pharmacyId, pack, await linesOfReturn(db, of), () => leviesOfReturn(db, of))
}

interface Of {
  id: string
  pharmacy: string
}

const linesOfSale = prepared((db, p: Of) =>
  taxesOfSales(db)
    .select(['sold.taxed', 'sold.gross', 'sold.tax', 'sold.position', 'sold.completed_at'])
    .where('sales.id', '=', p.id)
    .where('sales.pharmacy_id', '=', p.pharmacy),
)

const leviesOfSale = prepared((db, p: { id: string }) =>
  db.selectFrom('sale_tax_levies').select(['code', 'rate', 'amount']).where('sale_id', '=', p.id).orderBy('line'),
)

const linesOfReturn = prepared((db, p: Of) =>
  taxesOfSales(db)
    .innerJoin('return_taxes as returned', join =>
      join.onRef('returned.sale_id', '=', 'sales.id').onRef('returned.line', '=', 'sold.line'),
    )
    .select(['returned.taxed', 'returned.gross', 'returned.tax', 'sold.position', 'sold.completed_at'])
    .where('returned.return_id', '=', p.id)
    .where('returned.pharmacy_id', '=', p.pharmacy),
)

const leviesOfReturn = prepared((db, p: Of) =>
  db
    .selectFrom('return_tax_levies as returned')
    .innerJoin('sale_tax_levies as sold', join =>
      join
        .onRef('sold.sale_id', '=', 'returned.sale_id')
        .onRef('sold.line', '=', 'returned.line')
        .onRef('sold.code', '=', 'returned.code'),
    )
    .select(['returned.code', 'sold.rate', 'returned.amount'])
    .where('returned.return_id', '=', p.id)
    .where('returned.pharmacy_id', '=', p.pharmacy)
    .orderBy('returned.line'),
)
