/** Shares and averages, worked out exactly: what is multiplied may become too large for a number. */

/** In whole parts per ten thousand, halves away from zero; null of nothing. */
export const shareOf = (part: number, whole: number): number | null => {
  if (whole <= 0) return null
  const size = Number((2n * BigInt(Math.abs(part)) * 10_000n + BigInt(whole)) / (2n * BigInt(whole)))
  return part < 0 && size > 0 ? -size : size
}

/** Of a base unit, in millionths, halves up; null of no units. */
export const averageCostOf = (cost: number, units: number): number | null =>
  units <= 0 ? null : Number((2n * BigInt(cost) * 1_000_000n + BigInt(units)) / (2n * BigInt(units)))

/** Halves up; null of none. */
export const averageOf = (sum: number, count: number): number | null =>
  count === 0 ? null : Number((2n * BigInt(sum) + BigInt(count)) / (2n * BigInt(count)))
