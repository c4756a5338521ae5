/*
 * Drives `openDeviceSetup` through its calls and restarts, against a test cloud and real sealed
 * files. One cloud serves all tests, so each owner gets an email of their own and the checks look
 * only at that owner's accounts. The largest test first counts the cloud calls of a journey, then
 * repeats it with trouble at each of them. The others check that sign-ins are ended, who may
 * verify as owner, and when a PC may be set up afresh.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import {
  answerLost,
  cutOff,
  nonsense,
  openCloud,
  SIGNUP,
  type StandInCloud,
  type Trouble,
} from '@corvessa/testing/cloud'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { DeviceSecrets } from '../../shared/device-secrets.ts'
import type { DeviceAnswer, DeviceCall } from '../../shared/device-setup.ts'
import type { MayLeave } from '../../shared/retirements.ts'
import { type DeviceSetupDeps, openDeviceSetup } from './device-setup.ts'

let cloud: StandInCloud
let folder: string
beforeAll(async () => {
  cloud = await openCloud()
})
afterAll(() => cloud.close())
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'setup-'))
})
afterEach(() => {
  // Cleared here too, so that a test that fails halfway doesn't pass its trouble on to the next
  // one.
  cloud.trouble = null
  rmSync(folder, { recursive: true })
})

/**
 * `String` gives back the text only because the bytes arrive as a Buffer; a plain Uint8Array would
 * become a list of numbers.
 */
const sealer = { seal: (text: string) => Buffer.from(text), unseal: (sealed: Uint8Array) => String(sealed) }

/** A PC whose program can be ended and started again. */
const newPc = (changes: Partial<DeviceSetupDeps> = {}) => {
  // Kept outside `run`, so it collects the openings of all runs of this PC. A test that passes its
  // own `openDevice` leaves it empty.
  const opened: { secrets: DeviceSecrets; ownerVerified: boolean }[] = []
  const file = path.join(mkdtempSync(path.join(folder, 'pc-')), 'device.sealed')
  const run = () =>
    openDeviceSetup({
      file,
      sealer,
      cloudUrl: cloud.url,
      codes: true,
      onOwnerVerified: () => {},
      mayLeave: async () => 'no',
      startAgain: () => {},
      openDevice: async (secrets, { ownerVerified }) => {
        opened.push({ secrets, ownerVerified })
        return { kind: 'ready', registered: true, ownerToSetUp: null }
      },
      ...changes,
    })
  let setup = run()
  return {
    opened,
    call: (call: DeviceCall) => setup.answer(call),
    // The new run shares only the sealed file with the one before: the owner's session and the
    // status in memory are gone. With null, `start` makes no secrets of its own and only finishes
    // what was begun.
    restart: () => {
      setup = run()
      return setup.start(null)
    },
  }
}
type Pc = ReturnType<typeof newPc>

let owners = 0
const newOwner = () => ({ ...SIGNUP, email: `owner-${++owners}@adom.test` })
/**
 * The first PC of a pharmacy is registered by the sign-in itself; later ones are asked whether
 * they replace or join, and join here.
 */
const registeredPc = async ({ email, password }: typeof SIGNUP): Promise<string> => {
  const pc = newPc()
  const { status } = (await pc.call({ kind: 'signIn', email, password })) as { status: { kind: string } }
  if (status.kind === 'replaceOrAdd') await pc.call({ kind: 'replaceOrAdd', replaces: null, name: 'Back' })
  return pc.opened[0]!.secrets.identity.id
}

interface Road {
  first(owner: typeof SIGNUP): DeviceCall
  /** Whether the owner has signed up, and has so many PCs. */
  before: null | number
  /**
   * Gets the ids of the PCs that the page would list. A road without it backs out of that
   * question.
   */
  choice?: (pcs: string[]) => Extract<DeviceCall, { kind: 'replaceOrAdd' }>
  gives?: object
}

const signIn = ({ email, password }: typeof SIGNUP): DeviceCall => ({ kind: 'signIn', email, password })

const roads: Record<string, Road> = {
  'signing up': { first: form => ({ kind: 'signUp', form }), before: null, gives: { setup: { owner: {} } } },
  'signing in to a pharmacy without PCs': { first: signIn, before: 0 },
  'taking the place of a PC': {
    first: signIn,
    before: 1,
    choice: ([replaces = null]) => ({ kind: 'replaceOrAdd', replaces }),
    gives: { replacing: { deviceId: expect.any(String), receiptPrefix: 'AA', name: null } },
  },
  'joining the others under a name': {
    first: signIn,
    before: 1,
    choice: () => ({ kind: 'replaceOrAdd', replaces: null, name: 'Front till' }),
    gives: { name: 'Front till' },
  },
  'joining by a code': { first: () => ({ kind: 'askCode' }), before: 1, gives: { name: 'By the door' } },
}

