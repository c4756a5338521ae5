/** The window as people have it before them: every key and click reaches the browser first. */
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { type RunningProgram, startProgram } from '@corvessa/testing/program'
import { canHaveScreen, openScreen, type Screen } from '@corvessa/testing/screen'
import { chromium, type Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'

declare global {
  interface Window {
    heard: string[]
  }
}

let screen: Screen
let userData: string
let program: RunningProgram
let page: Page

beforeEach(async context => {
  context.skip(!canHaveScreen(), 'Xvfb and xdotool are not installed')
  screen = await openScreen()
  userData = await mkdtemp(path.join(tmpdir(), 'screen-'))
  const zoomed = { partition: { per_host_zoom_levels: { x: { 'app.invalid': { zoom_level: 1.5 } } } } }
  await mkdir(path.join(userData, 'window/Default'), { recursive: true })
  await writeFile(path.join(userData, 'window/Default/Preferences'), JSON.stringify(zoomed))
  program = await startProgram(path.join(import.meta.dirname, '../test-program/main.ts'), { userData, env: screen.env })
  page = await program.page()
  await page.locator('body[data-ready]').waitFor()
  // Until there is something to see in the window, the browser hears its keys alone.
  await page.waitForFunction(() => performance.getEntriesByType('paint').length > 0)
  await page.evaluate(() => {
    document.body.style.height = '5000px'
    window.heard = []
    window.addEventListener('keydown', ({ key, ctrlKey, altKey, shiftKey, defaultPrevented }) => {
      if (/^(Control|Alt|Shift)$/.test(key)) return
      const held = `${ctrlKey ? 'Ctrl+' : ''}${altKey ? 'Alt+' : ''}${shiftKey ? 'Shift+' : ''}`
      window.heard.push(`${held}${key.length === 1 ? key.toUpperCase() : key}${defaultPrevented ? ' taken' : ''}`)
    })
  })
  return async () => {
    await program.stop()
    await screen.stop()
    await rm(userData, { recursive: true, maxRetries: 20, retryDelay: 100 })
  }
})

/** What `xdotool` calls a key, where that is not its name in the page. */
const xNames: Record<string, string> = {
  '+': 'KP_Add',
  '-': 'minus',
  '=': 'equal',
  ' ': 'space',
  ArrowLeft: 'Left',
  ArrowRight: 'Right',
  Enter: 'Return',
  PageUp: 'Prior',
  PageDown: 'Next',
  BrowserBack: 'XF86Back',
  BrowserForward: 'XF86Forward',
  BrowserRefresh: 'XF86Reload',
  BrowserHome: 'XF86HomePage',
  BrowserSearch: 'XF86Search',
  BrowserFavorites: 'XF86Favorites',
}
const press = (keys: string[]) => {
  const names = keys.map(name => {
    const [, held = '', key = ''] = /^((?:\w+\+)*)(.+)$/.exec(name) ?? []
    return held.toLowerCase() + (xNames[key] ?? (key.length === 1 ? key.toLowerCase() : key))
  })
  screen.do('key', ...names)
}

const withHeld = (held: string, keys: Iterable<string>) => [...keys].map(key => held + key)
const functionKeys = Array.from({ length: 12 }, (_, at) => `F${at + 1}`)

/** All that the browsers have a key for, and more. */
const neverTheBrowsers = [
  ...['', 'Shift+', 'Ctrl+', 'Alt+', 'Ctrl+Shift+', 'Alt+Shift+'].flatMap(held => withHeld(held, functionKeys)),
  ...withHeld('Ctrl+', 'BDEFGHIJKLMNOPQRSTUW0123456789+-='),
  ...withHeld('Ctrl+Shift+', 'ABCDEFGHIJKLMNOPQRSTUWXY'),
  ...withHeld('Alt+', 'ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789 '),
  ...withHeld('Alt+', ['ArrowLeft', 'ArrowRight', 'Home']),
  ...withHeld('Ctrl+', ['Tab', 'PageUp', 'PageDown', 'Enter']),
  ...withHeld('Ctrl+Shift+', ['Tab', 'Delete']),
  ...withHeld('Browser', ['Back', 'Forward', 'Refresh', 'Home', 'Search', 'Favorites']),
  'Shift+Escape',
].filter(key => key !== 'Alt+F4')

/** What changes when the page is loaded anew, left, zoomed or made to share its window. */
const view = () =>
  page.evaluate(() => ({
    begunAt: performance.timeOrigin,
    address: location.href,
    zoom: devicePixelRatio,
    size: [innerWidth, innerHeight],
  }))

test('the browser has no key of its own: the page hears them all, and nothing else happens', async () => {
  const before = await view()
  press(neverTheBrowsers)
  await expect.poll(() => page.evaluate(() => window.heard)).toEqual(neverTheBrowsers)
  expect(await view()).toEqual(before)
  expect(program.output()).not.toContain('opened beside the page')

  press(['Alt+F4'])
  expect(await program.ended).toBe(0)
  expect(program.output()).toContain('the window was closed')
})

test('keys write, correct and copy as everywhere, and no menu comes in between', async () => {
  const text = page.getByLabel('Text')
  const { x, y, width, height } = (await text.boundingBox())!
  const [left, top] = await page.evaluate(() => [
    screenX + outerWidth - innerWidth,
    screenY + outerHeight - innerHeight,
  ])
  screen.do('mousemove', String(left! + x + width / 2), String(top! + y + height / 2), 'click', '1', 'type', 'Rx 12')
  press(['Ctrl+A', 'Ctrl+C', 'End', 'Ctrl+V', 'Ctrl+ArrowLeft', 'Shift+End', 'Ctrl+X', 'Ctrl+Z', 'End', 'BackSpace'])
  await expect.poll(() => text.inputValue()).toBe('Rx 12Rx 1')
  screen.do('click', '3')
  press(['End', '3', 'Menu', '4', 'Shift+F10', '5'])
  await expect.poll(() => text.inputValue()).toBe('Rx 12Rx 1345')
})

test('the mouse neither zooms nor goes back, and a window that was zoomed once opens as it should', async () => {
  const before = await view()
  expect(before.zoom).toBe(1)
  screen.do('mousemove', '500', '500', 'click', '8', 'click', '9')
  const zoom = ['keydown', 'ctrl', 'click', '4', 'click', '5', 'click', '5', 'keyup', 'ctrl']
  screen.do(...zoom)
  // Another window has the focus, so this one hears of no key.
  screen.do('search', '--maxdepth', '0', '.*', 'windowfocus', ...zoom)
  screen.do('click', '5')
  await expect.poll(() => page.evaluate(() => scrollY)).toBeGreaterThan(0)
  expect(await view()).toEqual(before)
})

test('a page that is loaded again after a crash hears the keys, with no click into it', async () => {
  const devTools = await page.context().newCDPSession(page)
  void devTools.send('Page.crash').catch(() => {})
  await program.said('the child says port 2 is open')
  const [port] = (await readFile(path.join(userData, 'window/DevToolsActivePort'), 'utf8')).split('\n')
  const again = (await chromium.connectOverCDP(`http://127.0.0.1:${port}`)).contexts()[0]!.pages()[0]!
  await again.locator('body[data-ready]').waitFor()
  await again.evaluate(() => {
    window.heard = []
    window.addEventListener('keydown', ({ key }) => window.heard.push(key))
  })
  press(['a'])
  await expect.poll(() => again.evaluate(() => window.heard)).toEqual(['a'])
})

test('the browser’s tools are closed as soon as they open', async () => {
  const browser = await page.context().browser()!.newBrowserCDPSession()
  const { targetInfos } = await browser.send('Target.getTargets')
  const { targetId } = targetInfos.find(({ type }) => type === 'page')!
  const closed = new Promise(resolve => browser.on('Target.targetDestroyed', resolve))
  await browser.send('Target.setDiscoverTargets', { discover: true })
  await browser.send('Target.openDevTools', { targetId })
  await closed
  expect(await program.said('opened beside the page')).toContain('devtools://')
})
