import { hasMessage, messages, type PlainMessageKey, t } from '../../../shared/texts/index.ts'

/** The name of a value of a list such as the product kinds; a value that this build has no name for shows itself. */
export const labelOf = (prefix: string, value: string): string => {
  const key = `${prefix}.${value}`
  return hasMessage(key) ? messages[key] : value
}

/**
 * What a refusal says on the screen: the sentence kept for its code, else the screen's own. The codes for faults of
 * ours ("internal") have no sentence, so they always show the screen's.
 */
export const errorMessage = (code: string, fallback: PlainMessageKey = 'error.other'): string => {
  const key = `error.${code}`
  return hasMessage(key) ? messages[key] : t(fallback)
}

/** The name that every screen shows for a product. */
export const nameAndStrength = ({ name, strength }: { name: string; strength: string | null }): string =>
  strength ? `${name} ${strength}` : name
