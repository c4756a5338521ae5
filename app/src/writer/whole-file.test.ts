import { mkdtemp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { writeWhole } from './whole-file.ts'

vi.mock('node:fs/promises', async original => ({ ...(await original<object>()), rename: vi.fn() }))

test.each([
  ['EPERM', 'fileHeld'],
  ['EBUSY', 'fileHeld'],
  ['EIO', 'EIO'],
])('a file that can’t be replaced for %s stays as it was', async (thrown, code) => {
  const folder = await mkdtemp(path.join(tmpdir(), 'whole-file-'))
  const file = path.join(folder, 'list.csv')
  await writeFile(file, 'open in Excel')
  vi.mocked(rename).mockRejectedValue(Object.assign(new Error(), { code: thrown }))
  await expect(writeWhole(file, '.part', append => append('new'))).rejects.toMatchObject({ code })
  expect([await readdir(folder), await readFile(file, 'utf8')]).toEqual([['list.csv'], 'open in Excel'])
  await rm(folder, { recursive: true })
})
