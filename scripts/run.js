/**
 * `node scripts/run.js scripts/check.ts` runs a script on the Node.js that is installed with the packages, whichever the
 * machine has. npm puts that one first in the path, except npm 10, which forgets it. This file itself runs on Node.js 20.
 */
import { spawn } from 'node:child_process'
import { existsSync, realpathSync } from 'node:fs'
import module from 'node:module'
import path from 'node:path'
import { pathToFileURL } from 'node:url'

const [script, ...args] = process.argv.slice(2)
const [system, file] = process.platform === 'win32' ? ['win', 'node.exe'] : [process.platform, 'node']
const pinned = path.join(import.meta.dirname, `../node_modules/node-${system}-${process.arch}/bin/${file}`)

// Node.js keeps what it has made of the TypeScript files, here and in the processes that are started from here.
process.env.NODE_COMPILE_CACHE ??= path.join(import.meta.dirname, '../node_modules/.cache/compiled')
module.enableCompileCache?.(process.env.NODE_COMPILE_CACHE) // Node.js 20 has none yet

if (!existsSync(pinned) || realpathSync(process.execPath) === realpathSync(pinned)) {
  process.argv.splice(1, 2, path.resolve(script))
  await import(pathToFileURL(script).href)
} else {
  const PATH = [path.dirname(pinned), process.env.PATH].join(path.delimiter)
  const running = spawn(pinned, [script, ...args], { stdio: 'inherit', env: { ...process.env, PATH } })
  for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => {}) // they reach the script too
  running.once('exit', code => process.exit(code ?? 1))
}
