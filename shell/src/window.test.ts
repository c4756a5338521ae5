import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { mkdir, mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { type RunningProgram, startProgram } from '@corvessa/testing/program'
import { chromium, type Page } from 'playwright-core'
import { afterEach, expect, test, vi } from 'vitest'

declare global {
  /** What the test program's bridge and page put into the page. */
  interface Window {
    ask(name: string, question?: unknown): Promise<unknown>
    echo(message: unknown): Promise<{ port: number; received: unknown }>
  }
}

const testProgram = path.join(import.meta.dirname, '../test-program/main.ts')
const running: RunningProgram[] = []
afterEach(async () => {
  for (const program of running.splice(0)) await program.stop()
})

const start = async (args: string[] = [], userData?: string) => {
  const program = await startProgram(testProgram, { args: ['--hidden', ...args], ...(userData && { userData }) })
  running.push(program)
  return program
}
const ready = async (program: RunningProgram): Promise<Page> => {
  const page = await program.page()
  await page.locator('body[data-ready]').waitFor()
  return page
}

test('the page talks with main and with a child, and each load of it gets a fresh port', async () => {
  const program = await start()
  const page = await ready(program)

  const message = { text: `GH₵ 12.50 😀 ${'å'.repeat(300_000)}`, nothing: null, list: [1.5, true, { a: [] }] }
  expect(await page.evaluate(sent => window.echo(sent), message)).toEqual({ port: 1, received: message })
  const bytes = () => window.echo({ bytes: Uint8Array.from({ length: 3_000_000 }, (_, at) => at % 251) })
  const sums = await page.evaluate(`(${bytes})().then(({ received: { bytes } }) => [bytes.length, bytes[1_000_000]])`)
  expect(sums).toEqual([3_000_000, 1_000_000 % 251])

  expect(await page.evaluate(() => window.ask('version'))).toBe('0.1.0')
  await expect(page.evaluate(() => window.ask('fail'))).rejects.toThrow('This is why')
  await expect(page.evaluate(() => window.ask('constructor'))).rejects.toThrow('Main has no call named constructor')

  await page.evaluate(() => window.ask('reload'))
  await program.said('the child says port 1 has closed')
  await ready(program)
  expect(await page.evaluate(() => window.echo('again'))).toEqual({ port: 2, received: 'again' })
})

test('a window that has opened stays open', async () => {
  const program = await start(['--an-hour-later'])
  const page = await ready(program)
  await program.said('the window is open')
  expect(await page.evaluate(() => window.ask('version'))).toBe('0.1.0')
})

test('the page stays in its place: it opens no window, goes to no other address and reaches no network', async () => {
  const page = await ready(await start())
  const heard = vi.fn()
  const elsewhere = createSocket('udp4', heard).bind(0, '127.0.0.1')
  await once(elsewhere, 'listening')
  await page.evaluate(async port => {
    const call = new RTCPeerConnection({ iceServers: [{ urls: `stun:127.0.0.1:${port}` }] })
    call.createDataChannel('data')
    await call.setLocalDescription()
    await new Promise(resolve => setTimeout(resolve, 1000))
  }, elsewhere.address().port)
  elsewhere.close()
  expect(heard).not.toHaveBeenCalled()
  await page.evaluate(() => {
    document.body.dataset.mark = 'the same load'
  })
  await page.getByText('Another site').click()
  await page.getByText('A new window').click()
  const tried = await page.evaluate(async () => {
    const opened = window.open('https://example.com/')
    location.href = 'https://example.com/'
    const fetched = await fetch('https://example.com/').catch(() => null)
    const image = new Image()
    image.src = 'https://example.com/picture.png'
    const shown = await image.decode().catch(() => null)
    return { opened, fetched, shown }
  })
  expect(tried).toEqual({ opened: null, fetched: null, shown: null })
  expect(page.url()).toBe('https://app.invalid/index.html')
  expect(await page.locator('body').getAttribute('data-mark')).toBe('the same load')
  expect(page.context().pages()).toHaveLength(1)
})

test('main copies a text and asks for a file; a test answers in the place of the user', async () => {
  const program = await start()
  const page = await ready(program)
  await page.evaluate(() => window.ask('copy', 'Order 12:\n“Paracetamol”'))
  await page.getByLabel('Text').press('Control+V')
  await expect.poll(() => page.getByLabel('Text').inputValue()).toBe('Order 12:\n“Paracetamol”')

  expect(await page.evaluate(() => window.ask('chooseFile'))).toBe(null)
  await writeFile(path.join(program.userData, 'answer'), '/tmp/chosen.txt')
  expect(await page.evaluate(() => window.ask('chooseFile'))).toBe('/tmp/chosen.txt')
  expect(await page.evaluate(() => window.ask('chooseFile'))).toBe(null)
})

test('closing the window ends the child, which is heard to its last word, and then the program', async () => {
  const program = await start()
  await (await ready(program)).close()
  expect(await program.ended).toBe(0)
  expect(program.output()).toMatch(
    /the window was closed\nmain: asks the child to end\nmain: the child says port 1 has closed\nmain: the child says goodbye\nmain: the child ended with 7\n$/,
  )
})

test('a crashed page is loaded again, and a browser that is killed ends the program in order', async () => {
  const program = await start()
  const page = await ready(program)
  const devTools = await page.context().newCDPSession(page)
  void devTools.send('Page.crash').catch(() => {})
  await program.said('the child says port 2 is open')
  expect(program.output()).toContain('page: crashed, and is loaded again')

  const browser = await page.context().browser()?.newBrowserCDPSession()
  void browser?.send('Browser.crash').catch(() => {})
  await program.said('the browser ended by itself')
  await program.said('the child ended with 7')
  expect(await program.ended).toBe(0)
})

test('when main is killed, its browser and its child end by themselves', async () => {
  const program = await start()
  const page = await ready(program)
  const browserGone = new Promise(resolve => page.context().browser()?.once('disconnected', resolve))
  program.process.kill('SIGKILL')
  await browserGone
  // The child shares main's console, which so closes only at the end of both.
  expect(await program.ended).toBe('SIGKILL')
  expect(program.output()).toContain('child: main has gone')
})

test('a second start brings the first copy forward and ends; once the first is leaving, it waits and takes over', async () => {
  const first = await start()
  const page = await ready(first)
  const second = await start([], first.userData)
  expect(await second.ended).toBe(0)
  expect(second.output()).toBe('main: another copy runs\n')
  await first.said('came to the front')

  void page.close()
  await first.said('asks the child to end')
  const third = await start([], first.userData)
  await third.said('the window is open')
  expect(await first.ended).toBe(0)
})

test('a program that is to start again does so once it has ended, with the same command line', async () => {
  const first = await start()
  const page = await ready(first)
  const portFile = path.join(first.userData, 'window/DevToolsActivePort')
  await rm(portFile)
  void page.evaluate(() => window.ask('relaunch')).catch(() => {})
  expect(await first.ended).toBe(0)
  // Nobody hears the new copy's console: it is found by its window, and ends with it.
  const port = await vi.waitFor(async () => (await readFile(portFile, 'utf8')).match(/^\d+(?=\n)/)![0], 120_000)
  const again = (await chromium.connectOverCDP(`http://127.0.0.1:${port}`)).contexts()[0]?.pages()[0]
  await again?.locator('body[data-ready]').waitFor()
  expect(await again?.evaluate(() => window.echo('again'))).toEqual({ port: 1, received: 'again' })
  await again?.close()
})

test.runIf(process.platform === 'linux')('a browser folder on which no browser starts is made anew', async () => {
  const userData = await mkdtemp(path.join(tmpdir(), 'browser-'))
  await mkdir(path.join(userData, 'window'))
  await symlink('another-computer-1', path.join(userData, 'window/SingletonLock'))
  await ready(await start([], userData))
  await running.pop()?.stop()
  await rm(userData, { recursive: true, maxRetries: 20, retryDelay: 100 })
})

/** Such a policy is the whole machine's: here only the program sees it, which root alone can bring about. */
test.runIf(process.getuid?.() === 0)(
  'a policy that keeps the window shut is told by its name, and nothing stays behind',
  async () => {
    const folder = await mkdtemp(path.join(tmpdir(), 'policies-'))
    const startUnder = async (policy: string, value: unknown): Promise<string> => {
      const place = path.join(folder, policy)
      await mkdir(path.join(place, 'policies/managed'), { recursive: true })
      await writeFile(path.join(place, 'policies/managed/one.json'), JSON.stringify({ [policy]: value }))
      const script = 'mount --bind "$0" /etc/chromium && exec "$@"'
      const program = await startProgram(testProgram, {
        args: ['--hidden'],
        userData: path.join(folder, `data of ${policy}`),
        on: ['unshare', '-m', 'sh', '-c', script, place],
      })
      running.push(program)
      expect(await program.ended).toBe(1)
      return program.output()
    }
    const policies = {
      RemoteDebuggingAllowed: false,
      DeveloperToolsAvailability: 2,
      URLBlocklist: ['*'],
      DefaultJavaScriptSetting: 2,
    }
    const said = await Promise.all(Object.entries(policies).map(policy => startUnder(...policy)))
    for (const [at, policy] of Object.keys(policies).entries()) expect(said[at]).toContain(`needs: ${policy}\n`)
    await ready(await start([], path.join(folder, 'data of RemoteDebuggingAllowed')))
    await running.pop()?.stop()
    await rm(folder, { recursive: true, maxRetries: 20, retryDelay: 100 })
  },
)

test("preferences of the browser that aren't any keep no window shut", async () => {
  const userData = await mkdtemp(path.join(tmpdir(), 'browser-'))
  await mkdir(path.join(userData, 'window/Default'), { recursive: true })
  await writeFile(path.join(userData, 'window/Default/Preferences'), 'null')
  await ready(await start([], userData))
  await running.pop()?.stop()
  await rm(userData, { recursive: true, maxRetries: 20, retryDelay: 100 })
})

test('a window that cannot open says why', async () => {
  const program = await start(['--page=nowhere'])
  expect(await program.ended).toBe(1)
  expect(program.output()).toMatch(/There is no page in .*nowhere/)
})
