/** Counting a drawer's cash: note by note, with all coins as one amount, or as one total. */
import type { Currency } from '@corvessa/country-pack-ghana'
import { t } from '../../../shared/texts/index.ts'
import { isBarcode } from '../../kit/formats/barcode.ts'
import { formatMoney, parseMoney } from '../../kit/formats/money.ts'

/** The count by note, as it is typed. */
export interface CashCountForm {
  /** Highest first. */
  notes: readonly { note: number; text: string }[]
  coinsText: string
}

/** The box of a note, of the coins, or of the one total. */
export type CountBox = number | 'coins' | 'total'

export const emptyCashCount = ({ notes }: Currency): CashCountForm => ({
  notes: notes.toSorted((a, b) => b - a).map(note => ({ note, text: '' })),
  coinsText: '',
})

/** A note of whole cedis is named without decimals. */
export const noteLabel = (note: number, currency: Currency): string => {
  const money = formatMoney(note, currency)
  return note % currency.minorUnitsPerMajorUnit === 0 ? money.replace(/\.\d+$/, '') : money
}

export const wholeCountOf = (text: string): number | null => {
  const typed = text.trim()
  return /^\d*$/.test(typed) && Number.isSafeInteger(Number(typed)) ? Number(typed) : null
}

const totalOf = (text: string, currency: Currency): number | null => parseMoney(text, currency)

const coinsOf = (text: string, currency: Currency): number | null => (text.trim() === '' ? 0 : totalOf(text, currency))

interface CountedNotes {
  countedCash: number
  count: { notes: { note: number; count: number }[]; coins: number }
}

/** The total of the count, or the first box that can't be read. */
const tillCountTotal = (
  { notes, coinsText }: CashCountForm,
  currency: Currency,
): CountedNotes | { unreadable: number | 'coins' } => {
  const counted: CountedNotes['count']['notes'] = []
  for (const { note, text } of notes) {
    const count = wholeCountOf(text)
    if (count === null) return { unreadable: note }
    if (count > 0) counted.push({ note, count })
  }
  const coins = coinsOf(coinsText, currency)
  if (coins === null) return { unreadable: 'coins' }
  const countedCash = counted.reduce((sum, { note, count }) => sum + note * count, coins)
  return { countedCash, count: { notes: counted, coins } }
}

export interface TillCount {
  byNote: boolean
  form: CashCountForm
  total: string
}

/** The count that the till is closed with, once all boxes can be read. */
export const countedOf = ({ byNote, form, total }: TillCount, currency: Currency) => {
  if (byNote) {
    const counted = tillCountTotal(form, currency)
    return 'unreadable' in counted ? null : counted
  }
  const countedCash = totalOf(total, currency)
  return countedCash === null ? null : { countedCash }
}

/** Why the till can't be closed with this count, and the box to correct. */
export const checkTillCount = (
  { byNote, form, total }: TillCount,
  currency: Currency,
): { text: string; box: CountBox } | null => {
  const { notes, coinsText } = form
  const boxes: { box: CountBox; text: string }[] = byNote
    ? [...notes.map(({ note, text }) => ({ box: note, text })), { box: 'coins', text: coinsText }]
    : [{ box: 'total', text: total }]
  const first = boxes[0]?.box ?? 'coins'
  const scanned = boxes.find(({ text }) => isBarcode(text))
  if (scanned) return { text: t('till.scannedIntoCount'), box: scanned.box }
  if (!byNote) return totalOf(total, currency) === null ? { text: t('till.totalNeeded'), box: first } : null
  if (boxes.every(({ text }) => text.trim() === '')) return { text: t('till.nothingCounted'), box: first }
  const counted = tillCountTotal(form, currency)
  if (!('unreadable' in counted)) return null
  const { unreadable: box } = counted
  const text = box === 'coins' ? t('till.badCoins') : t('till.badNote', { note: noteLabel(box, currency) })
  return { text, box }
}

export const varianceKind = (variance: number): 'balanced' | 'over' | 'short' => {
  if (variance === 0) return 'balanced'
  return variance > 0 ? 'over' : 'short'
}
