/*
 * Saves to and loads from one note file in a temporary folder, and puts odd contents there by hand
 * to see what load still takes from them.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { refusalNoteAt } from './refusal-note.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'refusals-'))
const file = path.join(folder, 'update-refusal.json')
const note = refusalNoteAt(file)
afterEach(() => rmSync(folder, { recursive: true, force: true }))

test('what was refused is noted, and what else stands in the file is not believed', () => {
  const refusal = { version: '1.5.0', reason: 'held' } as const
  expect(note.load()).toEqual([])
  note.save([refusal])
  expect(note.load()).toEqual([refusal])
  const odd = [null, 7, {}, { version: 'x', reason: 'held' }, { version: '1.5.0', reason: 'mood' }]
  // A lone object counts as a list of one, and an odd entry is dropped without its neighbours. The
  // padded text is good JSON, but its 5000 bytes are over the limit of 4096.
  for (const [text, held] of [
    [JSON.stringify({ ...refusal, more: 1 }), [refusal]],
    [JSON.stringify([...odd, refusal]), [refusal]],
    [JSON.stringify([refusal]).padEnd(5000), []],
    ['[{', []],
  ] as const) {
    writeFileSync(file, text)
    expect(note.load()).toEqual(held)
  }
  // With nothing left to tell the file goes, and saving nothing again must not throw for want of a
  // file.
  note.save([])
  expect(readdirSync(folder)).toEqual([])
  note.save([])
})
