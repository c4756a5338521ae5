/**
 * The running program of a registered PC, whose cloud has newer releases. What is offered to a run from the sources is
 * never started.
 */
import { createHash } from 'node:crypto'
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { openTill } from '@corvessa/testing'
import { openCloud, SIGNUP, type StandInCloud } from '@corvessa/testing/cloud'
import { type RunningProgram, startProgram } from '@corvessa/testing/program'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { program as file } from '../src/testing.ts'
import { setUpByCall } from './owners-pc.ts'
import { askWriter, pageCore } from './page-core.ts'
import { openReleaseKey } from './release-feed.ts'

const key = openReleaseKey()
let cloud: StandInCloud
let userData: string
let running: RunningProgram | undefined

beforeAll(async () => {
  cloud = await openCloud()
  userData = await mkdtemp(path.join(tmpdir(), 'updating-'))
})
afterAll(async () => {
  await running?.stop()
  await cloud?.close()
  await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
  await rm(`${userData}-chain`, { recursive: true, force: true })
})

const publish = (version: string, signedFor = version) => {
  const installer = Buffer.from(`the program ${version}`)
  const sha512 = createHash('sha512').update(installer).digest('base64')
  const signature = key.signed({ version: signedFor, channel: 'latest', sha512, size: installer.length })
  cloud.updates.publish(version, installer, { signature })
}
const start = async (syncsWith = cloud.url) => {
  const addresses = [`--cloud-url=${syncsWith}`, `--update-cloud=${cloud.url}`]
  running = await startProgram(file, {
    args: ['--e2e-hidden', ...addresses, `--update-key=${key.publicKey}`],
    userData,
  })
  return running
}
const applied = async () => JSON.parse(await readFile(path.join(userData, 'update-applied.json'), 'utf8'))
const backups = () => readdir(path.join(userData, 'update-backups'))
const waits = 'main: the update waits (tillOpen)'

test('an update that was signed as another version is refused, and the cloud hears of it', async () => {
  publish('9.0.0', '8.0.0')
  await cloud.signUp()
  const program = await start()
  const page = await program.page()
  const { email, password } = SIGNUP
  await setUpByCall(page, { kind: 'signIn', email, password })
  await program.said('main: update not taken: signature')
  await page.getByRole('heading', { name: 'Open the till' }).waitFor()
  await openTill(pageCore(page))
  await program.stop()
})

test('while a till is open the update waits, also when somebody asks for it or closes the program', async () => {
  publish('9.0.1')
  const program = await start()
  await program.said(waits)
  expect(cloud.updates.heard.map(({ refused }) => refused)).toEqual([null, '9.0.0 signature'])
  const page = await program.page()
  await askWriter(page, { kind: 'updateNow' })
  const view = { state: 'ready', version: '9.0.1', tillOpen: true, notNow: 'tillOpen' }
  await expect.poll(() => askWriter(page, { kind: 'update' })).toEqual(view)
  program.process.kill()
  expect(await program.ended).toBe(0)
  expect(program.output().split(waits)).toHaveLength(4)
  expect(await readdir(userData)).not.toContain('update-applied.json')
})

test('once the till is closed it is installed, after a backup, at the end of the day or soon after the next start', async () => {
  const evening = await start()
  await evening.said(waits)
  const { core } = pageCore(await evening.page())
  const { staffMemberId } = cloud.accounts.owners[0]!
  await core.execute({ type: 'signIn', staffMemberId, pin: SIGNUP.pin })
  await core.execute({ type: 'closeTillSession', countedCash: 10_000 })
  evening.process.kill()
  expect(await evening.ended).toBe(0)
  expect(await applied()).toMatchObject({ version: '9.0.1', moment: 'quit', runAfter: false })
  expect(await backups()).toHaveLength(1)

  // An update waits while records come in, and on a busy machine they still would.
  const morning = await start('http://127.0.0.1:1')
  expect(await morning.ended).toBe(0)
  expect(await applied()).toMatchObject({ version: '9.0.1', moment: 'start', runAfter: true })
  expect(await backups()).toHaveLength(2)
})
