import { unsafeInName } from '../oversight/pc-name-rules.ts'
import { textWords } from '../vocabulary/lists.ts'

export const ASKED_WORD_MAX = 60
export const ASKED_COUNT_MAX = 99

/** The word as it is recorded; null when the value is no such word. */
export const askedWordOf = (value: unknown): string | null => {
  if (typeof value !== 'string') return null
  const normalised = value.normalize('NFC')
  if (unsafeInName(normalised)) return null
  const word = normalised.trim().replace(/\s+/g, ' ')
  return [...word].length <= ASKED_WORD_MAX && askedKeyOf(word) !== '' ? word : null
}

export const askedKeyOf = (word: string): string => textWords(word.normalize('NFKD').replace(/\p{M}/gu, '')).join(' ')
