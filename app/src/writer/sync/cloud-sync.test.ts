/** Writers of one pharmacy that reach each other only through the cloud. */
import { generateKeyPairSync } from 'node:crypto'
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, renameSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { CloudClient, type DeviceBundle, type DeviceKeyList } from '@corvessa/cloud'
import { type CloudPurpose, cloudAudience, publicKeyOf, signDeviceProof, signerOf } from '@corvessa/sync'
import { openTill, sell, stockShelves } from '@corvessa/testing'
import { openCloud, SIGNUP, type StandInCloud } from '@corvessa/testing/cloud'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { DeviceSecrets } from '../../shared/device-secrets.ts'
import type { PcReport } from '../../shared/retirements.ts'
import type { WriterRequest } from '../../shared/writer-requests.ts'
import { openWriter, type Writer } from '../open-writer.ts'

let folder: string
let cloud: StandInCloud
let client: CloudClient
let owner: Awaited<ReturnType<StandInCloud['signUp']>>
/**
 * The writers that run, by device id. `stop` takes them out, so that the clean-up closes only
 * those a test left open.
 */
const writers = new Map<string, Writer>()

beforeEach(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'cloud-sync-'))
  cloud = await openCloud()
  owner = await cloud.signUp()
  client = new CloudClient({ baseUrl: cloud.url })
  vi.spyOn(console, 'log').mockImplementation(() => {})
})
afterEach(async () => {
  // Writers go first, since they still use the cloud and have their files in the folder that is
  // removed last.
  for (const id of [...writers.keys()]) await stop(id)
  await cloud.close()
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true })
})

/**
 * Signs a challenge fetched anew for each proof. The purpose is part of the audience, so a proof
 * for `register` differs from one for `keys`.
 */
const proofOf = async ({ identity, signingKey }: Pick<DeviceSecrets, 'identity' | 'signingKey'>, to: CloudPurpose) => {
  const claim = { audience: cloudAudience(to), pharmacyId: identity.pharmacyId, deviceId: identity.id }
  return signDeviceProof(signerOf(signingKey), { ...claim, challenge: await client.challenge() })
}

/** Registers a PC with the sign-in of the owner who has signed up. */
const register = async (id: string, replaces?: DeviceSecrets): Promise<DeviceSecrets> => {
  const { token, pharmacyId, businessId } = owner
  const { privateKey } = generateKeyPairSync('ed25519')
  const signingKey = privateKey.export({ type: 'pkcs8', format: 'pem' }).toString()
  // The prefix is empty until the cloud gives one in its answer; the proof needs only the ids and
  // the key.
  const identity = { id, businessId, pharmacyId, receiptPrefix: '' }
  const proof = await proofOf({ identity, signingKey }, 'register')
  const publicKey = publicKeyOf(signingKey)
  const old = replaces && { deviceId: replaces.identity.id, receiptPrefix: replaces.identity.receiptPrefix, name: null }
  const answer = await client.register(token, { pharmacyId, publicKey, proof, replaces: old?.deviceId })
  const { receiptPrefix, pharmacyKey: databaseKey } = answer as DeviceBundle
  // `replacing` makes the new PC ask about the old one as soon as it opens. Without it,
  // `openReplacement` counts as done from the start.
  const registered = { cloudUrl: cloud.url, setup: null, ...(old && { replacing: old }) }
  return { identity: { ...identity, receiptPrefix }, databaseKey, signingKey, registered }
}

/** Starts a PC without any keys, like one that was just registered. */
const start = async (secrets: DeviceSecrets): Promise<Writer> => {
  const { id } = secrets.identity
  mkdirSync(path.join(folder, id), { recursive: true })
  /** Fetches the keys as main does. */
  const fetchKeys = async () => {
    // A statement that comes with the cloud's answer goes to the writer, so a retired PC learns of
    // it here even though `keys` itself fails.
    const listening = new CloudClient({ baseUrl: cloud.url, onRetired: one => writer.retirementsHeard?.([one]) })
    const { keys, version, timeKeys } = (await listening.keys(await proofOf(secrets, 'keys'))) as DeviceKeyList
    writer.keysChanged(keys, version, timeKeys)
  }
  const writer = await openWriter({
    secrets,
    ownerVerified: false,
    onFirstSetupDone: () => {},
    lanSync: false,
    file: path.join(folder, id, 'pharmacy.db'),
    chainMarkFile: path.join(folder, `${id}.mark`),
    lanKeys: { version: 0, keys: [] },
    // Failures are dropped here, as the cloud may be away on purpose. The direct call in `start`
    // lets them through, and tests of retired PCs expect that.
    onCloudWanted: () => void fetchKeys().catch(() => {}),
  })
  // Must come before `fetchKeys`: for a retired PC that throws, and the writer would be lost to
  // the test and never closed.
  writers.set(id, writer)
  await fetchKeys()
  return writer
}

