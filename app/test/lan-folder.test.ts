import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { type RunningProgram, startProgram } from '@corvessa/testing/program'
import { afterEach, expect, test } from 'vitest'
import { program as file, registerPcs } from '../src/testing.ts'
import { pageCore } from './page-core.ts'

const running: RunningProgram[] = []
let folder = ''
afterEach(async () => {
  for (const program of running.splice(0)) await program.stop()
  await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
})

test('PCs on one machine find each other by a folder, and exchange what they recorded', async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'lan-folder-'))
  const data = { a: path.join(folder, 'a'), b: path.join(folder, 'b') }
  await registerPcs(data, '4071')
  const start = async (userData: string) => {
    const args = ['--e2e-hidden', `--lan-folder=${path.join(folder, 'lan')}`]
    const program = await startProgram(file, { userData, args })
    running.push(program)
    const page = await program.page()
    await page.waitForFunction(
      async () => 'corvessaDevice' in window && (await corvessaDevice.call({ kind: 'status' })),
    )
    return pageCore(page).core
  }
  const [a, b] = await Promise.all([start(data.a), start(data.b)])
  await expect.poll(() => b.query({ type: 'staff' })).toMatchObject([{ name: 'Ama Mensah' }])
  for (const pc of [a, b]) await pc.execute({ type: 'signIn', staffMemberId: 'ama', pin: '4071' })
  await b.execute({ type: 'addSupplier', name: 'Kumasi Wholesale' })
  await expect.poll(() => a.query({ type: 'suppliers' })).toMatchObject({ rows: [{ name: 'Kumasi Wholesale' }] })
})
