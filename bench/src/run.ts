/** `npm run bench` runs every *.bench.ts beside this file, one after another; `npm run bench -- window` only that one. */
import { spawnSync } from 'node:child_process'
import { globSync } from 'node:fs'
import path from 'node:path'

const wanted = process.argv.slice(2)
const names = globSync('*.bench.ts', { cwd: import.meta.dirname })
  .map(file => file.replace('.bench.ts', ''))
  .toSorted()
const unknown = wanted.filter(name => !names.includes(name))
if (unknown.length > 0) {
  console.error(`There is no benchmark ${unknown.join(', ')}. There are: ${names.join(', ')}.`)
  process.exit(1)
}
for (const name of wanted.length > 0 ? wanted : names) {
  // Each in a process of its own: none is slowed by what another has left in memory.
  const { status } = spawnSync(process.execPath, [path.join(import.meta.dirname, `${name}.bench.ts`)], {
    stdio: 'inherit',
  })
  if (status === 0) continue
  console.error(`The benchmark ${name} failed.`)
  process.exitCode = 1
}
