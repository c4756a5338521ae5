/*
 * Seals texts into bytes and opens them again, through the system on Windows and elsewhere with
 * AES-256-GCM under a key file that is made at first use. An installed build without the system's
 * store refuses both.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Sealer } from './desktop.ts'

const windows = process.platform === 'win32' ? await import('./windows/data-protection.ts') : null

/** Windows' Data Protection API. Elsewhere a key in the user data folder stands in for it, for development only. */
export const openSealer = ({ packaged, userData }: { packaged: boolean; userData: string }): Sealer => {
  if (windows) {
    const { seal, unseal, works } = windows
    return {
      available: () => (works() ? 'system' : 'none'),
      seal: text => seal(Buffer.from(text)),
      unseal: sealed => Buffer.from(unseal(sealed)).toString(),
    }
  }
  const key = () => {
    if (packaged) throw new Error('This system has no store for secrets')
    const file = path.join(userData, 'development-key')
    if (!existsSync(file)) {
      mkdirSync(userData, { recursive: true })
      writeFileSync(`${file}.partial`, randomBytes(32), { mode: 0o600 })
      // Renamed only once fully written, so an interrupted write leaves no short key under the
      // final name.
      renameSync(`${file}.partial`, file)
    }
    return readFileSync(file)
  }
  return {
    available: () => (packaged ? 'none' : 'development key'),
    seal: text => {
      // GCM must never use the same start twice with one key, so each sealing draws its own.
      const start = randomBytes(12)
      const cipher = createCipheriv('aes-256-gcm', key(), start)
      const body = Buffer.concat([cipher.update(text), cipher.final()])
      // 12 bytes of start, 16 of tag, then the body: a text of 5 bytes becomes 33.
      return Buffer.concat([start, cipher.getAuthTag(), body])
    },
    unseal: sealed => {
      const decipher = createDecipheriv('aes-256-gcm', key(), sealed.subarray(0, 12), { authTagLength: 16 })
      decipher.setAuthTag(sealed.subarray(12, 28))
      // `final` throws when the tag doesn't match, so changed bytes never come back as text.
      return Buffer.concat([decipher.update(sealed.subarray(28)), decipher.final()]).toString()
    },
  }
}
