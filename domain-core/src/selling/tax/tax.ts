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
