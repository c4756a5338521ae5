/** The packages as Windows needs them, by the repository's own lock file, in a folder of their own. */
import { execFileSync } from 'node:child_process'
import { cpSync, existsSync, globSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import path from 'node:path'

const root = path.join(import.meta.dirname, '../..')

/** Gives their `node_modules`. They are installed anew when the lock file has changed. */
export const installWindowsPackages = (folder: string): string => {
  const installed = path.join(folder, 'node_modules')
  const lock = 'package-lock.json'
  const current = path.join(folder, lock)
  const same = existsSync(current) && readFileSync(current).equals(readFileSync(path.join(root, lock)))
  if (same && existsSync(path.join(installed, '.package-lock.json'))) return installed
  rmSync(folder, { recursive: true, force: true })
  mkdirSync(folder, { recursive: true })
  for (const file of ['package.json', lock, ...globSync('*/package.json', { cwd: root })])
    cpSync(path.join(root, file), path.join(folder, file))
  const forWindows = ['--os=win32', '--cpu=x64', '--force', '--ignore-scripts']
  const shipped = ['--workspace=app', '--include-workspace-root', '--omit=dev']
  execFileSync('npm', ['ci', '--silent', ...forWindows, ...shipped], {
    cwd: folder,
    stdio: ['ignore', 'inherit', 'inherit'],
  })
  return installed
}
