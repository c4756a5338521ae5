import { openCloudKey } from '@corvessa/testing'
import { expect, test, vi } from 'vitest'
import { cloudTimeChecker, cloudTimeText, encodeTimeProof, parseTimeProof } from './cloud-time.ts'
import { ed25519Verifier } from './ed25519.ts'
import { ownerMarkSink } from './owner-marks.ts'
import {
  type CloudHeld,
  checkOwnerMark,
  isDeviceRetirement,
  ownerMarkText,
  supersedes,
  type TimeKey,
  verifyDeviceRetirement,
} from './statements.ts'

const cloud = openCloudKey('k1')
const other = openCloudKey('k2')
const timeKeyOf = ({ kid, publicKey }: typeof cloud): TimeKey => ({
  kid,
  publicKey: publicKey.export({ format: 'der', type: 'spki' }).toString('base64'),
})

const time = { t: 1_700_000_000_000, kid: 'k1' }
const proof = encodeTimeProof({ ...time, sig: cloud.signed(cloudTimeText(time)) })
const [kid, , sig = ''] = proof.split('.')

test.each([
  ['none', false],
  [proof, true],
  [`${proof}.x`, false],
  [`${kid}..${sig}`, false],
  [`${kid}.0.${sig}`, false],
  [`${kid}.01.${sig}`, false],
  [`${kid}.12345678901234567.${sig}`, false],
  [`${kid}.9999999999999999.${sig}`, false],
  [`${kid}.5.${sig.slice(1)}`, false],
  [`${kid}.5.${sig.slice(0, 85)}B==`, false],
])('%s has the form of a time proof: %s', (text, isOne) => {
  expect(parseTimeProof(text) !== null).toBe(isOne)
})

test('a time is proven by the key it names, also when that comes later', () => {
  const held = [timeKeyOf({ ...cloud, kid: 'k2' })]
  const provenTime = cloudTimeChecker(() => held)
  expect(provenTime(proof)).toBeNull()
  held.push(timeKeyOf(cloud))
  expect(provenTime(proof)).toBe(time.t)
  expect(provenTime(proof.replace('.17', '.18'))).toBeNull()
})

const statement = {
  pharmacyId: 'p',
  deviceId: 'd',
  retiredAt: 5,
  replacedBy: null,
  reason: 'lost' as const,
  held: null,
  dataLoss: false,
  by: null,
}
const retirement = cloud.retirement(statement)

test.each<[string, object, boolean]>([
  ['as signed', {}, true],
  ['with an eleventh member', { more: 1 }, false],
  ['replaced by nobody', { reason: 'replaced' }, false],
  ['replaced by itself', { reason: 'replaced', replacedBy: 'd' }, false],
  ['lost, and replaced', { replacedBy: 'e' }, false],
  ['with a signature that is none', { sig: 'x' }, false],
  ['with a key id that is none', { kid: 'k.1' }, false],
])('a retirement %s', (_, change, isOne) => {
  expect(isDeviceRetirement({ ...retirement, ...change })).toBe(isOne)
})

test('a retirement is believed by its signature', () => {
  const verify = (value: unknown) =>
    verifyDeviceRetirement(value, [timeKeyOf(other), timeKeyOf(cloud)], ed25519Verifier)
  expect(verify(retirement)).toBe(true)
  expect(verify({ ...retirement, deviceId: 'e' })).toBe(false)
  expect(verify({ ...retirement, kid: 'k2' })).toBe(false)
})

const markFor = (change: object) => {
  const meant = { pharmacyId: 'p', deviceId: 'd', exceptionId: 'x', staffMemberId: 's', markedAt: 1, claimUntil: 100 }
  const mark = { ...meant, ...change, kid: 'k1' }
  return { ...mark, sig: cloud.signed(ownerMarkText(mark)) }
}

test.each([
  ['taken', markFor({}), null],
  ['changed since', { ...markFor({ deviceId: 'e' }), exceptionId: 'y' }, 'forged'],
  ['for another PC', markFor({ deviceId: 'e' }), 'notOurs'],
  ['too late', markFor({ claimUntil: 50 }), 'expired'],
])("an owner's mark: %s", (_, mark, refusal) => {
  const receiver = { deviceId: 'd', pharmacyId: 'p', timeKeys: [timeKeyOf(cloud)], verifier: ed25519Verifier, now: 50 }
  expect(checkOwnerMark(mark, receiver)).toBe(refusal)
})

test("owners' marks are recorded as far as they are taken", async () => {
  const said = vi.spyOn(console, 'log').mockImplementation(() => {})
  const recordOwnerMarks = vi.fn(async () => {})
  const receiver = { deviceId: 'd', pharmacyId: 'p', timeKeys: () => [timeKeyOf(cloud)], now: () => 50 }
  const good = markFor({})
  await ownerMarkSink({ ...receiver, core: { recordOwnerMarks } }).heard([
    markFor({ claimUntil: 1 }),
    good,
    markFor({ claimUntil: 2 }),
  ])
  expect(recordOwnerMarks).toHaveBeenCalledWith([good])
  expect(said.mock.calls).toEqual([["writer: refused 2 Owner's mark(s): expired"]])
  said.mockRestore()
})

const word = (t: number, mine: number, others = 1): CloudHeld => ({
  pharmacyId: 'p',
  t,
  kid: 'k1',
  sig,
  heads: [...(mine > 0 ? [['me', mine, 'h'] as [string, number, string]] : []), ['other', others, 'h']],
})

test.each([
  ['the first', word(1, 0), null, true],
  ['less of this PC, though later', word(9, 4), word(1, 5), false],
  ['more of this PC, though earlier', word(1, 6), word(9, 5), true],
  ['later', word(2, 5), word(1, 5), true],
  ['at the same time, and more of others', word(1, 5, 3), word(1, 5, 2), true],
  ['the same', word(1, 5), word(1, 5), false],
])("the cloud's word takes the place of the one held: %s", (_, heard, held, does) => {
  expect(supersedes(heard, held, 'me')).toBe(does)
})
