import { spawn } from 'node:child_process'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { findBrowser } from '@corvessa/shell'

export interface RawBrowser {
  /** Sends a text into an empty page and gets it back. */
  echo(text: string): Promise<void>
  stop(): Promise<void>
}

/** Starts the same browser without our program, and takes the shortest way into a page: no program can be faster. */
export const startRawBrowser = async (): Promise<RawBrowser> => {
  const profile = await mkdtemp(path.join(tmpdir(), 'raw-browser-'))
  const switches = ['--headless=new', '--no-first-run', '--no-sandbox', '--remote-debugging-port=0']
  const browser = spawn(findBrowser() ?? '', [...switches, `--user-data-dir=${profile}`, 'about:blank'])
  const ended = new Promise(resolve => browser.once('exit', resolve))
  let port = ''
  while (!port) {
    await wait(5)
    port = (await readFile(path.join(profile, 'DevToolsActivePort'), 'utf8').catch(() => '')).split('\n')[0] ?? ''
  }
  let address: string | undefined
  while (!address) {
    const targets: { type: string; webSocketDebuggerUrl: string }[] = await (
      await fetch(`http://127.0.0.1:${port}/json/list`)
    ).json()
    address = targets.find(({ type }) => type === 'page')?.webSocketDebuggerUrl
  }
  const socket = new WebSocket(address)
  await new Promise(resolve => socket.addEventListener('open', resolve, { once: true }))
  let id = 0
  const send = async (method: string, params: object): Promise<{ result: { result: { objectId: string } } }> => {
    const answered = new Promise<MessageEvent>(resolve => socket.addEventListener('message', resolve, { once: true }))
    socket.send(JSON.stringify({ id: ++id, method, params }))
    return JSON.parse((await answered).data)
  }
  const { objectId } = (await send('Runtime.evaluate', { expression: 'text => text' })).result.result
  const echo = async (text: string) => {
    const functionDeclaration = 'function (text) { return this(text) }'
    const params = { objectId, functionDeclaration, arguments: [{ value: text }], returnByValue: true }
    await send('Runtime.callFunctionOn', params)
  }
  await echo('')
  return {
    echo,
    stop: async () => {
      socket.close()
      browser.kill()
      await ended
      await rm(profile, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
    },
  }
}
