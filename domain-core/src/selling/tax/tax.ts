/** The taxes in the entries of sales and returns. */

export interface Levy {
  code: string
  /** In hundredths of a percent. */
  rate: number
  /** How much of the line total the levy is. */
  amount: number
}

/** The tax held in a line's total, worked out once, when it was sold. */
export interface LineTax {
  category: string
  /** Nobody had confirmed the product's tax category, so it was taxed by the country's default. */
  unconfirmed: boolean
  /** Empty for an exempt line. */
  levies: Levy[]
}

/** The buyer on a tax invoice. */
export interface Buyer {
  name: string
  tin: string | null
}
