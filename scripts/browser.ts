/** The program's window is the machine's own Chromium-family browser. A fresh machine may have none yet. */
import { spawnSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { findBrowser } from '@corvessa/shell'

const isDebian = () => {
  try {
    return /^ID=debian$/m.test(readFileSync('/etc/os-release', 'utf8'))
  } catch {
    return false
  }
}

const apt = (...args: string[]) => {
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  const { status, stdout, stderr } = spawnSync('apt-get', args, { env, encoding: 'utf8' })
  if (status !== 0) throw new Error(`apt-get ${args.join(' ')} failed:\n${stdout}${stderr}`)
}

export const ensureBrowser = (): void => {
  if (findBrowser()) return
  if (!isDebian() || process.getuid?.() !== 0) {
    console.error('Please install Chromium, Google Chrome or Microsoft Edge: the program shows its window with it.')
    process.exit(1)
  }
  console.log("This machine has no browser for the program's window: installing Debian's chromium with apt.")
  apt('update')
  apt('install', '--yes', '--no-install-recommends', 'chromium', 'fonts-liberation')
}
