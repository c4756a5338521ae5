/**
 * Everything about the code that can be told without running it: types, lint, format, imports, what nobody uses. With
 * `--write` the format and the order of imports are put right, and what else the linter can mend.
 */
import { spawn } from 'node:child_process'
import path from 'node:path'
import { findBrokenRules } from './import-rules.ts'

const root = path.join(import.meta.dirname, '..')

const run = (tool: string, args: string[]) =>
  new Promise<{ ok: boolean; said: string }>((resolve, reject) => {
    const program = spawn(tool, args, { cwd: root, shell: process.platform === 'win32' })
    let said = ''
    for (const stream of [program.stdout, program.stderr])
      stream.on('data', (text: Buffer) => {
        said += text
      })
    program.once('error', reject)
    program.once('close', code => resolve({ ok: code === 0, said }))
  })

const imports = async () => {
  const broken = findBrokenRules(root)
  return { ok: broken.length === 0, said: broken.map(({ file, line, says }) => `${file}:${line} ${says}\n`).join('') }
}

const writes = process.argv.includes('--write')
const lint = ['check', '--error-on-warnings', '--max-diagnostics=50', '--diagnostic-level=warn']

const checks = {
  types: run('tsc', ['--noEmit', '--pretty', 'false', '--project', '.']),
  'lint and format': run('biome', writes ? [...lint, '--write'] : lint),
  'files, exports and dependencies that nobody uses': run('knip', [
    '--include',
    'files,exports,dependencies,unlisted,unresolved',
  ]),
  'import rules': imports(),
}

const failed: string[] = []
for (const [what, result] of Object.entries(checks)) {
  const { ok, said } = await result
  if (ok) continue
  failed.push(what)
  console.log(`\n${what}:\n${said.trim()}`)
}
if (failed.includes('lint and format') && !writes) {
  console.log('\nThe format, the order of imports and more are mended by: npm run check -- --write')
}
console.log(failed.length === 0 ? 'Everything checks.' : `\nThis doesn't check: ${failed.join(', ')}.`)
process.exitCode = failed.length === 0 ? 0 : 1
