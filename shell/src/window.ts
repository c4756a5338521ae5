/** The program's one window: a Chromium-family browser in app style, driven over a pipe that only main holds. */
import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol/types/protocol.js'
import { type Browser, installedBrowser, startBrowser } from './browser.ts'
import { BrowserGone, type Cdp, type Send } from './cdp.ts'
import type { Channels } from './channels.ts'
import type { DesktopWindow, WindowOptions } from './desktop.ts'
import { keepBrowserOut } from './keep-browser-out.ts'
import { answerPageRequest, pageOrigin } from './page-files.ts'
import { bridgeSource, openPageLink } from './page-link.ts'

const startWithinMs = 60_000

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
  /** Called when the user has closed the window, and the browser is about to end. */
  closing(): void
}

/** Resolves when the page has loaded, or when the user closed the window before that. */
export const openWindow = async (options: WindowOptions, place: WindowPlace): Promise<OpenWindow> => {
  if (!existsSync(path.join(options.page, 'index.html'))) throw new Error(`There is no page in ${options.page}`)
  installedBrowser()
  const late = new AbortController()
  const timer = setTimeout(() => late.abort(), startWithinMs)
  try {
    return await firstThatAnswers(options, place, late.signal)
  } finally {
    clearTimeout(timer)
  }
}

/** The browser ended, or could not be started, before it answered anything. */
class NoAnswer extends Error {
  readonly tookOver: boolean
  constructor(how: number | string) {
    super(how === 0 ? 'The browser of an earlier start still runs' : `The browser ended at its start (${how})`)
    this.tookOver = how === 0
  }
}

/**
 * Starts browsers until one answers. If one still runs on the profile, as for a moment after main was killed, the new one
 * leaves the window to it and ends at once with code 0. The old one ends by itself soon, so another is started. A profile on
 * which no browser starts is made anew, once: nothing in it is the program's.
 */
const firstThatAnswers = async (options: WindowOptions, place: WindowPlace, late: AbortSignal): Promise<OpenWindow> => {
  for (let fresh = false; ; ) {
    try {
      return await openOnce(options, place, late)
    } catch (error) {
      if (late.aborted || !(error instanceof NoAnswer) || (fresh && !error.tookOver)) throw error
      if (error.tookOver) await wait(200)
      else {
        await rm(place.profile, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 }).catch(() => {})
        fresh = true
      }
    }
  }
}

/**
 * Tries once to open the window. If that fails, its browser is ended: one that is left running would take the place of each
 * later one.
 */
const openOnce = async (options: WindowOptions, place: WindowPlace, late: AbortSignal): Promise<OpenWindow> => {
  const browser = begin(options, place)
  const end = () => void browser.process.kill('SIGKILL')
  late.addEventListener('abort', end)
  let answers = false
  try {
    const first = browser.cdp.send('Browser.getVersion').then(
      () => null,
      () => browser.ended,
    )
    const ended = await Promise.race([first, browser.ended])
    if (ended !== null) throw new NoAnswer(ended)
    answers = true
    return await drive(browser, options, place)
  } catch (error) {
    end()
    await browser.ended
    if (!late.aborted) throw error
    if (!answers) throw new Error(`The browser didn't answer in time. ${forbidden('RemoteDebuggingAllowed')}`)
    throw new Error("The browser didn't show the page in time")
  } finally {
    late.removeEventListener('abort', end)
  }
}

const begin = (options: WindowOptions, { profile }: WindowPlace): Browser => {
  try {
    return startBrowser(profile, switchesFor(options))
  } catch (error) {
    throw new NoAnswer(error instanceof Error ? error.message : String(error))
  }
}

/** Names the policy that has to be changed on this PC, as both Edge and Chrome call it. */
const forbidden = (policy: string): string => `A policy of this PC may forbid what the window needs: ${policy}`

/**
 * What the window shows first: until main can answer for the page's files, the page's own address would show an error. It has
 * no script, which would hold up the page.
 */
const firstPage = ({ title, opening, background }: WindowOptions): string => {
  const style = `display:grid;place-content:center;height:100vh;margin:0;color:#555;background:${background}`
  return `<!doctype html><meta charset="utf-8"><title>${title}</title>
    <body style="${style};font:1rem 'Segoe UI',system-ui,sans-serif">${opening}`
}

