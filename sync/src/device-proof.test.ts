import { generateKeyPairSync } from 'node:crypto'
import { expect, test } from 'vitest'
import { deviceProofText, hubAudience, signDeviceProof, verifyDeviceProof } from './device-proof.ts'
import { ed25519Verifier, publicKeyOf, signerOf } from './ed25519.ts'
import { PharmacyKeys } from './pharmacy-keys.ts'
import { ReconnectLimit } from './reconnect-limit.ts'

const signingKey = generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }).toString()
const publicKey = publicKeyOf(signingKey)
const claim = { audience: hubAudience('b'), pharmacyId: 'p', deviceId: 'a', challenge: 'c'.repeat(43) }

test('what a PC signs to prove itself is one text, whatever else comes with the claim', () => {
  const { challenge, ...rest } = claim
  expect(deviceProofText({ challenge, ...rest, more: 1 } as typeof claim)).toBe(
    `{"audience":"hub:b","challenge":"${challenge}","deviceId":"a","kind":"corvessa-device-proof","pharmacyId":"p","version":1}`,
  )
})

test.each([
  ['ok', {}, {}],
  ['ok', { more: 'unsigned' }, {}],
  ['malformed', { challenge: 'c'.repeat(21), audience: 'hub:x' }, {}],
  ['malformed', { challenge: `${'c'.repeat(42)}=` }, {}],
  ['malformed', { audience: 'a'.repeat(129) }, {}],
  ['malformed', { signature: 'AAAA===' }, {}],
  ['notForUs', { audience: 'hub:c' }, {}],
  ['notForUs', { challenge: 'd'.repeat(22) }, {}],
  ['notForUs', { deviceId: 'retired' }, {}],
  ['wrongPharmacy', { pharmacyId: 'q', deviceId: 'retired' }, {}],
  ['unknownDevice', { deviceId: 'retired' }, { deviceId: 'retired' }],
  ['unknownDevice', { deviceId: 'stranger' }, { deviceId: 'stranger' }],
  ['wrongPharmacy', { pharmacyId: 'q' }, { pharmacyId: 'q' }],
  ['badSignature', { deviceId: 'damaged' }, { deviceId: 'damaged' }],
  ['badSignature', { deviceId: 'c' }, { deviceId: 'c' }],
])('a proof is %s with %j, where %j is expected', async (verdict, changes, expecting) => {
  const key = { pharmacyId: 'p', publicKey, retiredAt: null }
  const keys = new PharmacyKeys({ pharmacyId: 'p', now: () => 0 }, [
    { ...key, deviceId: 'a' },
    { ...key, deviceId: 'c' },
    { ...key, deviceId: 'damaged', publicKey: 'no key' },
    { ...key, deviceId: 'retired', retiredAt: '2026-01-01T00:00:00.000Z' },
  ])
  const proof = { ...(await signDeviceProof(signerOf(signingKey), claim)), ...changes }
  const answer = verifyDeviceProof(proof, { ...claim, ...expecting }, keys.proofs, ed25519Verifier)
  expect(answer.ok ? 'ok' : answer.reason).toBe(verdict)
})

test('a PC may do a thing six times in any minute, and what was refused does not count', () => {
  let now = 0
  const limit = new ReconnectLimit(() => now, { keys: 2 })
  const tries = (count: number) => Array.from({ length: count }, () => limit.allow('a')).filter(Boolean).length
  expect(tries(7)).toBe(6)
  now = 59_999
  expect(tries(1)).toBe(0)
  now = 60_000
  expect(tries(7)).toBe(6)
  limit.allow('b')
  expect(tries(1)).toBe(0) // refused, but remembered longer than b
  limit.allow('c')
  expect(tries(1)).toBe(0)
  limit.allow('b')
  limit.allow('c')
  expect(tries(1)).toBe(1)
})
