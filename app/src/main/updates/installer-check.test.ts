/*
 * Runs the installer's checks on a real file of 100 bytes: how often a blocked one is tried, then
 * whether the disks have room.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { holdFile } from '@corvessa/shell/system'
import { afterAll, expect, test, vi } from 'vitest'
import { checkInstaller, hasRoom } from './installer-check.ts'

// Spying keeps the real functions: once the queued rejections are used up, holdFile opens the file
// itself.
vi.mock('@corvessa/shell/system', { spy: true })

const folder = mkdtempSync(path.join(tmpdir(), 'installer-'))
const file = path.join(folder, 'Setup.exe')
writeFileSync(file, Buffer.alloc(100))
afterAll(() => rmSync(folder, { recursive: true }))

test('an installer that a virus scanner still reads is tried four times', async () => {
  const update = { version: '1.5.0', file, sha512: '', signature: '' }
  const check = (blocked: number, code: string) => {
    vi.mocked(holdFile).mockClear()
    for (let time = 0; time < blocked; time++)
      vi.mocked(holdFile).mockRejectedValueOnce(Object.assign(new Error(), { code }))
    return checkInstaller(update, { keys: [], channel: 'latest', running: '1.4.0' }, { attempts: 4, everyMs: 1 })
  }
  expect(await check(3, 'EBUSY')).toBe('sha512')
  expect(await check(4, 'EPERM')).toBe('held')
  expect(holdFile).toHaveBeenCalledTimes(4)
  // Only codes of a file in use are tried again, so ENOENT ends it at the first call.
  expect(await check(1, 'ENOENT')).toBe('held')
  expect(holdFile).toHaveBeenCalledTimes(1)
})

// The program's disk needs 4 × 100 bytes and the other 1 × 100; null, an unknown amount, counts as
// enough.
test.each([
  [400, 100, true],
  [399, 100, false],
  [400, 99, false],
  [null, null, true],
])('with %s bytes free for the program and %s for what is unpacked there is room: %s', async (program, temp, room) => {
  const free = async (place: string) => (place === '/temp' ? temp : program)
  expect(await hasRoom(file, '/program/Corvessa.exe', free, '/temp')).toBe(room)
  // A missing installer counts as 0 bytes, which fit in every row.
  expect(await hasRoom(path.join(folder, 'none'), '/program/Corvessa.exe', free, '/temp')).toBe(true)
})
