/*
 * Checks the two conditions for an update: that its version ranks above the running one, and that
 * a release key signed its record.
 */
import { generateKeyPairSync } from 'node:crypto'
import { expect, test } from 'vitest'
import { openReleaseKey } from '../../../test/release-feed.ts'
import { newer, signedByCorvessa } from './release.ts'

test('versions rank by number, and what led to a release below it', () => {
  // The two long numbers differ in their last digit, which a JavaScript number can't hold, so they
  // have to be compared as text. RC stands before alpha since capitals sort first.
  const rising = [
    '0.9.0',
    '1.0.0-1',
    '1.0.0-20261223121500000001',
    '1.0.0-20261223121500000002',
    '1.0.0-RC.1',
    '1.0.0-alpha',
    '1.0.0-alpha.1',
    '1.0.0-alpha.beta',
    '1.0.0-beta',
    '1.0.0-beta.2',
    '1.0.0-beta.11',
    '1.0.0-rc.1',
    '1.0.0',
    '1.9.0',
    '1.10.0',
    '1.999999.999999',
    '2.0.0',
  ]
  for (const [at, offered] of rising.entries()) {
    const above = rising.filter(running => newer(offered, running))
    // Each version is newer than exactly those before it, and not than itself: 1.0.0, at index 12,
    // is above the first twelve.
    expect([offered, above]).toEqual([offered, rising.slice(0, at)])
  }
  // A version that doesn't parse is never newer, nor is another one newer than it.
  expect([newer('v2.0.0', '1.0.0'), newer('2.0.0', '1.0.0+7')]).toEqual([false, false])
})

test('a release is signed by one of the release keys, for its version, digest and size', () => {
  const [first, standby] = [openReleaseKey(), openReleaseKey()]
  const record = { version: '1.2.3', channel: 'latest', sha512: 'digest', size: 7 }
  const signature = standby.signed(record)
  const { publicKey: rsa } = generateKeyPairSync('rsa', { modulusLength: 2048 })
  const otherKind = rsa.export({ format: 'der', type: 'spki' }).toString('base64')
  // The first two entries can't verify this signature, and must fail without throwing so that the
  // later keys get their turn.
  const keys = ['no key', otherKind, first.publicKey, standby.publicKey]
  expect(signedByCorvessa(record, signature, keys)).toBe(true)
  expect(signedByCorvessa(record, signature, keys.slice(0, 3))).toBe(false)
  for (const other of [{ version: '1.2.4' }, { channel: 'beta' }, { sha512: 'other' }, { size: 8 }])
    expect([other, signedByCorvessa({ ...record, ...other }, signature, keys)]).toEqual([other, false])
  // The signature counts only as it was written: an added space or newline, or one character less,
  // spoils it.
  for (const written of [`${signature}\n`, signature.slice(0, -1), ` ${signature}`, signature.replace(/^../, '-_')])
    expect([written, signedByCorvessa(record, written, keys)]).toEqual([written, false])
})
