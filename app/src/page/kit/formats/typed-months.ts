/** A month as it is printed on packs and typed from there, "03/2027"; in the records it is "2027-03". */

const YEAR_FIRST = /^(?<year>\d{4})[-/. ](?<month>\d{1,2})$/
const MONTH_FIRST = /^(?<month>\d{1,2})\s*[-/. ]\s*(?<year>\d{4}|\d{2})$/
const SIX_DIGITS = /^(?<month>\d{2})(?<year>\d{4})$/

/** Null for what is no month from 2000 to 2199. */
export const monthFromTyped = (text: string): string | null => {
  const typed = text.trim()
  const { year = '', month = '' } =
    (YEAR_FIRST.exec(typed) ?? MONTH_FIRST.exec(typed) ?? SIX_DIGITS.exec(typed))?.groups ?? {}
  const wholeYear = year.length === 2 ? `20${year}` : year
  const inYear = Number(month)
  return /^2[01]/.test(wholeYear) && inYear >= 1 && inYear <= 12 ? `${wholeYear}-${month.padStart(2, '0')}` : null
}

export const typedFromMonth = (month: string): string => month.split('-').toReversed().join('/')
