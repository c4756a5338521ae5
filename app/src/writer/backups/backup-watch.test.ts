import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { CloudHeld, TimeKey } from '@corvessa/sync'
import { openCloudKey, openPc, PHARMACY, type PharmacyPc } from '@corvessa/testing'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openBackupWatch } from './backup-watch.ts'

const DAY = 86_400_000
const cloud = openCloudKey()
const { pharmacyId } = PHARMACY

let folder: string
let pc: PharmacyPc
let timeKeys: TimeKey[]
beforeEach(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'watch-'))
  pc = await openPc('a')
  timeKeys = [cloud.timeKey]
})
afterEach(async () => {
  await pc.close()
  rmSync(folder, { recursive: true })
})

const watch = () =>
  openBackupWatch({
    core: pc.core,
    pharmacyId,
    deviceId: pc.core.device.id,
    timeKeys: () => timeKeys,
    now: () => pc.clock.now,
    file: path.join(folder, 'cloud-held.json'),
  })

const record = async (entries: number) => {
  for (let entry = 0; entry < entries; entry++) {
    await pc.core.noteClockChange({ change: 'setBack', source: 'own', by: -600_000 })
  }
}

/** The cloud's statement that it has this PC's entries up to a sequence. */
const held = async (sequence: number, change: Partial<CloudHeld> = {}): Promise<CloudHeld> => {
  const { id } = pc.core.device
  const [entry] = await pc.core.log.read(id, sequence - 1, 1)
  const heads: CloudHeld['heads'] = entry && sequence > 0 ? [[id, sequence, entry.hash]] : []
  return cloud.held({ pharmacyId, heads, t: pc.clock.now, ...change })
}

test("this PC's records count as backed up as far as the cloud's newest word shows them", async () => {
  await record(5)
  const { relay, status, close } = watch()
  expect(await status()).toMatchObject({ registered: true, entries: 5, sales: 0, backedUpAt: null })

  const other = await held(0)
  expect(relay.heard(other, 'cloud')).toBe(true)
  // It holds records, but none of this PC's.
  expect(await status()).toMatchObject({ entries: 5, backedUpAt: null })

  const three = await held(3)
  expect(relay.heard({ ...three, t: three.t + 1 }, 'cloud')).toBe(false)
  expect(relay.heard(await held(3, { pharmacyId: 'q' }), 'cloud')).toBe(false)
  expect(relay.heard({ ...three, kid: 'another' }, 'cloud')).toBe(false)
  expect(relay.heard(three, 'cloud')).toBe(true)
  expect(await status()).toMatchObject({ entries: 2, oldestAt: pc.clock.now, backedUpAt: three.t })
  expect(await status({ heldUpTo: 4 })).toMatchObject({ retired: true, entries: 1 })
  expect(relay.heard(await held(2, { t: three.t + DAY }), 'cloud')).toBe(false)
  await close()

  const keys = timeKeys.splice(0)
  const again = watch()
  expect(await again.status()).toMatchObject({ entries: 5, backedUpAt: null })
  timeKeys = keys
  again.keysChanged()
  expect(await again.status()).toMatchObject({ entries: 2, backedUpAt: three.t })

  // A statement with an entry that isn't in this PC's chain.
  const strange = await held(0, { heads: [[pc.core.device.id, 5, 'f'.repeat(64)]] })
  expect(again.relay.heard(strange, 'cloud')).toBe(true)
  expect(await again.status()).toMatchObject({ entries: 5, backedUpAt: null })
  await again.close()
})

test('the owners are told once of each backlog that has waited for more than fourteen days', async () => {
  await record(2)
  const { relay, status, close } = watch()
  const flags = async () =>
    (await pc.core.query({ type: 'entries' })).flatMap(({ type, sequence }) =>
      type === 'unsentOverdue' ? [sequence] : [],
    )
  pc.clock.now += 14 * DAY
  expect(await status()).toMatchObject({ overdue: false })
  pc.clock.now++
  expect(await Promise.all([status(), status()])).toMatchObject([{ overdue: true }, { overdue: true }])
  expect(await status()).toMatchObject({ overdue: true, entries: 3 })
  expect(await flags()).toEqual([3])

  relay.heard(await held(2), 'cloud')
  expect(await status()).toMatchObject({ overdue: false, entries: 1 })
  pc.clock.now += 14 * DAY + 1
  expect(await status()).toMatchObject({ overdue: true })
  expect(await flags()).toEqual([3, 4])
  await close()
})

test("the hub's fresh word shows that this PC needs no link of its own", async () => {
  await record(1)
  const { relay, backedUpThroughHub, close } = watch()
  const straight = await held(1)
  relay.heard(straight, 'cloud')
  relay.heard(straight, 'hub')
  expect(await backedUpThroughHub()).toBe(false)

  pc.clock.now += 60_000
  relay.heard(await held(1), 'hub')
  await record(1)
  pc.clock.now += 119_999
  expect(await backedUpThroughHub()).toBe(true)
  pc.clock.now++
  expect(await backedUpThroughHub()).toBe(false)
  relay.heard(await held(2), 'hub')
  pc.clock.now += 300_000
  expect(await backedUpThroughHub()).toBe(true)
  pc.clock.now++
  expect(await backedUpThroughHub()).toBe(false)
  await close()
})
