/**
 * A PC becomes one of a pharmacy's: with the owner's sign-in, or by a code that the owner approved. Its id and key are
 * made and kept before the cloud is asked, so that an answer that got lost can be fetched again with the same key.
 */
import { generateKeyPairSync, randomUUID } from 'node:crypto'
import { type Answer, type CloudClient, type DeviceBundle, isSetupBundle, proofFor, SetupError } from '@corvessa/cloud'
import { pcNameOf } from '@corvessa/domain-core/rules'
import { publicKeyOf } from '@corvessa/sync'
import type { DeviceSecrets } from '../../shared/device-secrets.ts'
import type { PendingPairing, PendingRegistration } from '../sealed-device.ts'

export const newPendingPairing = (cloudUrl: string): PendingPairing => ({
  cloudUrl,
  deviceId: randomUUID(),
  signingKey: generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
})

/** Registers this PC. `token` comes from the owner's sign-in. */
export const registerDevice = async (
  cloud: CloudClient,
  token: string,
  pending: PendingRegistration,
): Promise<DeviceSecrets> => {
  const { pharmacyId, signingKey, replacing } = pending
  const proof = await proofFor(cloud, pending, 'register')
  const asked = { pharmacyId, publicKey: publicKeyOf(signingKey), proof }
  const bundle = await cloud.register(token, replacing ? { ...asked, replaces: replacing.deviceId } : asked)
  return secretsFrom(bundle, pending)
}

/** Fetches the answer of a registration again. Null when the cloud has none for this key, or has ended it since. */
export const resumeRegistration = async (
  cloud: CloudClient,
  pending: PendingRegistration,
): Promise<DeviceSecrets | null> => {
  try {
    return secretsFrom(await cloud.bundle(await proofFor(cloud, pending, 'bundle')), pending)
  } catch (error) {
    if (error instanceof SetupError && ['refused', 'retired'].includes(error.failure.code)) return null
    throw error
  }
}

export const secretsFrom = (bundle: Answer<DeviceBundle>, pending: PendingRegistration): DeviceSecrets => {
  const { cloudUrl, deviceId, pharmacyId, signingKey, replacing } = pending
  const name = pcNameOf(pending.name) ?? pcNameOf(bundle.name)
  if (!isSetupBundle(bundle)) throw new SetupError({ code: 'internal' })
  const { businessId, receiptPrefix, pharmacyKey, pharmacy, taxRegistration, ownerSetup } = bundle
  const isOurs = bundle.deviceId === deviceId && bundle.pharmacyId === pharmacyId
  if (!isOurs || businessId === '' || receiptPrefix === '') throw new SetupError({ code: 'internal' })
  return {
    identity: { id: deviceId, businessId, pharmacyId, receiptPrefix },
    databaseKey: pharmacyKey,
    signingKey,
    registered: {
      cloudUrl,
      setup: ownerSetup && { owner: ownerSetup, pharmacy, taxRegistration },
      ...(name !== null && { name }),
      ...(replacing && { replacing }),
    },
  }
}