/** Plays an owner who answers each question, tries again after a failure, and signs in when told to. */
const getThrough = async (pc: Pc, road: Road, owner: typeof SIGNUP, failed: () => Promise<void>): Promise<void> => {
  // Looked up only when needed, since on some roads the pharmacy doesn't exist until the journey
  // has made it.
  const pharmacy = () => cloud.accounts.pharmacies.find(one => one.owner.email === owner.email)!
  const next = (call: DeviceCall, answer: DeviceAnswer): DeviceCall => {
    // Only silence of the cloud is worth repeating the same call. After another failure the owner
    // signs in, for instance when a sign-up went through but its answer was lost.
    if (!answer.ok) return answer.failure.code === 'offline' ? call : signIn(owner)
    if (answer.status.kind === 'replaceOrAdd') {
      return road.choice?.(answer.status.pcs.map(({ deviceId }) => deviceId)) ?? { kind: 'leaveReplace' }
    }
    if (answer.status.kind !== 'pairing') return road.first(owner)
    const { code } = answer.status
    if (!code) return { kind: 'askCode' }
    // Approved only right after the code was asked for; a repeated `checkCode` must not approve it
    // a second time.
    if (call.kind === 'askCode') cloud.approve(code.code, 'By the door', pharmacy())
    return { kind: 'checkCode' }
  }
  let call = road.first(owner)
  // The limit turns a journey that goes round in circles into a failed test instead of an endless
  // one.
  for (let tries = 0; tries < 12; tries++) {
    const answer = await pc.call(call)
    if (answer.ok && answer.status.kind === 'ready') return
    if (!answer.ok) await failed()
    // A restart within `failed` may have finished the registration, so the PC can be ready
    // although the last answer was a failure.
    const { status } = (await pc.call({ kind: 'status' })) as { status: { kind: string } }
    if (status.kind === 'ready') return
    call = next(call, answer)
  }
  throw new Error(`The owner gave up after ${JSON.stringify(call)}`)
}

/** Trouble from one call of the cloud on: for that call alone, or until the owner tries again. */
const troubles: Record<string, { trouble: Trouble; stays?: true; killed?: true }> = {
  'its answer lost': { trouble: answerLost },
  'the cloud away': { trouble: cutOff, stays: true },
  'the program killed': { trouble: answerLost, stays: true, killed: true },
}

test.each(Object.entries(roads))('%s leads to the end, whatever fails on the way', async (_, road) => {
  const travel = async (at: number, { trouble, stays, killed }: (typeof troubles)[string]) => {
    const owner = newOwner()
    if (road.before !== null) await cloud.signUp(owner)
    for (let pcs = 0; pcs < (road.before ?? 0); pcs++) await registeredPc(owner)
    const pc = newPc()
    let calls = 0
    // Set after the earlier PCs are registered, so only this PC's calls count. With `at` 3,
    // trouble strikes call 3 alone, or with `stays` call 3 and all that follow until it is
    // cleared.
    cloud.trouble = (answer, call) => {
      if (call.path.endsWith('/sign-out')) return answer() // sent without waiting: it may be of the journey before
      calls++
      return calls === at || (stays && calls > at) ? trouble(answer, call) : answer()
    }
    await getThrough(pc, road, owner, async () => {
      // A failure before call `at` leaves the trouble waiting. Once it has struck, the cloud
      // recovers before the restart, so that `start` can finish what the file says was begun.
      if (calls >= at) cloud.trouble = null
      if (killed) await pc.restart()
    })
    // Trouble can outlast a journey in which no answer failed, and would then hit the next one
    // while its earlier PCs are registered.
    cloud.trouble = null
    expect(pc.opened).toHaveLength(1)
    const { identity, registered } = pc.opened[0]!.secrets
    expect(registered).toMatchObject({ cloudUrl: cloud.url, ...road.gives })
    const [pharmacy, ...more] = cloud.accounts.pharmacies.filter(one => one.owner.email === owner.email)
    expect([pharmacy?.pharmacyId, more]).toEqual([identity.pharmacyId, []])
    // Leaving out the PCs from before, exactly this one remains, so a repeated call has registered
    // no second PC. A replaced PC stays on the list: with one before, `[old, new]` becomes
    // `[new]`.
    expect(pharmacy?.pcs.map(({ deviceId }) => deviceId).slice(road.before ?? 0)).toEqual([identity.id])
    return calls
  }
  // No call has the number infinity, so this journey runs without trouble and returns how many
  // calls the road takes. With 4 calls, the three troubles make 12 more journeys.
  const calls = await travel(Number.POSITIVE_INFINITY, { trouble: cutOff })
  for (const trouble of Object.values(troubles)) for (let at = 1; at <= calls; at++) await travel(at, trouble)
})

