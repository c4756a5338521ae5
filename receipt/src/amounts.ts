/** Numbers as they print. */

/** An amount without its currency's code. */
export const amount = (minor: number, { minorUnitsPerMajorUnit }: { minorUnitsPerMajorUnit: number }): string => {
  const decimals = Math.round(Math.log10(minorUnitsPerMajorUnit))
  const digits = String(Math.abs(minor)).padStart(decimals + 1, '0')
  const whole = digits.slice(0, digits.length - decimals).replaceAll(/\B(?=(\d{3})+$)/g, ',')
  return `${minor < 0 ? '-' : ''}${whole}${decimals > 0 ? `.${digits.slice(-decimals)}` : ''}`
}

/** A rate in basis points: 250 is "2.5%". */
export const percent = (basisPoints: number): string => {
  const rest = String(Math.abs(basisPoints % 100))
    .padStart(2, '0')
    .replace(/0+$/, '')
  return `${Math.trunc(basisPoints / 100)}${rest && `.${rest}`}%`
}

/** "2026-03-05" as "05/03/2026". */
export const writtenDate = (day: string): string => day.split('-').toReversed().join('/')
