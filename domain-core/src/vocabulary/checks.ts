/** Small checks of values, for all that comes from outside: commands, queries and entries. */
import { refuse } from './refusal.ts'

/** What an entry carries in place of a time proof when it was made without one. */
export const NO_TIME_PROOF = 'none'
/** How far past its proven time an entry may still place itself. */
export const ATTEST_TOLERANCE_MS = 600_000

/** What checks the cloud's signed statements with the time keys that this PC holds. */
export interface TimeProofs {
  /** The instant that the proof proves, or null when no held key signed it. */
  provenTime(proof: string): number | null
  signedByCloud?(kid: string, text: string, signature: string): boolean
}

export const isWholeNumber = (value: unknown, minimum: number): value is number =>
  typeof value === 'number' && Number.isSafeInteger(value) && value >= minimum

export const trimmedOrNull = (text: string | null | undefined): string | null => text?.trim() || null

/** What may be left out, without the blanks around it: null when nothing is left. */
export const writtenOrNone = (
  value: unknown,
  fits: (text: string) => boolean,
  code: string,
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

/** Far deeper than anything asked or recorded: what works on a value from outside must not reach the end of its stack. */
const DEEPEST = 100

/** Whether such a text or number stands anywhere in the value, keys included. What is nested too deep counts as one. */
const holdsAny = (value: unknown, isSuch: (found: string | number) => boolean, depth = 0): boolean => {
  if (typeof value === 'string' || typeof value === 'number') return isSuch(value)
  if (typeof value !== 'object' || value === null) return false
  if (depth === DEEPEST) return true
  // In loops: a count of thousands of lines is looked through while others wait.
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

/** Also a number that isn't finite: it is hashed as null, so whoever passes a signed entry on could put it in a null's place. */
export const holdsUnrecordable = (value: unknown): boolean =>
  holdsAny(value, found => (typeof found === 'string' ? unsafeText(found) : !Number.isFinite(found)))

/** Whether a number in it isn't finite. What is nested too deep counts as one. */
export const holdsInfinite = (value: unknown): boolean =>
  holdsAny(value, found => typeof found === 'number' && !Number.isFinite(found))

export const isTooDeep = (value: unknown): boolean => holdsAny(value, () => false)

export const refuseControlCharacters = (payload: unknown): void => {
  if (holdsUnsafe(payload)) {
    refuse('invalidText', "Text can't hold control characters: type it again, or take it out of the cell it came from.")
  }
}

/** The texts of a received entry, before anything is known of them. */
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

/** The id of a PC, a person or a key as it may stand in an entry. */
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
