import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { askForWholeName } from './whole-name.ts'

test('a file is saved under its whole ending, and replaces one only when that was asked', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'names-'))
  const at = (name: string) => path.join(folder, name)
  writeFileSync(at('mine.corvessa-backup'), '')
  const asked: string[] = []
  const save = (typed: string[], replaces = false) =>
    askForWholeName(
      { mode: 'save', extension: 'corvessa-backup' },
      async () => at(typed.shift()!),
      async name => asked.push(name) > 0 && replaces,
    )
  expect(await save(['my backup'])).toBe(at('my backup.corvessa-backup'))
  expect(await save(['mine.Corvessa-Backup'])).toBe(at('mine.Corvessa-Backup')) // the dialog has asked about that one
  expect(asked).toEqual([])
  expect(await save(['mine', 'other'])).toBe(at('other.corvessa-backup'))
  expect(await save(['mine'], true)).toBe(at('mine.corvessa-backup'))
  expect(asked).toEqual(Array(2).fill('mine.corvessa-backup'))
  rmSync(folder, { recursive: true })
})
