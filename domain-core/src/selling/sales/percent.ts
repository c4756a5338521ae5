/** With two decimals, halves rounded up; null when the whole is zero. */
export const percentOf = (part: number, whole: number): number | null =>
  // Divided last, or a half is no longer one. Adding nothing makes nothing of what is rounded up from just below it.
  whole === 0 ? null : Math.round((part * 10_000) / whole) / 100 + 0
