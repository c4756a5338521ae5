import type { Currency } from '@corvessa/country-pack-ghana'
import { decimalsOf } from '../formats/money.ts'

const AMOUNT_MAX_CHARACTERS = 12

/** An amount's text after a key of the number keys: a digit, "." or "Backspace". */
export const keypadEdit = (text: string, key: string, currency: Currency, whole = false): string => {
  if (key === 'Backspace') return text.slice(0, -1)
  const decimals = decimalsOf(currency)
  const [, minor] = text.split('.')
  if (key === '.') return whole || decimals === 0 || minor !== undefined ? text : `${text || '0'}.`
  const room = text.length < AMOUNT_MAX_CHARACTERS && (minor === undefined || minor.length < decimals)
  return /^\d$/.test(key) && room ? text + key : text
}
