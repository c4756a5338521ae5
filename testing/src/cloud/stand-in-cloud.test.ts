import { randomUUID } from 'node:crypto'
import { CloudClient, PAIRING_PHARMACY, type SetupFailure } from '@corvessa/cloud'
import {
  type CloudPurpose,
  cloudAudience,
  ed25519Verifier,
  isCloudHeld,
  isCloudTime,
  signDeviceProof,
  verifyCloudHeld,
  verifyCloudTime,
  verifyDeviceRetirement,
} from '@corvessa/sync'
import { afterEach, expect, test } from 'vitest'
import { makePcKey } from '../pharmacy-pc.ts'
import { answerLost, openCloud, SIGNUP, type StandInCloud } from './stand-in-cloud.ts'

/**
 * Opened anew by each test and closed after it, so that no accounts or PCs carry over.
 */
let cloud: StandInCloud
afterEach(() => cloud.close())

const openPcOf = (client: CloudClient) => {
  const deviceId = randomUUID()
  const key = makePcKey()
  return {
    deviceId,
    publicKey: key.publicKey,
    // Asks for a new challenge for each proof. The purpose becomes the proof's audience, which
    // ties it to one kind of request.
    proof: async (purpose: CloudPurpose, pharmacyId: string) =>
      signDeviceProof(key, {
        audience: cloudAudience(purpose),
        pharmacyId,
        deviceId,
        challenge: await client.challenge(),
      }),
  }
}

/**
 * Compares the failure's code alone, so that its other details may differ.
 */
const failing = (code: SetupFailure['code']) => expect.objectContaining({ failure: expect.objectContaining({ code }) })

test('a PC is registered once, however often it has to ask, and can prove all that it is told', async () => {
  cloud = await openCloud()
  const client = new CloudClient({ baseUrl: cloud.url })
  await client.signUp(SIGNUP)
  await expect(client.signUp(SIGNUP)).rejects.toEqual(failing('emailTaken'))
  const token = await client.signIn(SIGNUP.email, SIGNUP.password)
  const [pharmacy] = await client.pharmacies(token)
  const pharmacyId = pharmacy!.pharmacyId
  const [pc, other] = [openPcOf(client), openPcOf(client)]
  const register = async ({ publicKey, proof } = pc, replaces?: string) =>
    client.register(token, { pharmacyId, publicKey, proof: await proof('register', pharmacyId), replaces })

  // The cloud doesn't know this PC's id yet, so its proof is refused.
  await expect(client.bundle(await pc.proof('bundle', pharmacyId))).rejects.toEqual(failing('refused'))
  // Has to be set before the request that it is to disturb. The cloud does the work, but the
  // client sees only a lost connection, hence `offline`. Awaiting `worked` afterwards makes sure
  // that the registration is done before the bundle is asked for.
  const worked = cloud.next('/api/devices/register', answerLost)
  await expect(register()).rejects.toEqual(failing('offline'))
  await worked
  const bundle = await client.bundle(await pc.proof('bundle', pharmacyId))
  expect(bundle).toMatchObject({ deviceId: pc.deviceId, receiptPrefix: 'AA', ownerSetup: { name: SIGNUP.ownerName } })
  // Still AA: a second registration would have got AB.
  expect(await register()).toMatchObject({ pharmacyKey: bundle.pharmacyKey, receiptPrefix: 'AA' })

  const { version: before } = await client.keys(await pc.proof('keys', pharmacyId))
  // The new PC gets AB, since the list already holds one, and the first PC is now marked as
  // leaving.
  expect(await register(other, pc.deviceId)).toMatchObject({ pharmacyKey: bundle.pharmacyKey, receiptPrefix: 'AB' })
  const replace = async (retireNow: boolean) =>
    client.replace({ proof: await other.proof('replace', pharmacyId), retireNow, onLan: false })
  // The old PC never synced, so the cloud has no count of its entries and can't take it for
  // drained. It would stay so until `retireNow`.
  expect(await replace(false)).toMatchObject({ state: 'draining' })
  const { retirement } = await replace(true)
  const list = await client.keys(await other.proof('keys', pharmacyId))
  // Raised twice since: by the new registration and by the retirement.
  expect(list.version).toBeGreaterThan(Number(before))
  const { timeKeys } = cloud.word
  expect(list).toMatchObject({ timeKeys, keys: [{ retirement }, { retirement: null }] })
  expect(verifyDeviceRetirement(retirement, timeKeys, ed25519Verifier)).toBe(true)
  expect(isCloudTime(list.cloudTime) && verifyCloudTime(list.cloudTime, timeKeys, ed25519Verifier)).toBe(true)
  expect(isCloudHeld(list.held) && verifyCloudHeld(list.held, timeKeys, ed25519Verifier)).toBe(true)
  // The retired PC's proof is still recognised, so it hears `retired` and not the plain `refused`
  // of an unknown one.
  await expect(client.keys(await pc.proof('keys', pharmacyId))).rejects.toEqual(failing('retired'))
})

test('a PC joins by the code that its owner approves, and picks up what sets it up as often as the answer is lost', async () => {
  cloud = await openCloud()
  await cloud.signUp()
  const client = new CloudClient({ baseUrl: cloud.url })
  const pc = openPcOf(client)
  const ask = async () =>
    String((await client.askCode({ publicKey: pc.publicKey, proof: await pc.proof('pairing', PAIRING_PHARMACY) })).code)
  const pickUp = async (purpose: CloudPurpose = 'pairingPickup') =>
    client.pickUp(await pc.proof(purpose, PAIRING_PHARMACY))

  // No code has been asked for yet, so there is nothing to report on.
  await expect(client.pairingStatus(pc.deviceId)).rejects.toEqual(failing('codeGone'))
  const code = await ask()
  expect(await client.pairingStatus(pc.deviceId)).toMatchObject({ state: 'waiting' })
  await expect(pickUp()).rejects.toEqual(failing('refused'))
  // Typed as an owner might, in lower case and with a dash: ABCDEFGH is approved as abcd-efgh.
  cloud.approve(`${code.slice(0, 4)}-${code.slice(4)}`.toLowerCase(), 'Back counter')
  // Asking for a code again after the approval must not undo it.
  await ask()
  expect(await client.pairingStatus(pc.deviceId)).toEqual({ state: 'approved' })
  // The proof is valid but made for another purpose, so it doesn't open the pickup.
  await expect(pickUp('pairing')).rejects.toEqual(failing('refused'))
  void cloud.next('/api/devices/pairing/pickup', answerLost)
  await expect(pickUp()).rejects.toEqual(failing('offline'))
  // The repeated pickup gives the same PC, still with the first prefix and the name from the
  // approval.
  expect(await pickUp()).toMatchObject({ deviceId: pc.deviceId, name: 'Back counter', receiptPrefix: 'AA' })
})
