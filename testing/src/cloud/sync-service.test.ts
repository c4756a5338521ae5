import { CloudClient, SyncClient } from '@corvessa/cloud'
import {
  cloudAudience,
  ed25519Verifier,
  heldOf,
  type SyncNodeOptions,
  signDeviceProof,
  verifyCloudHeld,
} from '@corvessa/sync'
import { afterEach, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { keysOf, openPc, openSync, signedChain } from '../index.ts'
import { openCloud, SIGNUP, type StandInCloud } from './stand-in-cloud.ts'

let cloud: StandInCloud
afterEach(() => cloud.close())

test('what a PC records reaches the others through the cloud, which says so, and lets it go only then', async () => {
  cloud = await openCloud()
  const { token, pharmacyId, businessId } = await cloud.signUp()
  const client = new CloudClient({ baseUrl: cloud.url })
  // Opens a PC and registers its own key with the cloud, without which the cloud would refuse its
  // sync proof.
  const open = async (name: string) => {
    const pc = await openPc(name, { device: { id: `pc-${name}`, pharmacyId, businessId, receiptPrefix: 'AA' } })
    const { publicKey, sign } = pc.key
    const claim = { audience: cloudAudience('register'), pharmacyId, deviceId: `pc-${name}` }
    const proof = await signDeviceProof({ sign }, { ...claim, challenge: await client.challenge() })
    await client.register(token, { pharmacyId, publicKey, proof })
    return pc
  }
  const [a, b] = [await open('a'), await open('b')]
  const keys = keysOf([a, b])
  const connect = (pc: typeof a, more?: Partial<SyncNodeOptions>) => {
    const { node } = openSync(pc, { keyOf: id => ({ ...keys.keyOf(id)!, pharmacyId }) }, more)
    const socket = new WebSocket(`${cloud.url.replace('http', 'ws')}/api/sync`)
    const wire = { end: () => socket.close(), pause: () => socket.pause(), resume: () => socket.resume() }
    const sync = new SyncClient(
      { ...wire, send: frame => socket.send(frame) },
      {
        deviceId: pc.core.device.id,
        pharmacyId,
        sign: pc.key.sign,
        verifier: ed25519Verifier,
        node,
        timeKeys: () => cloud.word.timeKeys,
        nonce: () => 'n'.repeat(43),
        rawNow: Date.now,
        onTime: () => {},
        onOpen: () => {},
      },
    )
    socket.on('message', frame => sync.received(String(frame)))
    return sync
  }

  // Put straight into the log of a before it connects, so the cloud can't have these entries yet.
  const chain = signedChain('pc-a', a.key, 300, () => ({ pharmacyId }))
  await a.core.log.receive(chain)
  const owner = await client.ownerSignIn(SIGNUP.email, SIGNUP.password)
  const putAway = () => client.retirePc(owner, pharmacyId, 'pc-a', 'unused')
  // PC a isn't connected and no report of it has arrived, so its count is unknown and it can't be
  // retired yet.
  expect(await putAway()).toMatchObject({ state: 'draining' })
  const heard = vi.fn(() => true)
  connect(b, { cloudHeld: { latest: () => null, heard } })
  const fromA = connect(a)
  await expect.poll(() => b.core.log.heads()).toMatchObject([{ sequence: 300 }])
  // Statements that came earlier may cover fewer entries, so this waits until the latest one names
  // entry 300 with its hash.
  const held = await vi.waitFor(() => {
    const [latest] = heard.mock.lastCall as unknown as [Parameters<typeof heldOf>[0]]
    expect(heldOf(latest, 'pc-a')).toEqual({ sequence: 300, hash: chain.at(-1)?.hash })
    return latest
  }, 60_000)
  expect(verifyCloudHeld(held, cloud.word.timeKeys, ed25519Verifier)).toBe(true)

  // The same request again: a now says that it wrote 300 and the cloud holds 300, so it is retired
  // without data loss. `held` names that last entry.
  const { retirement } = await putAway()
  expect(retirement).toMatchObject({ reason: 'unused', held: [300, chain.at(-1)?.correctedTime], dataLoss: false })
  // Retiring changes the key list, which makes the sync service end the connection of a with this
  // reason.
  await expect.poll(() => fromA.ended).toEqual({ by: 'cloud', reason: 'retired' })
  await Promise.all([a.close(), b.close()])
})
