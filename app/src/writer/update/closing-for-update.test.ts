import { generateKeyPairSync } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { openTill } from '@corvessa/testing'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { WriterRequest } from '../../shared/writer-requests.ts'
import { openWriter, type Writer } from '../open-writer.ts'
import { closeForUpdate, restartVerdict } from './closing-for-update.ts'
import { openUpdates } from './updates.ts'

let folder: string
let backups: string
let writer: Writer
const onUpdateNow = vi.fn()

beforeEach(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'update-'))
  backups = path.join(folder, 'backups')
  writer = await openWriter({
    ownerVerified: false,
    onFirstSetupDone: () => {},
    onUpdateNow,
    lanKeys: null,
    lanSync: false,
    secrets: {
      identity: { id: 'aa', businessId: 'b', pharmacyId: 'p', receiptPrefix: 'AAA' },
      databaseKey: '07'.repeat(32),
      signingKey: generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    },
    file: path.join(folder, 'pharmacy.db'),
    chainMarkFile: path.join(folder, 'chain.mark'),
  })
  await writer.core.execute({ type: 'setUpFirstOwner', name: 'Ama Mensah', pin: '4071' })
})
afterEach(async () => {
  await writer.close()
  rmSync(folder, { recursive: true })
})

const ask = async (request: WriterRequest) => {
  const answer = await writer.answer(request)
  return answer.ok ? answer.result : answer.error
}

const quiet = { tillOpen: false, writing: 0, recovering: false, importing: false, merging: false, signedIn: false }

const verdicts = [
  ['quit', { signedIn: true }, null],
  ['asked', { signedIn: true }, null],
  ['start', { signedIn: true }, 'signedIn'],
  ['start', { signedIn: true, merging: true }, 'merging'],
  ['start', { merging: true, importing: true }, 'importing'],
  ['start', { importing: true, recovering: true }, 'recovering'],
  ['quit', { recovering: true, writing: 1 }, 'writing'],
  ['asked', { writing: 1, tillOpen: true }, 'tillOpen'],
] as const

test('an update waits for what is going on, the till first', () => {
  for (const [moment, state, verdict] of verdicts) {
    expect(restartVerdict(moment, { ...quiet, ...state })).toBe(verdict)
  }
})

test('an update waits while the till is open, and the page is told', async () => {
  await openTill(writer)
  writer.updateChanged({ state: 'ready', version: '2' })
  await ask({ kind: 'updateNow' })
  expect(onUpdateNow).toHaveBeenCalledOnce()
  expect(await writer.closeForUpdate('asked', backups)).toEqual({ apply: false, because: 'tillOpen' })
  const told = { state: 'ready', version: '2', tillOpen: true }
  expect(await ask({ kind: 'update' })).toEqual({ ...told, notNow: 'tillOpen' })
  expect(existsSync(backups)).toBe(false)

  writer.updateChanged({ state: 'ready', version: '3' })
  expect(await ask({ kind: 'update' })).toEqual({ ...told, version: '3', notNow: null })
  expect(await writer.closeForUpdate('quit', backups)).toEqual({ apply: false, because: 'tillOpen' })
  expect(await ask({ kind: 'update' })).toMatchObject({ code: 'updating' })
})

test('an update waits for a till that is opened at the very moment', async () => {
  let writing = 1
  const { close } = openUpdates({
    core: {
      query: async () => {
        writing = 0 // the till was opened just after it was asked for
        return null as never
      },
    },
    onUpdateNow,
  })
  const answer = await close('asked', backups, {
    refuse: () => {},
    drained: async () => {},
    stopSync: async () => {},
    now: Date.now,
    backUp: async () => true,
    busy: () => ({ writing, recovering: false, importing: false, merging: false }),
  })
  expect(answer).toEqual({ apply: false, because: 'writing' })
})

test('before an update a backup is made, which is kept whatever the clock says, with the two newest before it', async () => {
  mkdirSync(backups)
  const later = [1, 2, 3, 4].map(day => `before-update-2999-01-0${day}T10-20-30-123Z.corvessa-backup`)
  for (const name of [...later, `${later[0]}.partial`, 'ours.corvessa-backup'])
    writeFileSync(path.join(backups, name), '')

  const answer = await writer.closeForUpdate('asked', backups)
  expect(answer).toEqual({ apply: true, backup: expect.stringContaining(backups) })
  const made = path.basename(answer.apply ? answer.backup : '')
  expect(made).toMatch(/^before-update-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z\.corvessa-backup$/)
  expect(readdirSync(backups).sort()).toEqual([made, ...later.slice(2), 'ours.corvessa-backup'])
  expect(await ask({ kind: 'pcs' })).toMatchObject({ code: 'updating' })
})

test('without a backup there is no update, and selling goes on', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  writeFileSync(backups, 'a file where the folder should be')
  expect(await writer.closeForUpdate('asked', backups)).toEqual({ apply: false, because: 'backup' })
  vi.restoreAllMocks()
  expect(await ask({ kind: 'pcs' })).toMatchObject({ pcs: [{ thisPc: true }] })
})

test('a backup that is no faithful copy of the records costs the update', async () => {
  const { read } = writer.core.log
  const other = 'f'.repeat(64)
  const reading = vi.spyOn(writer.core.log, 'read')
  // As the log has it once the file is written.
  reading.mockImplementationOnce(read).mockImplementation(async (...asked) => {
    return (await read(...asked)).map(entry => ({ ...entry, hash: other }))
  })
  expect(await writer.closeForUpdate('asked', backups)).toEqual({ apply: false, because: 'backup' })
  expect(readdirSync(backups)).toEqual([])
  reading.mockRestore()
  expect(await writer.closeForUpdate('asked', backups)).toMatchObject({ apply: true })
})

test('a clock that tells no time costs the update, and selling goes on', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const refuse = vi.fn()
  const means = { refuse, drained: async () => {}, quietState: async () => quiet, stopSync: async () => {} }
  const answer = await closeForUpdate('start', backups, { ...means, backUp: async () => true, now: () => Number.NaN })
  expect(answer).toEqual({ apply: false, because: 'backup' })
  expect(refuse).toHaveBeenLastCalledWith(false)
  vi.restoreAllMocks()
})
