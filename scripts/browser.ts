/**
 * The program's window is the machine's own Chromium-family browser, and some tests work it on a screen of their own. A
 * fresh machine may have neither yet.
 */
import { spawnSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { findBrowser } from '@corvessa/shell'
import { canHaveSwitch } from '@corvessa/testing/lan-switch'
import { canHaveScreen } from '@corvessa/testing/screen'

const isDebian = () => {
  try {
    return /^ID=debian$/m.test(readFileSync('/etc/os-release', 'utf8'))
  } catch {
    return false
  }
}

const canInstall = () => isDebian() && process.getuid?.() === 0

const apt = (...args: string[]) => {
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  const { status, stdout, stderr } = spawnSync('apt-get', args, { env, encoding: 'utf8' })
  if (status !== 0) throw new Error(`apt-get ${args.join(' ')} failed:\n${stdout}${stderr}`)
}

const install = (...packages: string[]) => {
  apt('update')
  apt('install', '--yes', '--no-install-recommends', ...packages)
}

export const ensureBrowser = (): void => {
  if (findBrowser()) return
  if (!canInstall()) {
    console.error('Please install Chromium, Google Chrome or Microsoft Edge: the program shows its window with it.')
    process.exit(1)
  }
  console.log("This machine has no browser for the program's window: installing Debian's chromium with apt.")
  install('chromium', 'fonts-liberation')
}

export const ensureScreen = (): void => {
  if (canHaveScreen()) return
  if (!canInstall()) {
    console.log("Without Debian's xvfb and xdotool the tests that need a real keyboard and mouse are skipped.")
    return
  }
  console.log("This machine has no screen for the tests: installing Debian's xvfb and xdotool with apt.")
  install('xvfb', 'xdotool')
}

/** Without it the tests that need several PCs on a network are skipped. */
export const ensureSwitch = (): void => {
  if (canHaveSwitch() || !canInstall()) return
  console.log("This machine has no network for the tests' PCs: installing Debian's iproute2 with apt.")
  install('iproute2')
}
