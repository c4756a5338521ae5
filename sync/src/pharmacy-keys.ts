/**
 * The keys of a pharmacy's PCs, by which their signatures are checked. The cloud registers each PC's key. Its list is
 * fetched now and then, and merged into the one that is here: a PC's key never changes, and a retired PC stays retired. A PC
 * that the list no longer names is retired too. What it signed before still counts.
 */
import { fields, isText, maybe, orNone } from '@corvessa/domain-core/signed'
import { publicKeyOf } from './ed25519.ts'
import type { TimeKey } from './statements.ts'
import type { KeyList, KeyRecord } from './verify-entries.ts'

export interface DeviceKey {
  deviceId: string
  pharmacyId: string
  /** SPKI DER, in base64. */
  publicKey: string
  receiptPrefix?: string
  /** ISO 8601, in UTC. */
  retiredAt: string | null
}

export interface HeldKeys {
  /** When the cloud last registered or retired a PC. */
  version: number
  keys: DeviceKey[]
  timeKeys?: TimeKey[]
}

export const NO_KEYS: HeldKeys = { version: 0, keys: [] }
export const MAX_TIME_KEYS = 1000

const earlier = (a: string | null, b: string | null): string | null => {
  if (a === null || b === null) return a ?? b
  return a < b ? a : b
}

const isTimeKey = fields<TimeKey>({
  kid: (value): value is string => isText(value) && /^[A-Za-z0-9_-]{1,32}$/.test(value),
  publicKey: (value): value is string => isText(value) && value.length <= 100,
})

/** Reads the cloud's keys from a value that came from outside. */
export const timeKeysIn = (value: unknown): TimeKey[] =>
  Array.isArray(value) ? value.filter(isTimeKey).slice(-MAX_TIME_KEYS) : []

export const isDeviceKey = fields<DeviceKey>({
  deviceId: isText,
  pharmacyId: isText,
  publicKey: isText,
  receiptPrefix: maybe((value): value is string => isText(value) && /^[A-Z]{1,8}$/.test(value)),
  retiredAt: orNone(isText),
})

export const mergeKeys = (held: HeldKeys, list: readonly DeviceKey[], version: number, now: string): HeldKeys => {
  if (version < held.version) return held
  const listed = new Map<string, DeviceKey>()
  for (const key of list) if (!listed.has(key.deviceId)) listed.set(key.deviceId, key)
  const keys = held.keys.map(key => {
    const named = listed.get(key.deviceId)
    listed.delete(key.deviceId)
    const receiptPrefix = key.receiptPrefix ?? named?.receiptPrefix
    const retiredAt = named ? earlier(key.retiredAt, named.retiredAt) : (key.retiredAt ?? now)
    return { ...key, ...(receiptPrefix !== undefined && { receiptPrefix }), retiredAt }
  })
  return { ...held, version, keys: [...keys, ...listed.values()] }
}

export const withOwnKey = (list: readonly DeviceKey[], own: DeviceKey): DeviceKey[] =>
  list.some(({ deviceId }) => deviceId === own.deviceId) ? [...list] : [...list, own]

export const withTimeKeys = (held: HeldKeys, timeKeys: readonly TimeKey[]): HeldKeys => {
  const known = new Map((held.timeKeys ?? []).map(key => [key.kid, key]))
  const before = known.size
  for (const key of timeKeys) if (!known.has(key.kid)) known.set(key.kid, key)
  return known.size === before ? held : { ...held, timeKeys: [...known.values()].slice(-MAX_TIME_KEYS) }
}

export const ownKey = (deviceId: string, pharmacyId: string, signingKey: string): DeviceKey => ({
  deviceId,
  pharmacyId,
  publicKey: publicKeyOf(signingKey),
  retiredAt: null,
})

export interface PharmacyKeysOptions {
  pharmacyId: string
  now: () => number
  /** This PC's own key, which counts even while the cloud's list lacks it. */
  own?: DeviceKey
}

export class PharmacyKeys {
  private readonly options: PharmacyKeysOptions
  held = NO_KEYS
  private keys = new Map<string, DeviceKey>()

  constructor(options: PharmacyKeysOptions, list: readonly DeviceKey[], version = 0) {
    this.options = options
    this.replace(list, version)
  }

  /** Merges the cloud's list. Answers whether a PC, a key or a retirement is new. */
  replace(list: readonly DeviceKey[], version = this.held.version): boolean {
    const { pharmacyId, own, now } = this.options
    const ours = list.filter(key => key.pharmacyId === pharmacyId)
    const merged = mergeKeys(this.held, own ? withOwnKey(ours, own) : ours, version, new Date(now()).toISOString())
    if (merged === this.held) return false
    const before = this.keys
    this.held = merged
    this.keys = new Map(merged.keys.map(key => [key.deviceId, key]))
    return (
      before.size !== this.keys.size ||
      merged.keys.some(({ deviceId, publicKey, retiredAt }) => {
        const known = before.get(deviceId)
        return known?.publicKey !== publicKey || known.retiredAt !== retiredAt
      })
    )
  }

  /** Whether the PC is one of the pharmacy's and not retired, so that it may prove itself to others. */
  mayProve(deviceId: string): boolean {
    return this.registered(deviceId, false) !== null
  }

  registered(deviceId: string, retiredToo: boolean): KeyRecord | null {
    const key = this.keys.get(deviceId)
    if (!key || (key.retiredAt !== null && !retiredToo)) return null
    const retiredAt = Date.parse(key.retiredAt ?? '')
    return {
      pharmacyId: key.pharmacyId,
      publicKey: key.publicKey,
      retiredAt: Number.isNaN(retiredAt) ? null : retiredAt,
    }
  }

  /** For checking entries and reports, also those of retired PCs. */
  readonly entries: KeyList = { keyOf: deviceId => this.registered(deviceId, true) }
  /** For checking proofs of PCs, but not of retired ones. */
  readonly proofs: KeyList = { keyOf: deviceId => this.registered(deviceId, false) }
}
