import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { DraftKind, DraftRequest } from '../shared/drafts.ts'
import { openDrafts } from './drafts.ts'

let folder: string
let file: string
let signedIn: string | null

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'drafts-'))
  file = join(folder, 'drafts.json')
  signedIn = 'ama'
})
afterEach(() => rmSync(folder, { recursive: true }))

const open = (at: string | null = file) => {
  const drafts = openDrafts(at, async () => (signedIn === null ? null : { staffMemberId: signedIn }))
  const ask = (type: DraftRequest['type']) => (draft: DraftKind, body?: unknown) => drafts.handle({ type, draft, body })
  return { read: ask('read'), keep: ask('keep'), clear: ask('clear') }
}
const stored = () => JSON.parse(readFileSync(file, 'utf8'))

test('a draft is there again after a restart, and goes when its maker clears it', async () => {
  const first = open()
  await first.keep('delivery', { lines: [1] })
  await first.keep('purchaseOrder', 'order')

  const second = open()
  expect(await second.read('delivery')).toEqual({ lines: [1] })
  await second.clear('delivery')
  expect(await second.read('delivery')).toBeNull()
  expect(stored()).toEqual({ purchaseOrder: { staffMemberId: 'ama', body: 'order' } })
})

test("another person is not shown a draft, can't clear it, and removes it by asking for theirs", async () => {
  const drafts = open()
  await drafts.keep('delivery', 'of Ama')

  signedIn = null
  await drafts.keep('delivery', 'of nobody')
  await drafts.clear('delivery')
  expect(await drafts.read('delivery')).toBeNull()

  signedIn = 'kofi'
  await drafts.clear('delivery')
  expect(stored().delivery.body).toBe('of Ama')
  expect(await drafts.read('delivery')).toBeNull()
  expect(stored()).toEqual({})
})

test('a draft that is too large drops the one before it', async () => {
  const drafts = open()
  const largest = 'x'.repeat(512_000 - 2)
  await drafts.keep('delivery', largest)
  expect(await drafts.read('delivery')).toBe(largest)
  await drafts.keep('delivery', `${largest}x`)
  expect(await drafts.read('delivery')).toBeNull()
})

test('what the file cannot give back is dropped', async () => {
  writeFileSync(
    file,
    '{"delivery":{"staffMemberId":"ama"},"purchaseOrder":{"staffMemberId":"ama","body":null},"sale":1}',
  )
  const drafts = open()
  expect(await drafts.read('delivery')).toBeNull()
  await drafts.keep('delivery', 1)
  expect(Object.keys(stored()).sort()).toEqual(['delivery', 'purchaseOrder'])

  writeFileSync(file, 'torn')
  expect(await open().read('delivery')).toBeNull()
})

test('a file that cannot be written fails the request, and the draft is held all the same', async () => {
  const drafts = open(join(folder, 'no such folder', 'drafts.json'))
  await expect(drafts.keep('delivery', 'typed')).rejects.toThrow()
  expect(await drafts.read('delivery')).toBe('typed')
  signedIn = 'kofi'
  expect(await drafts.read('delivery')).toBeNull()
})

test('other drafts are not kept', async () => {
  const drafts = openDrafts(null, async () => null)
  const request = JSON.parse('{"type":"keep","draft":"__proto__","body":1}')
  await expect(drafts.handle(request)).rejects.toThrow('Not a draft this PC keeps.')
})
