/**
 * This PC's identity and secrets: one file, sealed so that only this user of this PC can read it, which the main process
 * alone reads and writes. Before the PC is registered, the same file holds how far that has come. It is never repaired or
 * deleted: losing it would lose the key of the pharmacy's records. Only a retired PC's is put aside.
 */

import { generateKeyPairSync, randomBytes, randomInt, randomUUID } from 'node:crypto'
import { isRecord } from '@corvessa/domain-core/signed'
import { type DeviceSecrets, type Registration, SELF_NAMED_PHARMACY } from '../shared/device-secrets.ts'
import { bytesOf, type TextSealer, writeSealedFile } from './sealed-file.ts'

/** A registration sent to the cloud whose answer is not kept yet: with the same key it can be fetched again. */
export interface PendingRegistration extends PendingPairing {
  pharmacyId: string
  /** The PC that this one replaces, as the owner chose. Kept for when the cloud's answer has to be fetched again. */
  replacing?: Registration['replacing']
  name?: string
}

/** A PC that waits for the Owner to approve its code; until then it has no pharmacy. */
export interface PendingPairing {
  cloudUrl: string
  deviceId: string
  signingKey: string
}

/** What the file holds. In the file a device's secrets have no key around them, the other two have theirs. */
export type SealedDevice = { device: DeviceSecrets } | { pending: PendingRegistration } | { pairing: PendingPairing }

export const readSealedDevice = (file: string, sealer: TextSealer): SealedDevice | null => {
  const bytes = bytesOf(file)
  if (!bytes) return null
  const value = unsealed(file, bytes, sealer)
  if (isRecord(value) && 'pending' in value) {
    if (isPendingRegistration(value.pending)) return { pending: value.pending }
    throw new Error(`${file} isn't a Device being registered.`)
  }
  if (isRecord(value) && 'pairing' in value) {
    if (isPendingPairing(value.pairing)) return { pairing: value.pairing }
    throw new Error(`${file} isn't a PC asking to join by a code.`)
  }
  if (isDeviceSecrets(value)) return { device: value }
  throw new Error(`${file} isn't a Device's secrets.`)
}

const unsealed = (file: string, bytes: Buffer, sealer: TextSealer): unknown => {
  try {
    return JSON.parse(sealer.unseal(bytes))
  } catch (cause) {
    throw new Error(`${file} can't be opened by this user on this PC, or is damaged.`, { cause })
  }
}

export const writeSealedDevice = (file: string, sealer: TextSealer, sealed: SealedDevice): void =>
  writeSealedFile(file, sealer, 'device' in sealed ? sealed.device : sealed)

/** For a run on made-up data: it needs no cloud, and keeps the secrets that it makes for itself. */
export const loadOrCreateDeviceSecrets = (file: string, sealer: TextSealer): DeviceSecrets => {
  const sealed = readSealedDevice(file, sealer)
  if (sealed && !('device' in sealed)) throw new Error(`${file} is a Device still being registered.`)
  if (sealed) return sealed.device
  const device = createSelfNamedSecrets()
  writeSealedDevice(file, sealer, { device })
  return device
}

/** Without I and O, which read as digits. */
const LETTERS = 'ABCDEFGHJKLMNPQRSTUVWXYZ'

const randomLetters = (count: number): string =>
  Array.from({ length: count }, () => LETTERS[randomInt(LETTERS.length)]).join('')

const createSelfNamedSecrets = (): DeviceSecrets => ({
  identity: {
    id: randomUUID(),
    businessId: `local-business-${randomUUID()}`,
    pharmacyId: `${SELF_NAMED_PHARMACY}${randomUUID()}`,
    receiptPrefix: randomLetters(3),
  },
  databaseKey: randomBytes(32).toString('hex'),
  signingKey: generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
})

const hasTexts = (value: unknown, ...members: string[]): boolean =>
  isRecord(value) && members.every(member => typeof value[member] === 'string' && value[member] !== '')

const isPendingPairing = (value: unknown): value is PendingPairing =>
  hasTexts(value, 'cloudUrl', 'deviceId', 'signingKey')

const isPendingRegistration = (value: unknown): value is PendingRegistration =>
  isPendingPairing(value) && hasTexts(value, 'pharmacyId')

const isDeviceSecrets = (value: unknown): value is DeviceSecrets =>
  isRecord(value) &&
  hasTexts(value.identity, 'id', 'businessId', 'pharmacyId', 'receiptPrefix') &&
  /^[0-9a-f]{64}$/.test(String(value.databaseKey)) &&
  hasTexts(value, 'signingKey') &&
  (value.registered === undefined || isRegistration(value.registered))

/** `setup` must be there: it is null when nothing is left to set up. */
const isRegistration = (value: unknown): boolean =>
  hasTexts(value, 'cloudUrl') && isRecord(value) && (value.setup === null || isRecord(value.setup))
