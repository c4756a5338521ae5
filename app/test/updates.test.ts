/** The running program with a cloud that has a newer release. What is offered to a run from the sources is never started. */
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { openTill } from '@corvessa/testing'
import { type RunningProgram, startProgram } from '@corvessa/testing/program'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { program as file, setUpPc } from '../src/testing.ts'
import { pageCore, setUpOwner } from './page-core.ts'
import { openReleaseFeed, type ReleaseFeed } from './release-feed.ts'
import '../src/page/clients/bridges.ts'

let feed: ReleaseFeed
let userData: string
let running: RunningProgram | undefined

beforeEach(async () => {
  feed = await openReleaseFeed()
  userData = await mkdtemp(path.join(tmpdir(), 'updating-'))
  setUpPc(userData)
})
afterEach(async () => {
  await running?.stop()
  await feed.close()
  await rm(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
  await rm(`${userData}-chain`, { recursive: true, force: true })
})

const start = async () => {
  const args = ['--e2e-hidden', `--update-cloud=${feed.url}`, `--update-key=${feed.key.publicKey}`]
  running = await startProgram(file, { args, userData })
  return running
}
const applied = async () => JSON.parse(await readFile(path.join(userData, 'update-applied.json'), 'utf8'))
const told = () =>
  feed.asked
    .filter(({ path: asked }) => asked.endsWith('.json'))
    .map(({ headers }) => headers['x-corvessa-update-refused'])

test('an update is installed soon after the start, after a backup; one that is not ours is refused and told', async () => {
  feed.offer('9.0.0', Buffer.from('not ours'), { signature: '' })
  const refusing = await start()
  await refusing.said('main: update not taken: signature')
  await refusing.stop()

  feed.offer('9.0.1', Buffer.from('the new program'))
  const program = await start()
  expect(await program.ended).toBe(0)
  expect(await applied()).toMatchObject({ version: '9.0.1', moment: 'start', runAfter: true })
  expect(await readdir(path.join(userData, 'update-backups'))).toHaveLength(1)
  expect(told()).toEqual([undefined, '9.0.0 signature'])
})

test('while a till is open the update waits, also when somebody asks for it or closes the program', async () => {
  const first = await start()
  await setUpOwner(await first.page())
  await openTill(pageCore(await first.page()))
  await first.stop()

  feed.offer('9.0.0', Buffer.from('the new program'))
  const program = await start()
  const waits = 'main: the update waits (tillOpen)'
  await program.said(waits)
  const page = await program.page()
  await page.evaluate(() => corvessaWriter.call({ kind: 'updateNow' }))
  const view = () => page.evaluate(() => corvessaWriter.call({ kind: 'update' }))
  const result = { state: 'ready', version: '9.0.0', tillOpen: true, notNow: 'tillOpen' }
  await expect.poll(view).toEqual({ ok: true, result })
  program.process.kill()
  expect(await program.ended).toBe(0)
  expect(program.output().split(waits)).toHaveLength(4)
  expect(await readdir(userData)).not.toContain('update-applied.json')
})
