import { entryIdOf } from './entry.ts'

/**
 * The one order of all entries of all PCs, computed from the entry alone: every PC finds the same.
 * What competes (a setting, a void, a price) is stored with the position of its entry, and positions are compared as
 * plain texts: the order shifted above zero in 17 digits, the PC's id, the sequence in 12 digits.
 */
export const ORDER_SHIFT = 2n ** 53n

const ORDER_DIGITS = 17
const SEQUENCE_DIGITS = 12

export interface Placed {
  readonly order: number
  readonly deviceId: string
  readonly sequence: number
}

export const replayPosition = ({ order, deviceId, sequence }: Placed): string =>
  `${(BigInt(order) + ORDER_SHIFT).toString().padStart(ORDER_DIGITS, '0')}|${deviceId}|${String(sequence).padStart(SEQUENCE_DIGITS, '0')}`

export const orderAt = (position: string): number => Number(BigInt(position.slice(0, ORDER_DIGITS)) - ORDER_SHIFT)

/** The PC whose entry stands there. */
export const deviceAt = (position: string): string => position.slice(ORDER_DIGITS + 1, -(SEQUENCE_DIGITS + 1))

export const sequenceAt = (position: string): number => Number(position.slice(-SEQUENCE_DIGITS))

/** The id of the entry that stands there. */
export const entryIdAt = (position: string): string => entryIdOf(deviceAt(position), sequenceAt(position))

/** Texts in the order of their code units, never by a language's rules. */
export const byCodeUnits = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0)

/**
 * Where the values of an adding stand: before every change, whatever the positions, since nobody changes what they have
 * not heard of. Of two addings of one thing, such as an owner set up on two PCs, the earlier still comes first.
 */
export const asAdded = (position: string): string => `+${position}`

/** What was only added so far stands before this, and every change after it. */
export const FIRST_CHANGE = '0'

/** Of positions, some of which are none. */
export const earliestAt = (...positions: readonly (string | null)[]): string | null =>
  positions.filter(position => position !== null).sort(byCodeUnits)[0] ?? null

/** After every position. */
export const END = '~'