const stop = async (id: string): Promise<void> => {
  const writer = writers.get(id)
  writers.delete(id)
  await writer?.close()
}

/**
 * Gives the result or the error as a plain value, so a test can compare either without catching
 * anything.
 */
const ask = async (writer: Writer, request: WriterRequest): Promise<unknown> => {
  const answer = await writer.answer(request)
  return answer.ok ? answer.result : answer.error
}

const headsOf = async ({ core }: Writer) =>
  (await core.log.heads()).map(({ deviceId, sequence, hash }) => [deviceId, sequence, hash])

test('PCs that meet only in the cloud hold the same records, also after it was away', async () => {
  const a = await start(await register('aa'))
  await a.core.execute({ type: 'setUpFirstOwner', name: 'Ama Mensah', pin: '4071' })
  const [soap] = await stockShelves(a, ['Soap'])
  await openTill(a)
  const b = await start(await register('bb'))
  // Only the left side is polled; the heads of `a` are read once, so `a` must record nothing while
  // `b` catches up.
  await expect.poll(() => headsOf(b)).toEqual(await headsOf(a))
  await b.core.recordGivenName('Back counter')
  await expect.poll(() => headsOf(a)).toEqual(await headsOf(b))

  cloud.goAway()
  await sell(a, [{ ...soap, quantity: 1 }])
  // What the cloud sent before may be read only now.
  await expect.poll(() => ask(a, { kind: 'backupConnect' })).toEqual({ reached: false })
  expect(await ask(a, { kind: 'backup' })).toMatchObject({ sales: 1 })
  cloud.comeBack()
  // Asked once and not polled: a single request has to be enough to reach the cloud that is back.
  expect(await ask(a, { kind: 'backupConnect' })).toEqual({ reached: true })
  await expect.poll(() => headsOf(b)).toEqual(await headsOf(a))
  await expect.poll(() => ask(a, { kind: 'backup' })).toMatchObject({ entries: 0, sales: 0 })
})

test('a PC that lost its records gets them back from the cloud before it makes new ones', async () => {
  const secrets = await register('aa')
  const before = await start(secrets)
  await before.core.execute({ type: 'setUpFirstOwner', name: 'Ama Mensah', pin: '4071' })
  // Waits until nothing is left to send. An entry that only this PC held would be gone with its
  // folder, and the heads could never match again.
  await expect.poll(() => ask(before, { kind: 'backup' })).toMatchObject({ entries: 0 })
  const heads = await headsOf(before)
  await stop('aa')
  // The chain mark lies beside this folder, not in it, so the PC still has it when it starts with
  // no records.
  rmSync(path.join(folder, 'aa'), { recursive: true })

  // Holds back the cloud's `welcome`, so that the PC can't get its records yet and the refusal
  // with `olderCopy` can be seen.
  cloud.sync.says = message => (message.k === 'welcome' ? null : message)
  const after = await start(secrets)
  expect(await ask(after, { kind: 'saleStart' })).toMatchObject({ code: 'olderCopy' })
  cloud.sync.says = message => message
  // Cuts the connection that never got its `welcome`; the PC has to connect anew to receive one.
  cloud.goAway()
  cloud.comeBack()
  await expect.poll(() => ask(after, { kind: 'ownChainConnect' })).toEqual({ reached: true })
  await expect.poll(() => headsOf(after)).toEqual(heads)
  expect(await ask(after, { kind: 'saleStart' })).toBe(null)
})

/**
 * Leaves the Owner signed in, which `reportPc` requires.
 */
