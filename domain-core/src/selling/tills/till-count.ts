import { isSum } from '../../vocabulary/ceilings.ts'
import { isRecord, isWholeNumber } from '../../vocabulary/checks.ts'
import { refuse } from '../../vocabulary/refusal.ts'

/** A drawer's cash as it was counted: notes by their number, coins by their amount. */
export interface CashCount {
  notes: { note: number; count: number }[]
  coins: number
}

const invalid = (sentence: string): never => refuse('invalidCashCount', sentence)

/** The total, with the notes that were there, highest first; null when only the total was counted. */
export const checkCount = (
  given: { readonly countedCash?: unknown; readonly count?: unknown },
  currencyNotes: readonly number[],
): { countedCash: number; count: CashCount | null } => {
  const { countedCash, count } = given
  if (!isSum(countedCash)) return invalid('The cash counted is a whole number of minor units, zero or more.')
  if (count === undefined || count === null) return { countedCash, count: null }
  if (!isRecord(count) || !Array.isArray(count.notes) || !isWholeNumber(count.coins, 0)) {
    return invalid("A count gives each note's number and the coins' amount.")
  }
  const { notes: lines, coins } = count
  const notes = new Map<number, number>()
  for (const line of lines as unknown[]) {
    const { note, count: number } = isRecord(line) ? line : {}
    if (!currencyNotes.some(one => one === note) || notes.has(note as number) || !isWholeNumber(number, 0)) {
      return invalid("Each note counted is one of the currency's notes, once, with a whole number.")
    }
    notes.set(note as number, number)
  }
  const counted = [...notes].map(([note, number]) => ({ note, count: number }))
  if (counted.reduce((sum, { note, count: number }) => sum + note * number, coins) !== countedCash) {
    invalid("The notes and coins counted don't add up to the total.")
  }
  return {
    countedCash,
    count: { notes: counted.filter(line => line.count > 0).sort((a, b) => b.note - a.note), coins },
  }
}