const switchesFor = (options: WindowOptions): string[] => {
  const { hidden, debugPort } = options
  return [
    `--app=data:text/html,${encodeURIComponent(firstPage(options))}`,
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

const drive = async (browser: Browser, options: WindowOptions, place: WindowPlace): Promise<OpenWindow> => {
  const { channels, log } = place
  const { cdp } = browser
  const target = await findTarget(cdp, place)
  const { sessionId } = await cdp.send('Target.attachToTarget', { targetId: target.id, flatten: true }).catch(error => {
    throw /not allowed/i.test(error.message) ? new Error(forbidden('DeveloperToolsAvailability')) : error
  })
  const page = cdp.to(sessionId)
  const frame = target.id
  const loaded = Promise.withResolvers<void>()
  let begun = false
  const onLoad = () => {
    begun = true
    options.onLoad(window)
  }
  cdp.on('Page.loadEventFired', async () => {
    if (!begun) return
    await page('Page.resetNavigationHistory').catch(() => {}) // so that a mouse's back button leads nowhere
    loaded.resolve()
  })
  const link = openPageLink({ cdp, page, frame, channels, calls: options.calls, onLoad })

  const window: OpenWindow = {
    givePort: link.givePort,
    reload: () => void page('Page.reload').catch(() => {}),
    focus: async () => {
      const { windowId, bounds } = await cdp.send('Browser.getWindowForTarget', { targetId: target.id })
      if (bounds.windowState === 'minimized')
        await cdp.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } })
      await page('Page.bringToFront')
    },
    copyText: text => copyText(page, text),
    closed: browser.ended.then(how => {
      link.endLoad()
      return target.closed() ? 'the window was closed' : `the browser ended by itself (${how})`
    }),
  }

  const show = async () => {
    await keepInPlace({ cdp, page, frame, options })
    reloadAfterCrash({ cdp, page, log, crashed: link.endLoad })
    cdp.on('Runtime.exceptionThrown', ({ exceptionDetails: { text, exception } }) => {
      log(`page: ${exception?.description ?? text}`)
    })
    await Promise.all([
      page('Page.enable'),
      page('Runtime.enable'),
      page('Runtime.addBinding', { name: 'shellSend' }),
      page('Page.addScriptToEvaluateOnNewDocument', { source: `(${keepBrowserOut})()` }),
      page('Page.addScriptToEvaluateOnNewDocument', { source: bridgeSource(options.bridge) }),
      page('Emulation.setDefaultBackgroundColorOverride', { color: colourOf(options.background) }),
    ])
    const { errorText } = await goHome(page)
    if (errorText === 'net::ERR_BLOCKED_BY_ADMINISTRATOR') throw new Error(forbidden('URLBlocklist'))
    await loaded.promise
    // Where a policy forbids scripts, the bridge runs all the same, but the page stays empty.
    const { result } = await page('Runtime.evaluate', { expression: "matchMedia('(scripting: none)').matches" })
    if (result.value === true) throw new Error(forbidden('DefaultJavaScriptSetting'))
  }
  const endedEarly = window.closed.then(why => {
    if (!target.closed()) throw new Error(`The window couldn't be opened: ${why}`)
  })
  const shown = show().catch(error => {
    if (error instanceof BrowserGone) return endedEarly
    throw error
  })
  await Promise.race([shown, endedEarly])
  return window
}

/**
 * Finds the window's own page. When it is closed, the browser ends. Any other page is closed as soon as it appears, and so are
 * the browser's tools, which show what is typed into the page.
 */
const findTarget = async (cdp: Cdp, { closing, log }: WindowPlace) => {
  const found = Promise.withResolvers<string>()
  const others = new Set<string>()
  let own = ''
  let closed = false
  const look = ({ targetInfo: { type, targetId, url } }: { targetInfo: Protocol.Target.TargetInfo }) => {
    const isTools = url.startsWith('devtools:')
    if (type !== 'page' && !isTools) return
    if (!isTools) own ||= targetId
    if (targetId === own) return found.resolve(own)
    if (others.has(targetId)) return
    others.add(targetId)
    log(`window: closed at once what opened beside the page (${url})`)
    void cdp.send('Target.closeTarget', { targetId }).catch(() => {})
  }
  cdp.on('Target.targetCreated', look)
  cdp.on('Target.targetInfoChanged', look) // a new page may only now say what it is
  cdp.on('Target.targetDestroyed', ({ targetId }) => {
    if (targetId !== own) return
    closed = true
    closing()
    void cdp.send('Browser.close').catch(() => {})
  })
  await cdp.send('Target.setDiscoverTargets', { discover: true })
  return { id: await found.promise, closed: () => closed }
}

const goHome = (page: Send) => page('Page.navigate', { url: `${pageOrigin}/index.html` })

interface PlaceOfPage {
  cdp: Cdp
  page: Send
  frame: string
  options: WindowOptions
}

/** The page has its own files and nothing else: no other address, no network, no downloads. */
const keepInPlace = async ({ cdp, page, frame, options }: PlaceOfPage): Promise<void> => {
  cdp.on('Fetch.requestPaused', (request, session) => {
    const files = { folder: options.page, icon: options.icon }
    void answerPageRequest(cdp.to(session), files, request).catch(() => {})
  })
  let begun = false
  cdp.on('Page.frameNavigated', ({ frame: { id, securityOrigin } }) => {
    if (id !== frame) return
    if (securityOrigin === pageOrigin) begun = true
    // about:blank and its like ask for no file, so nothing refused them.
    else if (begun) void goHome(page).catch(() => {})
  })
  await Promise.all([
    page('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
    cdp.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
  ])
}

interface CrashingPage {
  cdp: Cdp
  page: Send
  log(line: string): void
  crashed(): void
}

const reloadAfterCrash = ({ cdp, page, log, crashed }: CrashingPage): void => {
  let last = Number.NEGATIVE_INFINITY
  let deaf = false
  cdp.on('Page.loadEventFired', () => {
    // The window has kept the focus, but the page that was loaded after a crash hears no key until it is brought to the front.
    if (deaf) void page('Page.bringToFront').catch(() => {})
    deaf = false
  })
  cdp.on('Inspector.targetCrashed', async () => {
    deaf = true
    log('page: crashed, and is loaded again')
    crashed()
    // A page that crashes at every load must not take all of the PC's time.
    if (performance.now() - last < 10_000) await wait(2_000)
    last = performance.now()
    await page('Page.reload').catch(() => {})
  })
}

const copyText = async (page: Send, text: string): Promise<void> => {
  // The clipboard is open only to a page that has the focus.
  await page('Emulation.setFocusEmulationEnabled', { enabled: true })
  const { exceptionDetails } = await page('Runtime.evaluate', {
    expression: `navigator.clipboard.writeText(${JSON.stringify(text)})`,
    awaitPromise: true,
    userGesture: true,
  }).finally(() => page('Emulation.setFocusEmulationEnabled', { enabled: false }))
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
}

/** "#f4f5f2" as the browser takes it. */
const colourOf = (colour: string) => {
  const [r = 0, g = 0, b = 0] = (colour.match(/\w\w/g) ?? []).map(part => Number.parseInt(part, 16))
  return { r, g, b, a: 1 }
}
