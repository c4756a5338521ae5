/**
 * A value as the one text that is hashed and signed: keys in the order of their code units, absent members left out, no
 * white space.
 */
export const canonicalJson = (value: unknown): string => {
  if (value === null || typeof value !== 'object') return JSON.stringify(value) ?? 'null'
  const known = writtenOut.get(value)
  if (known !== undefined) return known
  // Joined at the end: a text put together bit by bit is kept in bits, and reading it would hold everybody up.
  const texts: string[] = []
  if (Array.isArray(value)) {
    for (const item of value) texts.push(canonicalJson(item))
    return `[${texts.join()}]`
  }
  // Not a sorted object: that would put keys such as "10" and "9" in the order of numbers.
  for (const key of Object.keys(value).sort()) {
    const member = (value as Record<string, unknown>)[key]
    if (member !== undefined) texts.push(nameOf(key) + canonicalJson(member))
  }
  return `{${texts.join()}}`
}

const writtenOut = new WeakMap<object, string>()

/**
 * Writes a part of a long entry out before its transaction begins, since sales would wait for all parts. The value is
 * frozen, so that what is signed is what is recorded.
 */
export const writeOutAhead = <T extends object>(value: T): T => {
  writtenOut.set(freeze(value), canonicalJson(value))
  return value
}

const freeze = <T extends object>(value: T): T => {
  for (const member of Object.values(value)) if (typeof member === 'object' && member !== null) freeze(member)
  return Object.freeze(value)
}

const NAMES_KEPT = 1000
const LONGEST_KEPT = 50
/** The quoted names of members: nearly all entries have the same few hundred. */
const names = new Map<string, string>()

const nameOf = (key: string): string => {
  const known = names.get(key)
  if (known !== undefined) return known
  const name = `${JSON.stringify(key)}:`
  if (key.length <= LONGEST_KEPT && names.size < NAMES_KEPT) names.set(key, name)
  return name
}

/** How many UTF-8 bytes a text takes; a lone surrogate takes three. */
export const utf8Length = (text: string): number => {
  let bytes = text.length
  for (let at = 0; at < text.length; at++) {
    const unit = text.charCodeAt(at)
    if (unit < 128) continue
    if (unit < 2048) bytes += 1
    else if (isHighSurrogate(unit) && isLowSurrogate(text.charCodeAt(at + 1))) {
      bytes += 2
      at++
    } else bytes += 2
  }
  return bytes
}

const isHighSurrogate = (unit: number) => unit >= 0xd800 && unit <= 0xdbff
const isLowSurrogate = (unit: number) => unit >= 0xdc00 && unit <= 0xdfff
