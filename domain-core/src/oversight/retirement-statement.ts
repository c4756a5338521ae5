/**
 * The cloud's signed statement that a PC no longer belongs to the pharmacy. PCs record it and pass it on unchanged. Only the
 * cloud can make one.
 */
import { canonicalJson } from '../log/canonical-json.ts'
import { isPlainId, isWholeNumber, type Unchecked } from '../vocabulary/checks.ts'
import { isOneOf } from '../vocabulary/lists.ts'

const RETIREMENT_REASONS = ['replaced', 'lost', 'stolen', 'unused'] as const

export interface DeviceRetirement {
  pharmacyId: string
  deviceId: string
  retiredAt: number
  reason: (typeof RETIREMENT_REASONS)[number]
  /** The PC that took its place: set exactly when it was replaced. */
  replacedBy: string | null
  /** The newest of its entries that the cloud held, and that entry's time. */
  held: readonly [sequence: number, at: number] | null
  /** Whether what it made after `held` may be lost. */
  dataLoss: boolean
  /** The owner who retired it, when known. */
  by: string | null
  kid: string
  sig: string
}

/** The text that the cloud signs. Every PC forms it anew from the statement's own members. */
export const retirementText = ({
  pharmacyId,
  deviceId,
  retiredAt,
  reason,
  replacedBy,
  held,
  dataLoss,
  by,
  kid,
}: Omit<DeviceRetirement, 'sig'>): string =>
  `corvessa-device-retired/1\n${canonicalJson({ pharmacyId, deviceId, retiredAt, reason, replacedBy, held, dataLoss, by, kid })}`

/** Whether the value has the form of such a statement. Its signature isn't checked here. */
export const isRetirementStatement = (value: unknown): value is DeviceRetirement => {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return false
  const {
    pharmacyId,
    deviceId,
    retiredAt,
    reason,
    replacedBy,
    held,
    dataLoss,
    by,
    kid,
    sig,
  }: Unchecked<DeviceRetirement> = value
  return (
    [pharmacyId, deviceId, kid, sig].every(isPlainId) &&
    isWholeNumber(retiredAt, 1) &&
    isOneOf(RETIREMENT_REASONS, reason) &&
    (reason === 'replaced' ? isPlainId(replacedBy) && replacedBy !== deviceId : replacedBy === null) &&
    (held === null || isHeld(held)) &&
    typeof dataLoss === 'boolean' &&
    (by === null || isPlainId(by))
  )
}

const isHeld = (value: unknown): boolean =>
  Array.isArray(value) && value.length === 2 && isWholeNumber(value[0], 1) && Number.isSafeInteger(value[1])
