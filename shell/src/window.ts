/** The program's one window: a Chromium-family browser in app style, driven over a pipe that only main holds. */
import { existsSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { bridge } from './bridge.ts'
import { type Browser, startBrowser } from './browser.ts'
import { BrowserGone } from './cdp.ts'
import type { Channels, Holder } from './channels.ts'
import type { DesktopWindow, WindowOptions } from './desktop.ts'
import { answerPageRequest, pageOrigin } from './page-files.ts'
import { nodeWire, wire } from './wire.ts'

const startWithinMs = 60_000
const { encode, decode, split, joiner, parse } = nodeWire()

/** One load of the page: what main has told it and heard from it ends with it. */
interface Load extends Holder {
  context: number
  hear(part: string): void
  tell(kind: string, id: number, text: string): void
}

export interface OpenWindow extends DesktopWindow {
  copyText(text: string): Promise<void>
  /** Why it has closed. */
  closed: Promise<string>
}

export interface WindowPlace {
  channels: Channels
  /** The browser's own folder, which no other program uses. */
  profile: string
  log(line: string): void
}

export const openWindow = async (options: WindowOptions, place: WindowPlace): Promise<OpenWindow> => {
  if (!existsSync(path.join(options.page, 'index.html'))) throw new Error(`There is no page in ${options.page}`)
  const deadline = AbortSignal.timeout(startWithinMs)
  for (;;) {
    const browser = startBrowser(place.profile, switchesFor(options))
    const late = new Promise<string>(resolve => {
      deadline.addEventListener('abort', () => resolve('did not show the page in time'))
    })
    const failed = Promise.race([browser.ended.then(how => `ended at its start (${how})`), late])
    const driven = drive(browser, options, place).catch(error => {
      if (error instanceof BrowserGone) return failed
      throw error
    })
    const opened = await Promise.race([driven, failed])
    if (typeof opened !== 'string') return opened
    browser.process.kill('SIGKILL')
    // A browser that still runs on this profile, as after a killed main, takes the new one's place and ends itself soon.
    if ((await browser.ended) !== 0 || deadline.aborted)
      throw new Error(`The window couldn't be opened: ${browser.process.spawnfile} ${opened}`)
    await wait(200)
  }
}

const switchesFor = ({ title, background, hidden, debugPort }: WindowOptions): string[] => {
  const firstPage = `<title>${title}</title><body style="background:${background}">`
  return [
    `--app=data:text/html,${encodeURIComponent(firstPage)}`, // before main can answer, its own address shows an error
    '--start-maximized',
    '--hide-crash-restore-bubble',
    '--disable-pinch',
    '--disable-background-timer-throttling',
    '--disable-renderer-backgrounding',
    '--disable-backgrounding-occluded-windows',
    ...(hidden ? ['--headless=new', `--window-size=${hidden.width},${hidden.height}`] : []),
    ...(debugPort ? ['--remote-debugging-port=0'] : []),
  ]
}

/** Resolves when the page has loaded. */
const drive = async ({ cdp, ended }: Browser, options: WindowOptions, { channels, log }: WindowPlace) => {
  const found = Promise.withResolvers<string>()
  const loaded = Promise.withResolvers<void>()
  let target = ''
  let why = ''
  cdp.on('Target.targetCreated', ({ targetInfo }) => {
    if (targetInfo.type !== 'page' || targetInfo.targetId === target) return
    if (target) void cdp.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => {})
    target ||= targetInfo.targetId
    found.resolve(target)
  })
  cdp.on('Target.targetDestroyed', ({ targetId }) => {
    if (targetId !== target) return
    why = 'the window was closed'
    void cdp.send('Browser.close').catch(() => {})
  })
  await cdp.send('Target.setDiscoverTargets', { discover: true })
  const { sessionId } = await cdp.send('Target.attachToTarget', { targetId: await found.promise, flatten: true })
  const page = cdp.to(sessionId)
  const goHome = () => page('Page.navigate', { url: `${pageOrigin}/index.html` })

  const ownContexts = new Set<number>()
  let load: Load | null = null
  const endLoad = () => {
    if (load) channels.drop(load)
    load = null
  }

  const beginLoad = (context: number, receiver: string) => {
    endLoad()
    const begun = makeLoad(context, receiver)
    load = begun
    options.onLoad(window)
  }

  const makeLoad = (context: number, receiver: string): Load => {
    const tell = (kind: string, id: number, text: string) => {
      for (const part of split(`${kind} ${id} ${text}`))
        page('Runtime.callFunctionOn', {
          objectId: receiver,
          functionDeclaration: 'function (part) { this(part) }',
          arguments: [{ value: part }],
        }).catch(() => {}) // the page has gone: its next load, or its end, is told by itself
    }
    const answer = async (id: number, [name, question]: [string, unknown]) => {
      try {
        const call = Object.hasOwn(options.calls, name) ? options.calls[name] : undefined
        if (!call) throw new Error(`Main has no call named ${name}`)
        tell('answer', id, encode(await call(question)))
      } catch (error) {
        tell('error', id, error instanceof Error ? error.message : String(error))
      }
    }
    const hear = joiner(text => {
      const [kind, id, rest] = parse(text)
      if (kind === 'message') channels.relay(id, rest)
      else if (kind === 'close') channels.relay(id, null)
      else if (kind === 'call') void answer(id, decode(rest) as [string, unknown]) // our own bridge's word
    })
    const deliver = (port: number, text: string | null) =>
      text === null ? tell('close', port, '') : tell('message', port, text)
    return { context, tell, hear, deliver }
  }

  cdp.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.origin === pageOrigin && context.auxData.frameId === target) ownContexts.add(context.id)
  })
  cdp.on('Runtime.consoleAPICalled', ({ type, args, executionContextId }) => {
    const receiver = args[0]?.objectId
    // The bridge's is the first word of every context; what a page script says so later is only its console.
    if (type === 'debug' && receiver && ownContexts.delete(executionContextId)) beginLoad(executionContextId, receiver)
  })
  cdp.on('Runtime.bindingCalled', ({ payload, executionContextId }) => {
    if (executionContextId === load?.context) load.hear(payload)
  })
  cdp.on('Runtime.exceptionThrown', ({ exceptionDetails: { text, exception } }) => {
    log(`page: ${exception?.description ?? text}`)
  })
  cdp.on('Fetch.requestPaused', (request, session) => {
    const files = { folder: options.page, icon: options.icon }
    void answerPageRequest(cdp.to(session), files, request).catch(() => {})
  })
  cdp.on('Page.frameNavigated', ({ frame }) => {
    // about:blank and its like never ask for a file
    if (frame.id === target && frame.securityOrigin !== pageOrigin && !frame.url.startsWith('data:'))
      void goHome().catch(() => {})
  })
  cdp.on('Page.loadEventFired', () => {
    if (load) loaded.resolve()
  })
  let crashedAt = 0
  cdp.on('Inspector.targetCrashed', async () => {
    log('page: crashed, and is loaded again')
    endLoad()
    // A page that crashes at every load must not take all of the PC's time.
    if (Date.now() - crashedAt < 10_000) await wait(2_000)
    crashedAt = Date.now()
    await page('Page.reload').catch(() => {})
  })

  const window: OpenWindow = {
    givePort: (name, end) => {
      const holder = load
      if (holder) channels.give(end, holder, port => holder.tell('open', port, name))
    },
    reload: () => void page('Page.reload').catch(() => {}),
    focus: async () => {
      const { windowId, bounds } = await cdp.send('Browser.getWindowForTarget', { targetId: target })
      if (bounds.windowState === 'minimized')
        await cdp.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } })
      await page('Page.bringToFront')
    },
    copyText: async text => {
      // The clipboard is open only to a page that has the focus.
      await page('Emulation.setFocusEmulationEnabled', { enabled: true })
      const { exceptionDetails } = await page('Runtime.evaluate', {
        expression: `navigator.clipboard.writeText(${JSON.stringify(text)})`,
        awaitPromise: true,
        userGesture: true,
      }).finally(() => page('Emulation.setFocusEmulationEnabled', { enabled: false }))
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    },
    closed: ended.then(how => {
      endLoad()
      return why || `the browser ended by itself (${how})`
    }),
  }

  const [red = 0, green = 0, blue = 0] = (options.background.match(/\w\w/g) ?? []).map(part =>
    Number.parseInt(part, 16),
  )
  const nodeSide = '{ toBase64: bytes => bytes.toBase64(), fromBase64: text => Uint8Array.fromBase64(text) }'
  const source = `if (location.origin === '${pageOrigin}') (${bridge})((${wire})(${nodeSide}), ${options.bridge})`
  await Promise.all([
    page('Page.enable'),
    page('Runtime.enable'),
    page('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
    page('Runtime.addBinding', { name: 'shellSend' }),
    page('Page.addScriptToEvaluateOnNewDocument', { source }),
    page('Emulation.setDefaultBackgroundColorOverride', { color: { r: red, g: green, b: blue, a: 1 } }),
    cdp.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
    cdp.send('Browser.grantPermissions', { origin: pageOrigin, permissions: ['clipboardSanitizedWrite'] }),
  ])
  await goHome()
  await loaded.promise
  return window
}
