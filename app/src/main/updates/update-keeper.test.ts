/*
 * Drives a keeper with a scripted updater, a note in memory and faked timers, and watches what
 * comes out: the states it tells, its log lines and the refusals it sends along with a check. The
 * answers of the feed stand in one list and are taken in order. The installer is a real file, so
 * its digest and signature are truly checked. The lists are shared by the tests and set afresh
 * before each.
 */
import { createHash } from 'node:crypto'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openReleaseKey } from '../../../test/release-feed.ts'
import type { UpdateState } from '../../shared/updates.ts'
import type { UpdateRefusal } from './refusal-note.ts'
import { UpdateKeeper } from './update-keeper.ts'
import type { Offer } from './updater.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'keeper-'))
const installer = path.join(folder, 'Setup.exe')
const bytes = Buffer.from('the new program')
writeFileSync(installer, bytes)
const sha512 = createHash('sha512').update(bytes).digest('base64')
const key = openReleaseKey()

/** What the feed answers to the next checks. The last answer is repeated. */
let offers: (Offer | null | Error)[]
let told: (string | undefined)[]
let states: UpdateState[]
let noted: readonly UpdateRefusal[]
let said: string[]

const openKeeper = () =>
  new UpdateKeeper({
    updater: {
      check: async headers => {
        // Noted before the answer is given, so a check that fails is counted too.
        told.push(headers['x-corvessa-update-refused'])
        const offer = offers.length > 1 ? offers.shift() : offers[0]
        if (offer instanceof Error) throw offer
        return offer ?? null
      },
      download: async () => installer,
    },
    trust: { keys: [key.publicKey], channel: 'latest', running: '1.0.0' },
    headers: async () => ({}),
    changed: state => states.push(state),
    note: {
      load: () => [...noted],
      save: refusals => {
        noted = refusals
      },
    },
    log: line => said.push(line),
    // With 0 the waits come out a tenth under the full time: 216 minutes for four hours, 27 for
    // half an hour.
    random: () => 0,
  })

/**
 * The digest fits the installer on disk, so whether the offer passes depends on the signature,
 * which signed adds.
 */
const release = (version: string, signature = ''): Offer => ({ version, files: [{ url: 'x.exe', sha512, signature }] })
const signed = (version: string) =>
  release(version, key.signed({ version, channel: 'latest', sha512, size: bytes.length }))
const refusal = (version: string, reason: UpdateRefusal['reason'] = 'signature') => ({ version, reason })

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  offers = [null]
  told = []
  states = []
  noted = []
  said = []
})
afterEach(() => {
  vi.useRealTimers()
  writeFileSync(installer, bytes) // a refused one is removed
})
afterAll(() => rmSync(folder, { recursive: true }))

test('it looks every four hours, after a failure every half hour, and not once it has stopped', async () => {
  const keeper = openKeeper()
  // One millisecond early nothing may have happened. At the full time the timer starts a look, and
  // check() joins it rather than starting another, so told grows by one and a single timer stands
  // for the next.
  const looksAfter = async (minutes: number) => {
    const before = told.length
    vi.advanceTimersByTime(minutes * 60_000 - 1)
    expect(told).toHaveLength(before)
    vi.advanceTimersByTime(1)
    await keeper.check() // the same one
    expect(told).toHaveLength(before + 1)
    expect(vi.getTimerCount()).toBe(1)
  }
  keeper.start(60_000)
  await looksAfter(1)
  // The code to log sits in the cause, while the message must stay out of the log.
  offers = [Object.assign(new TypeError('with a secret'), { cause: Object.assign(new Error(), { code: 'ENOTFOUND' }) })]
  // The first failure still comes after the long wait, since the look before it went through. The
  // second follows after the short one.
  await looksAfter(216)
  await looksAfter(27)
  expect(said).toEqual(Array(2).fill("update check didn't go through: ENOTFOUND"))

  // Stopped in the middle of a look, the keeper lets it end but sets no timer for another.
  const last = keeper.check()
  keeper.stop()
  await last
  expect(vi.getTimerCount()).toBe(0)
  const next = keeper.check()
  // Resuming during a look sets no timer at once: the look does so when it ends, and there must
  // not be two.
  keeper.resume()
  expect(vi.getTimerCount()).toBe(0)
  await next
  expect(vi.getTimerCount()).toBe(1)
})

test('an update is told of once, and stays the same while the program closes for it', async () => {
  const keeper = openKeeper()
  const [ready, restarting] = (['ready', 'restarting'] as const).map(state => ({ state, version: '1.5.0' }))
  offers = [signed('1.5.0'), signed('1.5.0'), new Error('offline'), null, signed('1.6.0'), null]
  await keeper.check()
  await keeper.check()
  await keeper.check()
  // splice empties the list, so the next expectation sees just what came since. The repeated offer
  // and the failure told nothing new.
  expect(states.splice(0)).toEqual([ready])
  keeper.setRestarting(true)
  keeper.setRestarting(true)
  await keeper.check()
  await keeper.check()
  // Neither of the two checks while restarting replaced or removed the update that the program
  // closes for.
  expect(keeper.readyUpdate()?.version).toBe('1.5.0')
  keeper.setRestarting(false)
  expect(states.splice(0)).toEqual([restarting, ready])
  await keeper.check()
  expect(states.splice(0)).toEqual([{ state: 'none' }])

  offers = [signed('1.5.0')]
  await keeper.check()
  keeper.setRestarting(true)
  // Unlike the result of a check, a refusal takes the update away even while restarting.
  keeper.refused(refusal('1.5.0', 'held'))
  expect(states).toEqual([ready, restarting, { state: 'none' }])
  expect(noted).toEqual([refusal('1.5.0', 'held')])
})

test('the cloud is told of each refusal until it has heard it, the oldest first', async () => {
  // Of these five the first is never told: the keeper goes on with the newest four.
  noted = [1, 2, 3, 4, 5].map(minor => refusal(`1.${minor}.0`))
  const keeper = openKeeper()
  offers = [new Error('offline'), null, release('1.4.0'), null]
  await keeper.check()
  expect(said).toEqual(["update check didn't go through: Error"])
  await keeper.check()
  // The failed check didn't count as heard, so 1.2.0 was sent twice and left the note after the
  // second time.
  expect(noted).toEqual(['1.3.0', '1.4.0', '1.5.0'].map(version => refusal(version)))
  await keeper.check()
  expect(said.at(-1)).toBe('update not taken: signature')
  // 1.3.0 has been heard. 1.4.0 was refused anew and moves behind 1.5.0 instead of standing there
  // twice.
  expect(noted).toEqual(['1.5.0', '1.4.0'].map(version => refusal(version)))
  // The new reason replaces the old one for 1.5.0 and goes to the end, so 1.4.0 is told first. The
  // refusal without a real version is never told.
  keeper.refused(refusal('1.5.0', 'held'))
  keeper.refused(refusal('no version'))
  for (let check = 0; check < 3; check++) await keeper.check()
  expect(told).toEqual([
    '1.2.0 signature',
    '1.2.0 signature',
    '1.3.0 signature',
    '1.4.0 signature',
    '1.5.0 held',
    undefined,
  ])
  expect(noted).toEqual([])
})
