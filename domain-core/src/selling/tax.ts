/**
 * The taxes held in what was sold and returned, as they were charged on the day.
 */
import { bigint, index, integer, orNull, table, text } from '../database/table.ts'

/** Every registration that the pharmacy ever gave, each counting from its own day. */
export const taxRegistrations = table(
  'tax_registrations',
  {
    pharmacy_id: text,
    position: text,
    tin: orNull(text),
    vat_registered: integer,
    from_date: text,
    /** An instant, not a position. */
    set_at: bigint,
    by: orNull(text),
    entry_id: text,
  },
  ['pharmacy_id', 'position'],
)

/** Only sale lines that came with a tax record, and whose record adds up to the line. */
export const saleTaxes = table(
  'sale_taxes',
  {
    sale_id: text,
    line: bigint,
    pharmacy_id: text,
    position: text,
    completed_at: bigint,
    receipt_number: text,
    category: text,
    /** 1 when nobody had confirmed the product's tax category. */
    unconfirmed: integer,
    taxed: integer,
    gross: bigint,
    tax: bigint,
  },
  ['sale_id', 'line'],
  { indexes: [index('sale_taxes_time', ['pharmacy_id', 'completed_at', 'sale_id'])] },
)

export const saleTaxLevies = table(
  'sale_tax_levies',
  {
    sale_id: text,
    line: bigint,
    code: text,
    /** In hundredths of a percent. */
    rate: bigint,
    amount: bigint,
    pharmacy_id: text,
    completed_at: bigint,
  },
  ['sale_id', 'line', 'code'],
)

/** However much is returned of a line, and on however many PCs, no more tax counts back than the sale charged. */
export const returnTaxes = table(
  'return_taxes',
  {
    return_id: text,
    /** The line of the sale. */
    line: bigint,
    sale_id: text,
    pharmacy_id: text,
    returned_at: bigint,
    return_number: text,
    receipt_number: text,
    position: text,
    taxed: integer,
    gross: bigint,
    tax: bigint,
    /** The part of `gross` that the sale line still held, returns taken in the order of their positions. */
    counted_gross: bigint,
    counted_tax: bigint,
  },
  ['return_id', 'line'],
  {
    indexes: [
      index('return_taxes_line', ['sale_id', 'line', 'position']),
      index('return_taxes_time', ['pharmacy_id', 'returned_at', 'return_id']),
    ],
  },
)

export const returnTaxLevies = table(
  'return_tax_levies',
  {
    return_id: text,
    line: bigint,
    sale_id: text,
    code: text,
    amount: bigint,
    counted: bigint,
    pharmacy_id: text,
    returned_at: bigint,
  },
  ['return_id', 'line', 'code'],
)

export interface Levy {
  code: string
  /** In hundredths of a percent. */
  rate: number
  /** The part of the line total that it is. */
  amount: number
}

/** The tax held in a line's total, worked out once, when it was sold. */
export interface LineTax {
  category: string
  /** Nobody had said the product's category, so it sold as the country has it. */
  unconfirmed: boolean
  /** None for an exempt line. */
  levies: Levy[]
}

/** Whom a tax invoice is made out to. */
export interface Buyer {
  name: string
  tin: string | null
}
