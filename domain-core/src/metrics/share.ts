/** Shares and averages, worked out exactly, also when the products on the way are too large for a number. */

/** A share in whole parts per ten thousand, halves rounded away from zero; null unless the whole is above 0. */
export const shareOf = (part: number, whole: number): number | null => {
  if (whole <= 0) return null
  const size = Number((2n * BigInt(Math.abs(part)) * 10_000n + BigInt(whole)) / (2n * BigInt(whole)))
  return part < 0 && size > 0 ? -size : size
}

/** The average cost of a base unit, in millionths, halves rounded up; null without units. */
export const averageCostOf = (cost: number, units: number): number | null =>
  units <= 0 ? null : Number((2n * BigInt(cost) * 1_000_000n + BigInt(units)) / (2n * BigInt(units)))

/** Halves are rounded up; null when the count is 0. */
export const averageOf = (sum: number, count: number): number | null =>
  count === 0 ? null : Number((2n * BigInt(sum) + BigInt(count)) / (2n * BigInt(count)))
