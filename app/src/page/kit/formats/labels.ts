import { hasMessage, messages, type PlainMessageKey, t } from '../../../shared/texts/index.ts'

/** The name of a value: `labelOf('nav.tab', 'sale')` says the text "nav.tab.sale". A value without a text shows itself. */
export const labelOf = (prefix: string, value: string): string => {
  const key = `${prefix}.${value}`
  return hasMessage(key) ? messages[key] : value
}

/** The sentence for a refusal's code, else the screen's `fallback`. Faults of ours ("internal") have no sentence. */
export const errorMessage = (code: string, fallback: PlainMessageKey = 'error.other'): string => {
  const key = `error.${code}`
  return hasMessage(key) ? messages[key] : t(fallback)
}

/** The name that every screen shows for a product. */
export const nameAndStrength = ({ name, strength }: { name: string; strength: string | null }): string =>
  strength ? `${name} ${strength}` : name
