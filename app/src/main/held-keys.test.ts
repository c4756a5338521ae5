import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { DeviceKey, HeldKeys } from '@corvessa/sync'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { NO_PROVEN, provenFrom } from '../shared/lan-proven.ts'
import { openHeldKeys } from './held-keys.ts'
import { writeSealedFile } from './sealed-file.ts'

const sealer = { seal: (text: string) => Buffer.from(text), unseal: (sealed: Uint8Array) => String(sealed) }
const key = (deviceId: string, changes: Partial<DeviceKey> = {}): DeviceKey => ({
  deviceId,
  pharmacyId: 'p',
  publicKey: deviceId,
  retiredAt: null,
  ...changes,
})
let file: string
beforeEach(() => {
  file = path.join(mkdtempSync(path.join(tmpdir(), 'keys-')), 'lan-keys.sealed')
})
afterEach(() => rmSync(path.dirname(file), { recursive: true }))

const open = (changed: (held: HeldKeys) => void = () => {}) => openHeldKeys({ file, sealer, changed })
const held = (value: unknown) => {
  writeSealedFile(file, sealer, value)
  return open().current()
}
const none = { version: 0, keys: [] }

test('the key list of the last run is used only when it is whole', () => {
  expect(open().current()).toEqual(none)
  const list = { version: 7, keys: [key('a', { receiptPrefix: 'AB' })] }
  expect(held(list)).toEqual(list)
  expect(held({ ...list, timeKeys: [{ kid: '1', publicKey: 'x' }, { kid: '' }] })).toMatchObject({
    timeKeys: [{ kid: '1', publicKey: 'x' }],
  })
  expect(held(list.keys)).toEqual({ ...list, version: 0 })
  expect(held({ ...list, version: 1e300 })).toEqual({ ...list, version: 0 })
  const { retiredAt: _, ...lacking } = key('a')
  const broken = [
    null,
    { ...list, version: '7' },
    { version: 7, keys: [lacking] },
    [key('a', { receiptPrefix: 'ABCDEFGHI' })],
  ]
  for (const value of broken) expect(held(value)).toEqual(none)
})

test('a PC that the cloud retires is shut out also when the disk takes nothing more', () => {
  held({ version: 7, keys: [key('a'), key('b')] })
  const told: HeldKeys[] = []
  const keys = open(changed => void told.push(changed))
  expect(keys.others('a')).toBe(true)
  keys.take({ version: 6, keys: [] })
  expect(told).toEqual([])
  keys.take({ version: 7, keys: [key('a'), key('b')] })
  expect(told).toHaveLength(1)

  mkdirSync(`${file}.partial`)
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  keys.take({ version: 8, keys: [key('a')] })
  expect(logged).toHaveBeenCalledWith("main: couldn't keep the pharmacy's keys", 'Error')
  logged.mockRestore()
  expect([told.length, keys.others('a')]).toEqual([2, false])
  expect(open().others('a')).toBe(true)
  rmSync(`${file}.partial`, { recursive: true })
  keys.take({ version: 8, keys: [key('a')] })
  expect(open().others('a')).toBe(false)
})

test('a PC set up afresh in another pharmacy takes that one’s keys, however old they are', () => {
  const timeKeys = [{ kid: '1', publicKey: 'x' }]
  held({ version: 7, keys: [key('a')], timeKeys })
  const keys = open()
  expect(keys.of('p')).toMatchObject({ version: 7 })
  expect(keys.of('q')).toEqual({ ...none, timeKeys })
  keys.take({ version: 3, keys: [key('b', { pharmacyId: 'q' })] })
  expect(open().of('q')).toMatchObject({ version: 3, keys: [{ deviceId: 'b' }] })
})

test('of the addresses kept from the last run those are used that can be', () => {
  const hosts = Array.from({ length: 100 }, (_, number) => `10.0.0.${number}`)
  const dial = { node: 'a', address: 'ws://10.0.0.1:1' }
  const proven = provenFrom({
    hosts: [...hosts, 'x'.repeat(257), 5],
    dials: [{ ...dial, more: 1 }, { node: 'b' }, null],
  })
  expect(proven).toEqual({ hosts: hosts.slice(-64), dials: [dial] })
  for (const value of [null, 5, [], { hosts: 'x' }]) expect(provenFrom(value)).toEqual(NO_PROVEN)
})
