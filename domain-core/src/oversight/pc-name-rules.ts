/**
 * Whether a text has characters that a name mustn't have: people could take it for another name, or it would break the line.
 */
export const unsafeInName = (text: string): boolean => /[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\p{Cs}]/u.test(text)

export const PC_NAME_MAX = 40

/** The name of a PC as it is kept, or null when the text can't be one. */
export const pcNameOf = (value: unknown): string | null => {
  if (typeof value !== 'string') return null
  const normalised = value.normalize('NFC')
  if (unsafeInName(normalised)) return null
  const name = normalised.trim()
  return name !== '' && [...name].length <= PC_NAME_MAX ? name : null
}
