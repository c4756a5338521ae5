import { cpSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setUpPc } from '@corvessa/app/testing'
import { startProgram } from '@corvessa/testing/program'
import { expect, test } from 'vitest'
import { buildProgramCode } from './installer/program-code.ts'

test('the code as it is installed finds its parts, and runs', async () => {
  const dist = path.join(import.meta.dirname, '../dist')
  mkdirSync(dist, { recursive: true })
  const folder = mkdtempSync(path.join(dist, 'installed-')) // from here it finds this system's native packages
  const userData = mkdtempSync(path.join(tmpdir(), 'counter-'))
  const start = path.join(folder, 'start.cjs')
  try {
    await buildProgramCode(path.join(folder, 'app'), '1.2.3', [])
    cpSync(path.join(import.meta.dirname, 'installer/start.cjs'), start)
    setUpPc(userData)
    const program = await startProgram(start, { args: ['--e2e-hidden'], userData })
    await (await program.page()).getByLabel('Choose your PIN').waitFor()
    await program.stop()
    expect(program.output()).toBe('')
  } finally {
    for (const made of [folder, userData, `${userData}-chain`])
      rmSync(made, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
  }
})
