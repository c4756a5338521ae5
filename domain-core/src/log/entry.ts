import { isPlainId, isWholeNumber } from '../vocabulary/checks.ts'

/**
 * An entry is one signed change made by one PC. The hash covers every field but itself and the signature, and names the
 * entry before it, so a PC's entries form one chain that nobody can alter unseen.
 */
export interface Entry<P = unknown> {
  /** The PC's id, "-" and the sequence. */
  id: string
  pharmacyId: string
  deviceId: string
  /** Its place in the PC's chain, from 1. */
  sequence: number
  /** The PC's own clock. Kept with the entry; no rule reads it. */
  rawTime: number
  /** The corrected clock: the time that people are shown. */
  correctedTime: number
  /** What orders it among all PCs' entries, before the PC's id and the sequence. Never goes back along a chain. */
  order: number
  timeProof: string
  type: string
  version: number
  payload: P
  previousHash: string | null
  hash: string
  signature: string
}

/** For each PC whose entries were held when a change was made: how far. Sorted by PC. */
export type SeenVector = [deviceId: string, sequence: number][]

/** More than any pharmacy has, and few enough to be looked through for every change. */
const MOST_PCS = 1000

export const isSeenVector = (value: unknown): value is SeenVector =>
  Array.isArray(value) &&
  value.length <= MOST_PCS &&
  value.every(pair => Array.isArray(pair) && pair.length === 2 && isPlainId(pair[0]) && isWholeNumber(pair[1], 0))

export const entryIdOf = (deviceId: string, sequence: number): string => `${deviceId}-${sequence}`
