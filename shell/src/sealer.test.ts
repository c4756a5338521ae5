/*
 * Checks the key file used on Linux: sealing and opening, a changed byte, and the refusal in an
 * installed build.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { openSealer } from './sealer.ts'

const userData = mkdtempSync(path.join(tmpdir(), 'sealer-'))
afterAll(() => rmSync(userData, { recursive: true }))

test.runIf(process.platform === 'linux')('the development key opens what it sealed, unless somebody changed it', () => {
  const sealer = openSealer({ packaged: false, userData })
  const sealed = sealer.seal('the pharmacy’s key')
  // A second sealer must find the same key in the folder.
  expect(openSealer({ packaged: false, userData }).unseal(sealed)).toBe('the pharmacy’s key')
  // Byte 20 lies in the authentication tag, bytes 12 to 27.
  expect(() => sealer.unseal(sealed.with(20, (sealed[20] ?? 0) ^ 1))).toThrow()

  const installed = openSealer({ packaged: true, userData })
  expect(installed.available()).toBe('none')
  expect(() => installed.seal('a secret')).toThrow('no store for secrets')
})
