import { type ChildProcess, spawn } from 'node:child_process'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { type Browser, chromium, type Page } from 'playwright-core'
import type { PcOnSwitch } from './lan-switch.ts'

export interface RunningProgram {
  process: ChildProcess
  /** Its user data folder, which is gone after `stop`. */
  userData: string
  /** The page in its window, as a person has it. */
  page(): Promise<Page>
  /** Resolves when the program, with this line in it, has written to its console; rejects when it has ended first. */
  said(line: string | RegExp): Promise<string>
  /** Everything that it has written so far. */
  output(): string
  /** The exit code, or the signal's name. */
  ended: Promise<number | string>
  stop(): Promise<void>
}

export interface ProgramOptions {
  args?: string[]
  userData?: string
  env?: NodeJS.ProcessEnv
  /** What to put before the command. */
  on?: readonly string[]
  /** Another PC than this one. */
  pc?: PcOnSwitch
}

/** Starts a program on the desktop shell, hidden and with a data folder of its own, to be driven through its window. */
export const startProgram = async (
  file: string,
  { args = [], userData, env, pc, on = pc?.on ?? [] }: ProgramOptions = {},
): Promise<RunningProgram> => {
  const folder = userData ?? (await mkdtemp(path.join(tmpdir(), 'program-')))
  await rm(debugPortFile(folder), { force: true }) // of a run before this one on the same folder
  const command = [process.execPath, file, '--debug-port', `--user-data-dir=${folder}`, ...args]
  const [start = '', ...rest] = [...on, ...command]
  const program = spawn(start, rest, {
    stdio: ['ignore', 'pipe', 'pipe'],
    env: env ?? process.env,
  })
  let written = ''
  const waiters = new Set<() => void>()
  const look = () => {
    for (const waiter of waiters) waiter()
  }
  for (const stream of [program.stdout, program.stderr])
    stream.on('data', (text: Buffer) => {
      written += text
      look()
    })
  let over = false
  const ended = new Promise<number | string>(resolve => {
    program.once('close', (code, signal) => {
      over = true
      resolve(code ?? signal ?? '')
      look()
    })
  })
  let browser: Browser | undefined

  const said = (line: string | RegExp) =>
    new Promise<string>((resolve, reject) => {
      const search = () => {
        const found = written.split('\n').find(one => (typeof line === 'string' ? one.includes(line) : line.test(one)))
        if (found === undefined && !over) return
        waiters.delete(search)
        if (found === undefined) reject(new Error(`The program ended without saying ${line}:\n${written}`))
        else resolve(found)
      }
      waiters.add(search)
      search()
    })

  return {
    process: program,
    userData: folder,
    page: async () => {
      if (!browser) {
        const port = Number(await debugPort(folder, () => over))
        const address = `http://127.0.0.1:${pc ? await pc.reach(port) : port}`
        await pageShown(address, () => over)
        browser = await chromium.connectOverCDP(address)
      }
      const page = browser.contexts()[0]?.pages()[0]
      if (!page) throw new Error(`The program has no page:\n${written}`)
      page.setDefaultTimeout(120_000)
      return page
    },
    said,
    output: () => written,
    ended,
    stop: async () => {
      await browser?.close()
      program.kill()
      await ended
      if (userData === undefined) await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
    },
  }
}

/** The browser writes the port that it chose into its own folder. */
const debugPortFile = (userData: string) => path.join(userData, 'window', 'DevToolsActivePort')

const debugPort = async (userData: string, over: () => boolean): Promise<string> => {
  for (;;) {
    const text = await readFile(debugPortFile(userData), 'utf8').catch(() => '')
    const port = text.split('\n')[0]
    if (port) return port
    if (over()) throw new Error('The program ended before its window was open')
    await wait(20)
  }
}

/** Whoever attaches while the window still goes from its first page to the program's may never hear that it got there. */
const pageShown = async (address: string, over: () => boolean): Promise<void> => {
  for (;;) {
    const pages = await fetch(`${address}/json/list`).then(
      async answer => (await answer.json()) as { webSocketDebuggerUrl: string }[],
      () => [],
    )
    for (const page of pages) if (await isLoaded(page.webSocketDebuggerUrl)) return
    if (over()) throw new Error('The program ended before its window showed the page')
    await wait(50)
  }
}

const LOADED = "origin === 'https://app.invalid' && document.readyState === 'complete'"

/** Asks the page itself. One that is just being left may never answer. */
const isLoaded = async (page: string): Promise<boolean> => {
  const socket = new WebSocket(page)
  const answer = new Promise<boolean>(resolve => {
    socket.onopen = () =>
      socket.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params: { expression: LOADED } }))
    socket.onmessage = ({ data }) => resolve(JSON.parse(data).result?.result?.value === true)
    socket.onerror = () => resolve(false)
  })
  try {
    return await Promise.race([answer, wait(2000, false)])
  } finally {
    socket.close()
  }
}

/** The id of the program's child process with this name, which is found in Linux's list of children. */
export const childPid = async ({ process: { pid } }: RunningProgram, name: string): Promise<number> => {
  const children = (await readFile(`/proc/${pid}/task/${pid}/children`, 'utf8')).trim().split(' ')
  for (const child of children) {
    if ((await readFile(`/proc/${child}/cmdline`, 'utf8')).includes(name)) return Number(child)
  }
  throw new Error(`${name} does not run`)
}
