/*
 * Checks against real files how a PC's secrets are kept, refused and first made. Each test gets a
 * fresh temporary folder, and `file` points into a `data` folder that doesn't exist yet, so the
 * first write has to create it. Bad content is sealed by hand and written directly, past the typed
 * `writeSealedDevice`.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { loadOrCreateDeviceSecrets, readSealedDevice, type SealedDevice, writeSealedDevice } from './sealed-device.ts'

/** Stands in for Windows' sealing: the bytes aren't the text, and only `unseal` turns them back. */
const sealer = {
  // XOR with the same byte undoes itself: `{` is 0x7b, is stored as 0x21 and comes back as 0x7b.
  seal: (text: string) => Buffer.from(text).map(byte => byte ^ 0x5a),
  unseal: (sealed: Uint8Array) => Buffer.from(sealed.map(byte => byte ^ 0x5a)).toString(),
}
let folder: string
let file: string

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'device-'))
  file = path.join(folder, 'data', 'device.sealed')
})
afterEach(() => rmSync(folder, { recursive: true }))

const cloudUrl = 'https://cloud.example'
const pairing = { cloudUrl, deviceId: 'd', signingKey: 'k' }
const pending = { ...pairing, pharmacyId: 'p' }
const device = {
  identity: { id: 'd', businessId: 'b', pharmacyId: 'p', receiptPrefix: 'KT' },
  databaseKey: 'ab'.repeat(32),
  signingKey: 'k',
}

test.each<SealedDevice>([
  { pairing },
  { pending },
  { device },
  { device: { ...device, registered: { cloudUrl, setup: null } } },
])('%j is kept whole, in one file', sealed => {
  // This earlier write makes the next one replace existing content; the folder listing then shows
  // that no `.partial` file stays behind.
  writeSealedDevice(file, sealer, { pairing })
  writeSealedDevice(file, sealer, sealed)
  expect(readSealedDevice(file, sealer)).toEqual(sealed)
  expect(readdirSync(path.dirname(file))).toEqual(['device.sealed'])
})

const notSecrets = "isn't a Device's secrets."

// The outer key picks the message, so `{ pending: null }` is a bad registration, not bad secrets.
// JSON drops an undefined member, so that row lacks its `receiptPrefix`. A database key needs 64
// lowercase hex digits: capitals fail, and so do 63.
test.each([
  [{ pending: null }, "isn't a Device being registered."],
  [{ pending: { ...pending, pharmacyId: '' } }, "isn't a Device being registered."],
  [{ pairing: { ...pairing, signingKey: 1 } }, "isn't a PC asking to join by a code."],
  [null, notSecrets],
  [{ ...device, identity: { ...device.identity, receiptPrefix: undefined } }, notSecrets],
  [{ ...device, databaseKey: 'AB'.repeat(32) }, notSecrets],
  [{ ...device, databaseKey: 'a'.repeat(63) }, notSecrets],
  [{ ...device, registered: { cloudUrl } }, notSecrets],
])('%j is refused, and stays', (held, why) => {
  writeSealedDevice(file, sealer, { device })
  writeFileSync(file, sealer.seal(JSON.stringify(held)))
  expect(() => readSealedDevice(file, sealer)).toThrow(`${file} ${why}`)
  expect(readFileSync(file)).toEqual(sealer.seal(JSON.stringify(held)))
})

test('a file that is there and cannot be read is not taken for none', () => {
  mkdirSync(path.dirname(file))
  // A link to itself fails with ELOOP, not ENOENT, so `bytesOf` throws. Taken for a missing file,
  // it would be replaced by new secrets.
  symlinkSync(file, file)
  expect(() => loadOrCreateDeviceSecrets(file, sealer)).toThrow('ELOOP')
})

test('a run on made-up data makes its own secrets once, and never over a registration', () => {
  const made = loadOrCreateDeviceSecrets(file, sealer)
  expect(made).toEqual({
    identity: {
      id: expect.stringMatching(/^[0-9a-f-]{36}$/),
      businessId: expect.stringMatching(/^local-business-[0-9a-f-]{36}$/),
      pharmacyId: expect.stringMatching(/^local-pharmacy-[0-9a-f-]{36}$/),
      receiptPrefix: expect.stringMatching(/^[A-HJ-NP-Z]{3}$/),
    },
    databaseKey: expect.stringMatching(/^[0-9a-f]{64}$/),
    signingKey: expect.stringContaining('BEGIN PRIVATE KEY'),
  })
  // Newly made ids and keys would differ, so equality shows that this call read the file.
  expect(loadOrCreateDeviceSecrets(file, sealer)).toEqual(made)
  writeSealedDevice(file, sealer, { pending })
  expect(() => loadOrCreateDeviceSecrets(file, sealer)).toThrow(`${file} is a Device still being registered.`)
})
