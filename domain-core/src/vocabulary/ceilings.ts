/**
 * The largest numbers that may be recorded. A barcode that is scanned into a quantity's field has 13 digits. Recorded as a
 * quantity, it would make every sum that holds it too large for a number, for good.
 */
import { isWholeNumber } from './checks.ts'

/** For one quantity, price or cost. */
const ONE_MAX = 1_000_000_000
/** For an amount of money, and for every product and sum of such numbers. */
const SUM_MAX = 1_000_000_000_000

export const isQuantity = (value: unknown): value is number => isWholeNumber(value, 1) && value <= ONE_MAX

/** A price or a cost; it may be nothing. */
export const isPrice = (value: unknown): value is number => isWholeNumber(value, 0) && value <= ONE_MAX

export const isSum = (value: unknown): value is number => isWholeNumber(value, 0) && value <= SUM_MAX

/** A sum of either sign. */
export const isChange = (value: unknown): value is number =>
  Number.isSafeInteger(value) && Math.abs(value as number) <= SUM_MAX
