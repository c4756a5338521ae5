import { entryIdOf } from './entry.ts'

/**
 * Puts all entries of all PCs in one order, the same on every PC, since it follows from the entry alone. Values that
 * compete, as two prices, are stored with the position of their entry. Positions are compared as texts: `order` shifted
 * above zero in 17 digits, the PC's id, and the sequence in 12 digits.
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

/** The PC whose entry has the position. */
export const deviceAt = (position: string): string => position.slice(ORDER_DIGITS + 1, -(SEQUENCE_DIGITS + 1))

export const sequenceAt = (position: string): number => Number(position.slice(-SEQUENCE_DIGITS))

/** The id of the entry that has the position. */
export const entryIdAt = (position: string): string => entryIdOf(deviceAt(position), sequenceAt(position))

/** Compares texts by their code units, not by the rules of a language. */
export const byCodeUnits = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0)

/**
 * The position of a value that came with the thing itself, as a new person's name: before that of every change, whatever the
 * clocks said, since nobody changes what they have never heard of. Of two entries that add the same thing, as an owner who
 * was set up on two PCs, the earlier still comes first.
 */
export const asAdded = (position: string): string => `+${position}`

/** After every `asAdded`, and before every change. */
export const FIRST_CHANGE = '0'

/** The earliest of the positions that aren't null. */
export const earliestAt = (...positions: readonly (string | null)[]): string | null =>
  positions.filter(position => position !== null).sort(byCodeUnits)[0] ?? null

/** After every position. */
export const END = '~'