const signInsOf = ({ email }: typeof SIGNUP): number =>
  [...cloud.accounts.sessions.values()].filter(owner => owner.email === email).length
/**
 * Ends the session that signing up opens, so that `signInsOf` starts from 0.
 */
const signedUp = async (owner: typeof SIGNUP) => cloud.accounts.signOut((await cloud.signUp(owner)).token)

test.each([
  ['/api/owner/pharmacies', 0],
  ['/api/owner/pharmacies/', 1],
])('a sign-in that fails at %s is signed out', async (path, pcs) => {
  const owner = newOwner()
  await signedUp(owner)
  if (pcs > 0) await registeredPc(owner)
  void cloud.next(path, nonsense)
  expect(await newPc().call(signIn(owner))).toEqual({ ok: false, failure: { code: 'internal' } })
  // Polled, because setup sends the sign-out without waiting for its answer.
  await expect.poll(() => signInsOf(owner)).toBe(0)
})

test('only an owner of this pharmacy may go on to choose the first PIN', async () => {
  const [owner, stranger] = [newOwner(), newOwner()]
  for (const one of [owner, stranger]) await signedUp(one)
  const onOwnerVerified = vi.fn()
  const ownerToSetUp = { name: owner.ownerName, signInFirst: true }
  const pc = newPc({
    onOwnerVerified,
    openDevice: async () => ({ kind: 'ready', registered: true, ownerToSetUp }),
  })
  const verify = (email: unknown, password: unknown) => pc.call({ kind: 'verifyOwner', email, password } as DeviceCall)
  const refused = (code: string) => ({ ok: false, failure: { code } })
  // Refused because the PC isn't ready yet; the sign-in below registers it and so makes it ready.
  expect(await verify(owner.email, owner.password)).toEqual(refused('refused'))
  await pc.call(signIn(owner))

  expect(await verify(owner.email, 'another')).toEqual(refused('wrongPassword'))
  // An object with a length isn't text, so it is turned down before the cloud is asked.
  expect(await verify(owner.email, { length: 9 })).toEqual(refused('wrongPassword'))
  // The password is right, but this owner has another pharmacy.
  expect(await verify(stranger.email, stranger.password)).toEqual(refused('refused'))
  expect(onOwnerVerified).not.toHaveBeenCalled()
  // The first call marks setup as busy before it first waits, so the second is refused although
  // its password is right.
  const both = await Promise.all([verify(owner.email, owner.password), verify(owner.email, owner.password)])
  const verified = { kind: 'ready', registered: true, ownerToSetUp: { ...ownerToSetUp, signInFirst: false } }
  expect(both).toEqual([{ ok: true, status: verified }, refused('refused')])
  // `signInFirst` is false by now, so there is nothing left to verify.
  expect(await verify(owner.email, owner.password)).toEqual(refused('refused'))
  expect(onOwnerVerified).toHaveBeenCalledOnce()
  await expect.poll(() => [signInsOf(owner), signInsOf(stranger)]).toEqual([0, 0])
})

test('only a PC that may leave its pharmacy is set up afresh; nothing else begins before the program has ended', async () => {
  const owner = newOwner()
  await signedUp(owner)
  const mayLeave = vi.fn(async (): Promise<MayLeave> => 'no')
  const startAgain = vi.fn()
  const pc = newPc({ mayLeave, startAgain })
  const refused = { ok: false, failure: { code: 'refused' } }
  expect(await pc.call({ kind: 'setUpAfresh' })).toEqual(refused)
  // An unregistered PC is refused before the question whether it may leave is even asked.
  expect(mayLeave).not.toHaveBeenCalled()
  await pc.call(signIn(owner))
  expect(await pc.call({ kind: 'setUpAfresh' })).toEqual(refused)

  mayLeave.mockResolvedValue('withRecords')
  // Not awaited, since this call never answers once it is granted. Setup stays busy, so the
  // sign-in below is refused until the restart.
  void pc.call({ kind: 'setUpAfresh' })
  await expect.poll(() => startAgain).toHaveBeenCalledOnce()
  expect(await pc.call(signIn(owner))).toEqual(refused)
  await pc.restart()
  expect(await pc.call({ kind: 'status' })).toMatchObject({ status: { kind: 'unregistered' } })
  await getThrough(pc, roads['joining the others under a name']!, owner, async () => {})
  const [first, second] = pc.opened.map(({ secrets }) => secrets.identity)
  // The new PC joins the same pharmacy as the old one but gets the next prefix, so AA isn't given
  // out twice.
  expect([first?.pharmacyId, first?.receiptPrefix, second?.receiptPrefix]).toEqual([second?.pharmacyId, 'AA', 'AB'])
})
