import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { loadOrCreateDeviceSecrets } from '../main/sealed-device.ts'
import type { DeviceSecrets, FirstSetup } from '../shared/device-secrets.ts'
import { FOUND_RECORDS } from '../shared/found-records.ts'
import { openEncryptedDatabase } from './encrypted-database.ts'
import { openWriter, type Writer, type WriterDeps } from './open-writer.ts'
import { scryptPinHasher } from './pin-hashing.ts'

let folder: string
let secrets: DeviceSecrets
const open: Writer[] = []

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'writer-'))
  const plain = { seal: (text: string) => Buffer.from(text), unseal: (bytes: Uint8Array) => `${Buffer.from(bytes)}` }
  secrets = loadOrCreateDeviceSecrets(path.join(folder, 'device.sealed'), plain)
})
const closeAll = async () => {
  for (const writer of open.splice(0)) await writer.close()
}
afterEach(async () => {
  await closeAll()
  rmSync(folder, { recursive: true })
})

const start = async (deps: Partial<WriterDeps> = {}): Promise<Writer> => {
  await closeAll()
  const writer = await openWriter({
    file: path.join(folder, 'pharmacy.db'),
    secrets,
    ownerVerified: false,
    onFirstSetupDone: () => {},
    chainMarkFile: path.join(folder, 'chain.mark'),
    lanKeys: null,
    lanSync: false,
    ...deps,
  })
  open.push(writer)
  return writer
}

const signedUp = (pinHash: string | null): DeviceSecrets => {
  const setup: FirstSetup = {
    owner: { staffMemberId: 'ama', name: 'Ama Mensah', pinHash, pharmacistRegistration: null },
    pharmacy: { name: 'Good Health', town: 'Kumasi', area: 'Adum', phone: '+233241234567' },
    taxRegistration: null,
  }
  return { ...secrets, registered: { cloudUrl: 'https://cloud.example', setup, name: 'Front' } }
}

const entriesIn = (writer: Writer) => writer.core.query({ type: 'entries' })

test('the Owner who signed up is set up once, with what they typed then', async () => {
  const registered = signedUp(await scryptPinHasher.hash('4071'))
  const first = await start({ secrets: registered })
  expect(first.firstSetupState()).toBe('done')
  expect(await first.core.query({ type: 'session' })).toBeNull()
  expect(await first.core.query({ type: 'staff' })).toMatchObject([{ staffMemberId: 'ama', name: 'Ama Mensah' }])
  expect(await first.core.query({ type: 'pharmacySettings' })).toMatchObject({
    pharmacyName: 'Good Health',
    pharmacyAddress: 'Kumasi, Adum',
    pharmacyPhone: '024 123 4567',
  })
  const pcs = () => first.answer({ kind: 'pcs' })
  await expect.poll(pcs).toMatchObject({ result: { pcs: [{ name: 'Front' }] } })
  const before = await entriesIn(first)

  const second = await start({ secrets: registered })
  expect(second.firstSetupState()).toBe('done')
  expect(await entriesIn(second)).toEqual(before)
})

test('a PC that lost its records starts, and leaves the Owner to the next start', async () => {
  const registered = signedUp(await scryptPinHasher.hash('4071'))
  await start({ secrets: registered })
  await start({ secrets: registered })
  await closeAll()
  for (const name of readdirSync(folder)) if (name.startsWith('pharmacy.db')) rmSync(path.join(folder, name))
  const without = await start({ secrets: registered })
  expect([without.firstSetupState(), await entriesIn(without)]).toEqual(['none', []])

  await closeAll()
  rmSync(path.join(folder, 'chain.mark'))
  expect((await start({ secrets: registered })).firstSetupState()).toBe('done')
})

test('a PC that was sent its records again, and has yet to work them out, adds no second Owner', async () => {
  const registered = signedUp(await scryptPinHasher.hash('4071'))
  await start({ secrets: registered })
  const told = await entriesIn(await start({ secrets: registered }))
  await closeAll()
  for (const name of readdirSync(folder)) if (name.startsWith('pharmacy.db')) rmSync(path.join(folder, name))
  expect(await (await start({ secrets: registered })).core.log.keep(told)).toBe(true)
  await closeAll()
  const again = await start({ secrets: registered })
  expect(again.firstSetupState()).toBe('none')
  expect((await entriesIn(again)).filter(({ type }) => type === 'staffMemberAdded')).toHaveLength(1)
})

test('a PIN hash that this counter cannot check stops the start', async () => {
  const weak = 'scrypt$1024$8$1$c2FsdHNhbHRzYWx0c2FsdA==$a2V5'
  await expect(start({ secrets: signedUp(weak) })).rejects.toThrow(
    "The Owner's PIN hash from signup isn't one this counter reads.",
  )
  expect(await entriesIn(await start())).toEqual([])
})

test('an Owner without a PIN chooses one here, after proving who they are', async () => {
  const onFirstSetupDone = vi.fn()
  const writer = await start({ secrets: signedUp(null), onFirstSetupDone })
  expect(writer.firstSetupState()).toBe('ownerPin')
  const choose = async (owner: object) => {
    const answer = await writer.answer({ kind: 'execute', command: { type: 'setUpFirstOwner', ...owner } })
    return answer.ok ? 'done' : answer.error.code
  }

  expect(await choose({ name: 'Another', pin: '4071' })).toBe('notPermitted')
  writer.ownerVerified()
  expect(await choose({ name: 'Another', pin: '4071', pinHash: undefined })).toBe('invalidPin')
  expect(await choose({ name: 'Another', pin: '1234' })).toBe('weakPin')
  expect(writer.firstSetupState()).toBe('ownerPin')
  expect(await choose({ name: 'Another', pin: '4071' })).toBe('done')
  expect(onFirstSetupDone).toHaveBeenCalledOnce()
  expect(await choose({ name: 'Another', pin: '4071' })).toBe('alreadySetUp')
  expect(await writer.core.query({ type: 'staff' })).toMatchObject([{ staffMemberId: 'ama', name: 'Ama Mensah' }])
})

test("what the PC's clock did before the records were open is noted in them, and then what it does", async () => {
  const hour = 3_600_000
  const now = Date.now()
  const kept = { offset: 0, source: 'own', proof: null, cloud: null, issued: now + hour }
  writeFileSync(path.join(folder, 'clock.json'), JSON.stringify(kept))
  const writer = await start()
  const noted = async () =>
    (await entriesIn(writer)).map(({ payload }) => Math.round((payload as { by: number }).by / hour))
  await expect.poll(noted).toEqual([-1])

  vi.useFakeTimers({ toFake: ['Date'], now: now - 2 * hour })
  const answer = await writer.answer({ kind: 'time' }).finally(() => vi.useRealTimers())
  // The time itself has not gone back.
  expect(answer.ok && Number((answer.result as { now: number }).now)).toBeGreaterThanOrEqual(now + hour)
  await expect.poll(noted).toEqual([-1, -2])
})

test('records of another PC that stood here before make room for this one’s, once', async () => {
  const file = path.join(folder, 'pharmacy.db')
  const another = () => openEncryptedDatabase(file, 'ab'.repeat(32)).exec('create table kept (id)').close()
  another()
  writeFileSync(path.join(folder, FOUND_RECORDS), '')
  expect(await entriesIn(await start())).toEqual([])
  await closeAll()
  expect(readdirSync(folder)).toContain('pharmacy-unopened-1.db')
  rmSync(file)
  another()
  await expect(start()).rejects.toMatchObject({ code: 'SQLITE_NOTADB' })
})
