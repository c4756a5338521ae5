/** PCs of one pharmacy for tests of the LAN process, each with its key; one of them is retired. */
import { generateKeyPairSync } from 'node:crypto'
import { type DeviceKey, ed25519Verifier, PharmacyKeys, publicKeyOf, signerOf } from '@corvessa/sync'
import type { ChannelOptions } from '../src/lan/channel.ts'
import { lanSecretsOf } from '../src/lan/secrets.ts'

const newKey = () => generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }).toString()
const signingKeys = new Map(['a', 'b', 'c', 'retired'].map(id => [id, newKey()]))

export const secrets = lanSecretsOf('07'.repeat(32))

export const deviceKeys: DeviceKey[] = [...signingKeys].map(([deviceId, signingKey]) => ({
  deviceId,
  pharmacyId: 'p',
  publicKey: publicKeyOf(signingKey),
  retiredAt: deviceId === 'retired' ? '2026-01-01T00:00:00.000Z' : null,
}))

/** Signs for a PC. One that isn't registered gets a new key. */
export const signerFor = (deviceId: string) => signerOf(signingKeys.get(deviceId) ?? newKey())

export const identityOf = (deviceId: string): Pick<ChannelOptions, 'identity' | 'check'> => ({
  identity: { deviceId, pharmacyId: 'p', psk: Buffer.from(secrets.psk, 'hex'), signer: signerFor(deviceId) },
  check: {
    keys: new PharmacyKeys({ pharmacyId: 'p', now: () => 0 }, deviceKeys).proofs,
    verifier: ed25519Verifier,
  },
})
