import { fork } from 'node:child_process'
import { generateKeyPairSync } from 'node:crypto'
import { once } from 'node:events'
import { cpSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setUpPc } from '@corvessa/app/testing'
import { openDesktop } from '@corvessa/shell'
import { startProgram } from '@corvessa/testing/program'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { buildProgramCode } from './installer/program-code.ts'

let folder: string
let userData: string

beforeAll(async () => {
  const dist = path.join(import.meta.dirname, '../dist')
  mkdirSync(dist, { recursive: true })
  folder = mkdtempSync(path.join(dist, 'installed-')) // from here it finds this system's native packages
  userData = mkdtempSync(path.join(tmpdir(), 'counter-'))
  await buildProgramCode(path.join(folder, 'app'), '1.2.3', [])
})
afterAll(() => {
  for (const made of [folder, userData, `${userData}-chain`])
    rmSync(made, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
})

test('the code as it is installed finds its parts, and runs', async () => {
  const start = path.join(folder, 'start.cjs')
  cpSync(path.join(import.meta.dirname, 'installer/start.cjs'), start)
  setUpPc(userData)
  const program = await startProgram(start, { args: ['--e2e-hidden'], userData })
  await (await program.page()).getByLabel('Choose your PIN').waitFor()
  await program.stop()
  expect(program.output()).toBe('')
})

test('the writer as it is installed makes a backup and proves it', async () => {
  const data = path.join(userData, 'backed-up')
  mkdirSync(data)
  const desktop = openDesktop({ name: 'Corvessa', id: 'test', folder: path.join(folder, 'app'), userData: data })
  const said: unknown[] = []
  const exited = Promise.withResolvers<number>()
  const writer = desktop.startChild<object, unknown>({
    name: 'Corvessa writer',
    file: path.join(folder, 'app/src/writer/writer.js'),
    onMessage: message => void said.push(message),
    onExit: exited.resolve,
  })
  const signingKey = generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' })
  const identity = { id: 'aa', businessId: 'b', pharmacyId: 'p', receiptPrefix: 'AAA' }
  writer.post({
    type: 'open',
    secrets: { identity, databaseKey: '07'.repeat(32), signingKey },
    seedDemo: 'plain',
    file: path.join(data, 'pharmacy.db'),
    hardwareFile: path.join(data, 'hardware.json'),
    chainMarkFile: path.join(data, 'chain.mark'),
    ownerVerified: false,
    lanKeys: null,
    lanSync: false,
  })
  await expect.poll(() => said).toMatchObject([{ type: 'ready' }])
  writer.post({ type: 'closeForUpdate', moment: 'quit', backupDir: path.join(data, 'backups') })
  expect(await exited.promise).toBe(0)
  expect(said.at(-1)).toMatchObject({ type: 'closedForUpdate', apply: true })
})

test('a workbook is read as it is where the program is installed', async () => {
  const start = path.join(folder, 'start.cjs')
  cpSync(path.join(import.meta.dirname, 'installer/start.cjs'), start)
  const process = path.join(folder, 'app/src/writer/reading-process.js')
  const reading = fork(start, [process, import.meta.filename], { serialization: 'advanced' })
  const said: unknown[] = []
  reading.on('message', message => void said.push(message))
  await once(reading, 'close')
  expect(said).toEqual([{ ok: false, failure: 'notWorkbook' }])
})
