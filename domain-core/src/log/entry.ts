import { isPlainId, isWholeNumber } from '../vocabulary/checks.ts'

/**
 * One signed change that one PC has made. Its hash covers all its members but the signature, and it names the hash of the
 * entry before it. So the entries of a PC form a chain, in which nothing can be changed or left out unnoticed.
 */
export interface Entry<P = unknown> {
  /** The PC's id, "-" and the sequence. */
  id: string
  pharmacyId: string
  deviceId: string
  /** Its place in the PC's chain, from 1. */
  sequence: number
  /** The PC's own clock. Kept for people who look into a fault; no rule reads it. */
  rawTime: number
  /** The corrected clock: the time that people are shown. */
  correctedTime: number
  /** What the entries of all PCs are sorted by first: see position.ts. It never goes back along a chain. */
  order: number
  timeProof: string
  type: string
  version: number
  payload: P
  previousHash: string | null
  hash: string
  signature: string
}

/** What a PC had heard when it made a change: for each PC, the sequence of its newest entry there. Sorted by PC. */
export type SeenVector = [deviceId: string, sequence: number][]

/** More PCs than any pharmacy has, and few enough to look through for every change. */
const MOST_PCS = 1000

export const isSeenVector = (value: unknown): value is SeenVector =>
  Array.isArray(value) &&
  value.length <= MOST_PCS &&
  value.every(pair => Array.isArray(pair) && pair.length === 2 && isPlainId(pair[0]) && isWholeNumber(pair[1], 0))

export const entryIdOf = (deviceId: string, sequence: number): string => `${deviceId}-${sequence}`
