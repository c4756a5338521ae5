/**
 * What is said of taxes in the entries of sales and returns.
 */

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
  /** Nobody had confirmed the product's tax category, so it was taxed by the country's default. */
  unconfirmed: boolean
  /** None for an exempt line. */
  levies: Levy[]
}

/** The buyer on a tax invoice. */
export interface Buyer {
  name: string
  tin: string | null
}
