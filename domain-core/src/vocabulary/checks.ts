/** Small checks of values, for all that comes from outside: commands, queries and entries. */
import { refuse } from './refusal.ts'

/** The `timeProof` of an entry that was made without one. */
export const NO_TIME_PROOF = 'none'
/** How much later than its proven time an entry's own time may count. */
export const ATTEST_TOLERANCE_MS = 600_000

/** Checks the cloud's signed statements with the time keys that this PC has. */
export interface TimeProofs {
  /** The instant that the proof proves, or null when none of this PC's keys signed it. */
  provenTime(proof: string): number | null
  signedByCloud?(kid: string, text: string, signature: string): boolean
}

export const isWholeNumber = (value: unknown, minimum: number): value is number =>
  typeof value === 'number' && Number.isSafeInteger(value) && value >= minimum

export const trimmedOrNull = (text: string | null | undefined): string | null => text?.trim() || null

/**
 * Reads a text that may be left out, without the blanks around it. Null when it is missing or blank; refused when it doesn't
 * fit.
 */
export const writtenOrNone = (
  value: unknown,
  fits: (text: string) => boolean,
  code: RefusalCode,
  sentence: string,
): string | null => {
  if (value === undefined || value === null) return null
  if (typeof value !== 'string') return refuse(code, sentence)
  const text = value.trim()
  if (text !== '' && !fits(text)) refuse(code, sentence)
  return text || null
}

/** Values from outside, of which nothing is known yet but the names of their fields. */
export type Unchecked<T> = { readonly [Field in keyof T]?: unknown }

export const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

export const unchecked = <T>(value: T): Unchecked<T> => value

const TAB = 9
const LINE_FEED = 10
const CARRIAGE_RETURN = 13
const DELETE = 127

export const unsafeText = (text: string): boolean => {
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index)
    if (unit === DELETE || (unit < 32 && unit !== TAB && unit !== LINE_FEED && unit !== CARRIAGE_RETURN)) return true
  }
  return false
}

/** How deep a value from outside may be nested. No real one comes near it, and it is far from overflowing the stack. */
const DEEPEST = 100

/**
 * Answers whether such a text or number is anywhere in the value, keys included. Also true for a value that is nested too deep.
 */
const holdsAny = (value: unknown, isSuch: (found: string | number) => boolean, depth = 0): boolean => {
  if (typeof value === 'string' || typeof value === 'number') return isSuch(value)
  if (typeof value !== 'object' || value === null) return false
  if (depth === DEEPEST) return true
  // Loops, since they are faster: a count has thousands of lines, and others wait while it is checked.
  if (Array.isArray(value)) {
    for (const element of value) if (holdsAny(element, isSuch, depth + 1)) return true
    return false
  }
  for (const key of Object.keys(value)) {
    if (isSuch(key) || holdsAny((value as Record<string, unknown>)[key], isSuch, depth + 1)) return true
  }
  return false
}

export const holdsUnsafe = (value: unknown): boolean =>
  holdsAny(value, found => typeof found === 'string' && unsafeText(found))

/**
 * Also true for a number that isn't finite. It is hashed as null, so whoever passes a signed entry on could put it in place of
 * a null.
 */
export const holdsUnrecordable = (value: unknown): boolean =>
  holdsAny(value, found => (typeof found === 'string' ? unsafeText(found) : !Number.isFinite(found)))

/** Answers whether a number in the value isn't finite. Also true for a value that is nested too deep. */
export const holdsInfinite = (value: unknown): boolean =>
  holdsAny(value, found => typeof found === 'number' && !Number.isFinite(found))

export const isTooDeep = (value: unknown): boolean => holdsAny(value, () => false)

export const refuseControlCharacters = (payload: unknown): void => {
  if (holdsUnsafe(payload)) {
    refuse('invalidText', "Text can't hold control characters: type it again, or take it out of the cell it came from.")
  }
}

/** The fields of a received entry that hold text, before they are checked. */
export interface EntryTexts {
  id: unknown
  pharmacyId: unknown
  deviceId: unknown
  type: unknown
  signature: unknown
  payload: unknown
}

const PRINTABLE_WITHOUT_BLANKS = /^[!-~]+$/

const isPlainName = (value: unknown): value is string =>
  typeof value === 'string' && PRINTABLE_WITHOUT_BLANKS.test(value)

const PLAIN_ID_MAX = 200

/** Answers whether the value can be the id of something in an entry, such as a PC, a person or a delivery. */
export const isPlainId = (value: unknown): value is string => isPlainName(value) && value.length <= PLAIN_ID_MAX

export const malformedText = (entry: EntryTexts): boolean =>
  ![entry.id, entry.pharmacyId, entry.deviceId, entry.type, entry.signature].every(isPlainName) ||
  holdsUnsafe(entry.payload)

/** A PC whose clock runs ahead of the cloud's cannot place its entries far in the future. */
const attestedTime = (correctedTime: number, provenTime: number | null): number | null =>
  provenTime === null ? null : Math.min(correctedTime, provenTime + ATTEST_TOLERANCE_MS)

export const attestedTimeOf = (
  entry: { correctedTime: number; timeProof: string },
  timeProofs: TimeProofs | null,
): number | null =>
  entry.timeProof === NO_TIME_PROOF || timeProofs === null
    ? null
    : attestedTime(entry.correctedTime, timeProofs.provenTime(entry.timeProof))
