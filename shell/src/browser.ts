/** Finds and starts the Chromium-family browser that the machine has. */
import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { Readable, Writable } from 'node:stream'
import { type Cdp, openCdp } from './cdp.ts'

const places = ({ env, platform }: NodeJS.Process): string[] => {
  if (platform !== 'win32')
    return [
      '/usr/lib/chromium/chromium', // Debian's; its /usr/bin/chromium is a script that adds switches
      '/usr/bin/chromium',
      '/opt/microsoft/msedge/msedge',
      '/opt/google/chrome/chrome',
      '/usr/bin/microsoft-edge',
      '/usr/bin/google-chrome',
    ]
  const folders = [env['ProgramFiles(x86)'], env.ProgramFiles, env.LOCALAPPDATA].filter(folder => folder !== undefined)
  const programs = ['Microsoft\\Edge\\Application\\msedge.exe', 'Google\\Chrome\\Application\\chrome.exe']
  return programs.flatMap(program => folders.map(folder => path.join(folder, program)))
}

export const findBrowser = (): string | null => places(process).find(place => existsSync(place)) ?? null

export const installedBrowser = (): string => {
  const file = findBrowser()
  if (!file) throw new Error('No Chromium-family browser is installed: Microsoft Edge, Google Chrome or Chromium')
  return file
}

export interface Browser {
  process: ChildProcess
  cdp: Cdp
  /** How it ended: its exit code, the signal's name, or why it could not start. */
  ended: Promise<number | string>
}

/** What people type into the program stays in the program: the browser keeps no passwords and no list of past entries. */
const preferences = {
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  // Edge offers to look up whatever text is marked.
  edge_quick_search: { show_mini_menu: false },
}
const preparePreferences = (profile: string) => {
  const file = path.join(profile, 'Default', 'Preferences')
  mkdirSync(path.dirname(file), { recursive: true })
  // The "partition" keeps the zoom of a page, with which the window must not open again.
  const { partition, ...kept } = readPreferences(file)
  writeFileSync(file, JSON.stringify({ ...kept, ...preferences }))
}
const readPreferences = (file: string): Record<string, unknown> => {
  try {
    const kept: unknown = JSON.parse(readFileSync(file, 'utf8'))
    return typeof kept === 'object' && kept !== null ? { ...kept } : {}
  } catch {
    return {} // a new folder, or one that a power cut left broken
  }
}

/** `profile` is a folder of its own, which no other program uses. */
export const startBrowser = (profile: string, switches: string[]): Browser => {
  const file = installedBrowser()
  preparePreferences(profile)
  const browser = spawn(
    file,
    [
      `--user-data-dir=${profile}`,
      '--remote-debugging-pipe',
      '--no-first-run',
      '--no-default-browser-check',
      '--disable-quic',
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      '--disable-extensions',
      '--disable-default-apps',
      '--disable-features=Translate,OptimizationHints,MediaRouter',
      '--password-store=basic',
      '--proxy-server=http://127.0.0.1:1', // nothing is there: the browser reaches no other machine
      // WebRTC would go past the proxy. Earlier versions know the switch by its first name.
      '--webrtc-ip-handling-policy=disable_non_proxied_udp',
      '--force-webrtc-ip-handling-policy=disable_non_proxied_udp',
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []), // test-type: no bar that warns of it
      ...switches,
    ],
    { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] },
  )
  const ended = new Promise<number | string>(resolve => {
    browser.once('exit', (code, signal) => resolve(code ?? signal ?? 'unknown'))
    browser.once('error', error => resolve(error.message))
  })
  const [, , , output, input] = browser.stdio
  if (!(output instanceof Writable && input instanceof Readable)) throw new Error('The browser has no pipes')
  return { process: browser, cdp: openCdp(output, input), ended }
}
