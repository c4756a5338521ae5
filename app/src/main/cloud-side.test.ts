import { CloudClient } from '@corvessa/cloud'
import { cutOff, openCloud, type StandInCloud } from '@corvessa/testing/cloud'
import { afterEach, expect, test, vi } from 'vitest'
import type { DeviceSecrets, Registration } from '../shared/device-secrets.ts'
import type { ToWriter } from '../shared/writer-messages.ts'
import { type CloudSideDeps, openCloudSide } from './cloud-side.ts'
import { newPendingPairing, registerDevice } from './setup/registration.ts'

let cloud: StandInCloud | null = null
afterEach(async () => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  await cloud?.close()
  cloud = null
})

const registeredPc = async ({ url, signUp }: StandInCloud): Promise<CloudSideDeps['secrets']> => {
  const { token, pharmacyId } = await signUp()
  const pending = { ...newPendingPairing(url), pharmacyId }
  const secrets = await registerDevice(new CloudClient({ baseUrl: url }), token, pending)
  return secrets as DeviceSecrets & { registered: Registration }
}

const open = (secrets: CloudSideDeps['secrets']) => {
  const told: ToWriter['type'][] = []
  const takeKeys = vi.fn<CloudSideDeps['takeKeys']>()
  const keep = vi.fn<CloudSideDeps['keep']>()
  const side = openCloudSide({ secrets, takeKeys, keep, toWriter: ({ type }) => void told.push(type) })
  return { side, told, takeKeys, keep }
}

test('a wrong list of keys is refused whole, and its time still counts', async () => {
  cloud = await openCloud()
  const secrets = await registeredPc(cloud)
  const { deviceId, publicKey } = cloud.accounts.pharmacies[0]!.pcs[0]!
  const key = { deviceId, publicKey, retiredAt: null, pharmacyId: secrets.identity.pharmacyId }
  const lists: Record<string, object> = {
    'of another pharmacy': { keys: [key, { ...key, deviceId: 'x', pharmacyId: 'x' }] },
    'without the PC that asks': { keys: [{ ...key, deviceId: 'x' }] },
    'without a version': { version: null },
    'of a version that no list comes after': { version: 1e300 },
    'with a prefix that is none': { keys: [{ ...key, receiptPrefix: 'a1' }] },
    'without word of a retirement': { keys: [{ ...key, retiredAt: undefined }] },
  }
  for (const [name, lie] of Object.entries(lists)) {
    void cloud.next('/api/devices/keys', async answer => {
      const { value, ...rest } = await answer()
      return { ...rest, value: { ...(value as object), ...lie } }
    })
    const { side, told, takeKeys } = open(secrets)
    await expect.poll(() => told, { message: name }).toEqual(['cloudTime'])
    expect(takeKeys, name).not.toHaveBeenCalled()
    side.cloudWanted()
    await expect.poll(() => told, { message: name }).toEqual(['cloudTime', 'cloudHeld', 'cloudTime'])
    expect(takeKeys.mock.calls, name).toMatchObject([[{ keys: [key], timeKeys: cloud.word.timeKeys }]])
  }
})

test("the Owner's first PIN is kept until the cloud has heard that it is set up here", async () => {
  cloud = await openCloud()
  const secrets = await registeredPc(cloud)
  expect(secrets.registered.setup).not.toBeNull()
  const { side, told, keep } = open(secrets)
  await expect.poll(() => told).toContain('cloudHeld')
  const unheard = cloud.next('/api/devices/setup-applied', cutOff)
  side.firstSetupDone()
  await unheard
  expect([keep.mock.calls, cloud.accounts.pharmacies[0]!.isSetUp]).toEqual([[], false])
  side.cloudWanted() // as the timer does, later
  await expect.poll(() => keep).toHaveBeenCalledOnce()
  expect(keep).toHaveBeenCalledWith({ ...secrets, registered: { ...secrets.registered, setup: null } })
  expect(cloud.accounts.pharmacies[0]!.isSetUp).toBe(true)
})

test('however often the keys are wanted, the cloud is asked at its pace', async () => {
  cloud = await openCloud()
  const secrets = await registeredPc(cloud)
  vi.useFakeTimers({ toFake: ['performance', 'setInterval', 'clearInterval'] })
  const asked = vi.fn(() => new Promise(() => {}))
  vi.stubGlobal('fetch', asked)
  const { side } = open(secrets)
  const after = (ms: number, want: () => void) => {
    vi.advanceTimersByTime(ms)
    want()
    return asked.mock.calls.length
  }
  expect([
    ...[after(0, side.keysWanted), after(10_000, side.keysWanted), after(10_000, side.keysWanted)],
    ...[after(1000, side.cloudWanted), after(4999, side.cloudWanted), after(1, side.cloudWanted)],
    ...[after(4000, side.keysWanted), after(569_999, () => {}), after(1, () => {})],
  ]).toEqual([2, 2, 2, 3, 3, 4, 5, 5, 6])
})