const startWithOwner = async (): Promise<Writer> => {
  const writer = await start(await register('aa'))
  await writer.core.execute({ type: 'setUpFirstOwner', name: 'Ama Mensah', pin: '4071' })
  return writer
}

/** Signs the owner in, once the records have come. */
const signInOwner = async ({ core }: Writer): Promise<void> => {
  // The staff come with the synced records, and signing in needs the id from there, so this waits
  // for the one member first.
  await expect.poll(() => core.query({ type: 'staff' })).toHaveLength(1)
  const [ama] = await core.query({ type: 'staff' })
  await core.execute({ type: 'signIn', staffMemberId: ama!.staffMemberId, pin: '4071' })
}

test('a PC whose place was taken begins no sale any more, also after a restart, and records the one that was under way', async () => {
  const secrets = await register('aa')
  let old = await start(secrets)
  await old.core.execute({ type: 'setUpFirstOwner', name: 'Ama Mensah', pin: '4071' })
  const [soap] = await stockShelves(old, ['Soap'])
  await openTill(old)
  // Once the cloud has all of the old PC's records, the replacement has none of them to wait for.
  await expect.poll(() => ask(old, { kind: 'backup' })).toMatchObject({ entries: 0 })

  // Names the right pharmacy and PC but carries no signature, so `isGenuine` drops it like the
  // `null` beside it, and the sale below may begin.
  const forged = { pharmacyId: owner.pharmacyId, deviceId: 'aa', retiredAt: Date.now(), reason: 'lost', kid: 'cloud-1' }
  old.retirementsHeard?.([null, forged])
  expect(await ask(old, { kind: 'saleStart' })).toBe(null)

  const next = await start(await register('bb', secrets))
  // Null here means that the old PC's retirement has reached this PC's log, which is why the
  // statement can be read from it next.
  await expect.poll(() => ask(next, { kind: 'replacing' })).toBe(null)
  const statement = await next.core.retirementOf('aa')
  expect(statement).toMatchObject({ reason: 'replaced', replacedBy: 'bb' })

  const retired = { at: statement!.retiredAt, reason: 'replaced', replacedBy: 'bb' }
  await expect.poll(() => ask(old, { kind: 'ownRetirement' })).toEqual(retired)
  expect(await ask(old, { kind: 'saleStart' })).toMatchObject({ code: 'pcRetired' })
  expect(await ask(old, { kind: 'recover', source: 'disk' })).toMatchObject({ code: 'pcRetired' })
  await sell(old, [{ ...soap, quantity: 1 }]) // the customer stood at the counter already
  await stop('aa')
  await expect(start(secrets)).rejects.toThrow('retired') // the cloud has no keys for it any more
  // `start` threw before it could return the writer, but had put it into the map already.
  old = writers.get('aa')!
  expect(await ask(old, { kind: 'ownRetirement' })).toEqual(retired)
})

test.each(['older than it remembers', 'older, and so is what it remembers'])(
  'the Owner of a retired PC may set it up afresh, but not go on with records that are %s',
  async put => {
    const secrets = await register('aa')
    const before = await start(secrets)
    await before.core.execute({ type: 'setUpFirstOwner', name: 'Ama Mensah', pin: '4071' })
    await stop('aa')
    const [records, older] = [path.join(folder, 'aa', 'pharmacy.db'), path.join(folder, 'older.db')]
    // Copied while the writer is stopped. This copy holds the Owner's setup but not the sign-in
    // that follows, so it is older than what the cloud gets.
    copyFileSync(records, older)

    const later = await start(secrets)
    await signInOwner(later)
    await expect.poll(() => ask(later, { kind: 'backup' })).toMatchObject({ entries: 0 })
    // Asks the cloud directly, without another PC, so this one can hear of its retirement from the
    // cloud alone.
    await client.retirePc(owner.token, owner.pharmacyId, 'aa', 'lost')
    await expect.poll(() => later.mayLeave()).toBe('withRecords')
    expect(await ask(later, { kind: 'backup' })).toMatchObject({ retired: true, staysHere: false })
    await stop('aa')
    renameSync(older, records)
    // In the second case the mark goes too, so nothing on the PC shows that its records are older.
    // Both cases must end alike.
    if (put !== 'older than it remembers') rmSync(path.join(folder, 'aa.mark'))
    await expect(start(secrets)).rejects.toThrow('retired')
    const putBack = writers.get('aa')!
    expect(await ask(putBack, { kind: 'ownChain' })).toEqual({ state: 'ok' })
    // The retirement alone doesn't let the PC leave: it takes the Owner's sign-in, and then only
    // `withoutRecords`, unlike the `withRecords` before the older copy was put back.
    expect(await putBack.mayLeave()).toBe('no')
    await signInOwner(putBack)
    expect(await putBack.mayLeave()).toBe('withoutRecords')
    // The cloud has all entries that are here, and more, except that of the Owner's sign-in just now.
    expect(await ask(putBack, { kind: 'backup' })).toMatchObject({ retired: true, staysHere: true, entries: 1 })
  },
)

