import { type CloudHeld, cloudHeldText } from '@corvessa/sync'
import { openCloudKey } from '@corvessa/testing'
import { expect, test } from 'vitest'
import { relayTellingChain } from './watched-log.ts'

const cloud = openCloudKey()
const publicKey = cloud.publicKey.export({ format: 'der', type: 'spki' }).toString('base64')
const NOW = 10_000_000

const heldAt = (t: number, pharmacyId = 'p'): CloudHeld => {
  const unsigned = { pharmacyId, heads: [['pc', 7, 'hash']] as CloudHeld['heads'], t, kid: cloud.kid }
  return { ...unsigned, sig: cloud.signed(cloudHeldText(unsigned)) }
}

test.each<[string, CloudHeld, unknown[]]>([
  ['fresh', heldAt(NOW - 1000), [{ sequence: 7, hash: 'hash' }, true]],
  ['old', heldAt(NOW - 300_000), [{ sequence: 7, hash: 'hash' }, false]],
  ["another pharmacy's", heldAt(NOW, 'q'), []],
  ['forged', { ...heldAt(NOW), t: NOW + 1 }, []],
])("this PC's chain hears what the cloud holds of it, whoever relays it: %s", async (_, held, expected) => {
  const said: unknown[] = []
  const relay = relayTellingChain(
    { latest: () => null, heard: () => false },
    { cloudSaid: async (...word) => void said.push(...word) },
    { pharmacyId: 'p', deviceId: 'pc', timeKeys: () => [{ kid: cloud.kid, publicKey }], now: () => NOW },
  )
  expect(await relay.heard(held, 'b')).toBe(false)
  expect(said).toEqual(expected)
})
