/** `npm test` runs every test; `npm test -- shell` those whose path has "shell" in it. */
import { spawn } from 'node:child_process'
import path from 'node:path'
import { ensureBrowser, ensureScreen, ensureSwitch } from './browser.ts'

ensureBrowser()
ensureScreen()
ensureSwitch()
const vitest = path.join(import.meta.dirname, '../node_modules/vitest/vitest.mjs')
const run = spawn(process.execPath, [vitest, 'run', ...process.argv.slice(2)], { stdio: 'inherit' })
run.once('exit', code => process.exit(code ?? 1))