test('an owner reports a PC with their password, and it is retired on the word of the cloud alone', async () => {
  const writer = await startWithOwner()
  // These two are registered but never started, so neither sends the cloud anything.
  for (const id of ['bb', 'cc']) await register(id)
  const { email, password } = SIGNUP
  const report = (deviceId: string, change: Partial<PcReport> = {}) =>
    ask(writer, { kind: 'reportPc', report: { deviceId, reason: 'lost', email, password, ...change } })

  expect(await report('bb', { password: 'another one' })).toMatchObject({ code: 'wrongPassword' })
  // The PC's own id is refused before the cloud is asked; the unknown id in the next report is
  // refused by the cloud.
  expect(await report('aa')).toMatchObject({ code: 'refused' })
  expect(await report('nobody')).toMatchObject({ code: 'refused' })
  cloud.goAway()
  expect(await report('bb')).toMatchObject({ code: 'offline' })
  cloud.comeBack()
  // Four reports have failed by now, and none may leave a trace in the log.
  expect(await writer.core.retiredDevices()).toEqual([])

  expect(await report('bb')).toBe('retired')
  expect(await writer.core.retiredDevices()).toMatchObject([{ deviceId: 'bb', reason: 'lost' }])
  // An `unused` PC is waited for, while a `lost` one was retired at once. Only `retireNow` ends
  // the waiting here.
  expect(await report('cc', { reason: 'unused' })).toBe('draining')
  expect(await report('cc', { reason: 'unused', retireNow: true })).toBe('retired')
  await writer.core.execute({ type: 'signOut' })
  // The role is checked before anything goes to the cloud, so the right password doesn't help once
  // the Owner is signed out.
  expect(await report('cc')).toMatchObject({ code: 'notPermitted' })
})

test('what another PC brings of its own retirement holds at once, and is kept as soon as the disk takes it', async () => {
  const stolen = await startWithOwner()
  const other = await start(await register('bb'))
  await signInOwner(other)
  cloud.sync.says = message => (message.k === 'refused' ? null : message) // so that it doesn't hear of it there
  const { email, password } = SIGNUP
  const report: PcReport = { deviceId: 'aa', reason: 'stolen', email, password }
  expect(await ask(other, { kind: 'reportPc', report })).toBe('retired')

  const kept = path.join(folder, 'aa', 'own-retirement.json')
  // A folder in the place of the partial file makes the write fail, like a disk that doesn't take
  // it.
  mkdirSync(`${kept}.partial`)
  const complained = vi.spyOn(console, 'error').mockImplementation(() => {})
  // Hands over the entries of `bb` directly, among them the retirement that it recorded, as
  // another PC would bring them.
  await stolen.core.log.receive(await other.core.log.read('bb', 0, 100))
  await stolen.core.recordGivenName('Front counter')
  // The retirement is found in the log and holds from then on, although the file can't be written
  // yet.
  await expect.poll(() => ask(stolen, { kind: 'ownRetirement' })).toMatchObject({ reason: 'stolen' })
  await expect.poll(() => complained.mock.calls).toHaveLength(1)
  rmSync(`${kept}.partial`, { recursive: true })
  // With the folder out of the way, `checkOwn` finds the retirement already taken and calls
  // `own.keep` again, which now succeeds.
  await stolen.core.execute({ type: 'namePc', deviceId: 'aa', name: 'Back counter' })
  await expect.poll(() => existsSync(kept)).toBe(true)
})
