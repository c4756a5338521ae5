/** With two decimals, halves rounded up; null when the whole is zero. */
export const percentOf = (part: number, whole: number): number | null =>
  // It divides last, so that a half stays exactly a half. Adding 0 turns -0 into 0.
  whole === 0 ? null : Math.round((part * 10_000) / whole) / 100 + 0
