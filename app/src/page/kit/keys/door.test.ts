/** The door's rules, each on a page that has nothing but what the rule is about. */
import path from 'node:path'
import { openBrowser, pageAddress, showPage } from '@corvessa/testing/counter-page'
import { openKeyboard } from '@corvessa/testing/keyboard'
import type { Browser, Page } from 'playwright-core'
import { build } from 'vite'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { holdDown, scan } from '../../../../test/counter.ts'

/** A button says its text, and Enter in a box what stands there. Both then do what their attributes say. */
const PAGE = `<!doctype html>
<meta name="viewport" content="width=device-width">
<style>body { margin: 0 } button { width: 120px; height: 44px; margin: 0 } li { display: flex }</style>
<main></main>
<script type="module">
  import { openDoor } from './door.js'
  import { addPressHolder } from './waiting-parts.js'
  openDoor()
  // A part that isn't ready for the key, or the "click", that it names.
  addPressHolder(({ key = 'click', target }) => target.dataset.waits === key)
  globalThis.heard = []
  const doAll = {
    becomes: (text, button) => { button.textContent = text },
    isLabelled: (label, button) => { button.ariaLabel = label },
    opens: dialog => document.querySelector(dialog).showModal(),
    leadsTo: place => setTimeout(() => document.querySelector(place).focus(), 500),
    adds: (html, button) => button.insertAdjacentHTML('afterend', html),
    leaves: (names, button) => {
      const list = button.closest('ul')
      for (const row of [...list.children]) if (!names.includes(row.textContent)) row.remove()
      for (const name of names.slice(list.children.length)) list.insertAdjacentHTML('beforeend', '<li><button>' + name)
    },
  }
  const say = (text, part) => {
    heard.push(text)
    for (const [what, value] of Object.entries(part.dataset)) doAll[what]?.(value, part)
  }
  addEventListener('click', ({ target }) => {
    const button = target.closest('button')
    if (button) say(button.textContent, button)
  })
  // A box that is left may show a warning, and with it move what stands below.
  addEventListener('focusout', () => document.querySelector('ul')?.prepend(document.createElement('li')))
  addEventListener('keydown', ({ key, target }) => {
    if (key === 'Enter' && target.matches('input')) say(target.value || 'nothing', target)
  })
</script>`

let browser: Browser
let page: Page
/** Where each button stood at first. */
let places: Map<string, DOMRect>

const inFolder = (file: string): string => path.join(import.meta.dirname, file)

beforeAll(async () => {
  const built = await build({
    configFile: false,
    logLevel: 'warn',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: { write: false, lib: { entry: ['door.ts', 'rules/waiting-parts.ts'].map(inFolder), formats: ['es'] } },
  })
  const files = Array.isArray(built) ? built.flatMap(({ output }) => output) : []
  browser = await openBrowser()
  page = await showPage(browser, async name => {
    const file = files.find(({ fileName }) => fileName === name)
    return file?.type === 'chunk' ? file.code : PAGE
  })
})
afterAll(() => browser?.close())

const show = async (parts: string): Promise<void> => {
  await page.goto(pageAddress('index.html'))
  await page.waitForFunction('globalThis.heard')
  places = new Map(
    await page.evaluate(html => {
      document.querySelector('main')!.innerHTML = html
      return [...document.querySelectorAll('button')].map(
        button => [button.textContent, button.getBoundingClientRect().toJSON()] as const,
      )
    }, parts),
  )
  await page.waitForTimeout(450) // somebody has looked at it
}

const DIGITS = '<button>1</button><button>2</button>'
const SAVE = '<button data-becomes="Open">Save</button>'
const BARCODE = '5603101500000'
const ENDS_WITH_TAB = `${BARCODE} Tab`
/** A dialog that would take an amount that nobody typed. */
const amountIn = (dialog: string) =>
  `<${dialog}><input data-assumes autofocus></dialog><button data-opens="dialog">Ask</button>`

/** Rows of which the first one, when it is pressed, leaves those named. */
const rows = (names: string, left: string) =>
  `<ul style="padding: 0"><li><button data-leaves="${left}">${[...names].join('</button><li><button>')}</button></ul>`

/**
 * "Tab": a key. "20": typed digit by digit. "Enter×5": held down, so that it comes 5 times more.
 * BARCODE: a scan, with its Enter or, as `ENDS_WITH_TAB`, its Tab.
 * "Save+20": by finger where that button stood at first, so many pixels from its left (+) or right (-) edge.
 * 500: a pause, on top of the 100 ms that lie between any two presses.
 */
type Presses = (string | number)[]

const RULES: Record<string, [parts: string, presses: Presses, heard: string][]> = {
  'a key held down is one press': [
    [SAVE, ['Tab', 'Enter×5'], 'Save'],
    ['<input>', ['Tab', '1×4', 'Backspace×1', 'Enter'], '111'],
  ],
  'a scan goes only into a box that takes scans': [
    ['<input>', ['Tab', '5', 300, BARCODE, '7', 'Enter'], '7'],
    ['<input inputmode="numeric">', ['Tab', '12345', 300, BARCODE, '7', 'Enter'], '123457'],
    ['<input><input>', ['Tab', '5', 300, ENDS_WITH_TAB, '7', 'Enter'], '7'],
    ['<input data-takes-scans>', ['Tab', BARCODE], BARCODE],
    [`<input data-takes-scans="anywhere">${SAVE}`, ['Save+20', 300, BARCODE], `Save ${BARCODE}`],
    [SAVE, ['Tab', BARCODE, 1100, 'Enter'], 'Save'],
    // The numbers of two boxes are no barcode together.
    ['<input><input>', ['Tab', '400638133', 300, 'Tab', '3931', 'Enter'], '3931'],
  ],
  'what is typed on by heart is not for a dialog that nobody asked for': [
    [amountIn('dialog data-unasked="line"'), ['Ask+20', 'F1', '20', 'Enter'], 'Ask'],
    [amountIn('dialog data-unasked="line"'), ['Ask+20', '20', 1100, '4', 'Enter'], 'Ask 4'],
    [amountIn('dialog data-unasked="line"'), ['Ask+20', 500, '20', 'Enter'], 'Ask 20'],
    [amountIn('dialog data-unasked="sale"'), ['Ask+20', 'F1', '20', 'Enter'], 'Ask'],
    // Who looks at the keys has not seen it half a second later either.
    [amountIn('dialog data-unasked="sale"'), ['Ask+20', 500, 'Enter', 300, '20', 'Enter'], 'Ask'],
    [amountIn('dialog data-unasked="sale"'), ['Ask+20', 1500, 'F1', 300, '20', 'Enter'], 'Ask'],
    [amountIn('dialog data-unasked="sale"'), ['Ask+20', '20', 'Enter'], 'Ask 20'],
    [amountIn('dialog'), ['Ask+20', '20', 'Enter'], 'Ask 20'],
  ],
  'text that goes nowhere takes its Enter along': [
    [SAVE, ['Tab', 'x', 600, 'Enter', 600, 'Enter'], ''],
    [SAVE, ['Tab', 'x', ' ', 'y', 'Enter'], ''],
    [SAVE, ['Tab', 'x', 1500, 'Enter'], 'Save'],
    [`${SAVE}<input type="search">`, ['Tab', 'x', 'Enter'], 'x'],
  ],
  'after a scan that was refused, Enter takes no amount that nobody typed': [
    [amountIn('dialog'), ['Ask+20', 500, BARCODE, 1500, 'Enter'], 'Ask'],
    [amountIn('dialog'), ['Ask+20', 500, BARCODE, '5', 'Enter'], 'Ask 5'],
    [amountIn('dialog'), ['Ask+20', 500, 'Enter'], 'Ask nothing'],
    // What was dropped before the dialog was opened is forgotten.
    [amountIn('dialog'), ['Tab', 'x', 1100, 'Enter', 600, 'Enter'], 'Ask nothing'],
  ],
  'Enter pressed again does the same as before, or nothing': [
    [SAVE, ['Tab', 'Enter', 'Enter'], 'Save'],
    [SAVE, ['Tab', 'Enter', 500, 'Enter'], 'Save Open'],
    // Another rule has kept the second one out.
    [SAVE.replace('>', ' data-adds="<p data-offer>">'), ['Tab', 'Enter', 'Enter', 250, 'Enter'], 'Save'],
    [DIGITS, ['Tab', 'Enter', 'Enter', 'Enter'], '1 1 1'],
    // The focus comes to another button half a second after the first Enter: nobody can have read that yet.
    [`<button data-leads-to="button + button">1</button><button>2</button>`, ['Tab', 'Enter', 600, 'Enter'], '1'],
    [`<button data-leads-to="button + button">1</button><button>2</button>`, ['Tab', 'Enter', 1000, 'Enter'], '1 2'],
  ],
  'a second click presses nothing that has changed since the first': [
    [DIGITS, ['1+20', '1+20', '1+20'], '1 1 1'],
    // Close to each other, they are a double tap for the browser.
    [DIGITS, ['1-5', '2+5'], '1 2'],
    [SAVE, ['Save+20', 'Save+20', 'Save+20'], 'Save'],
    ['<button aria-label="Take back 5" data-is-labelled="Take back 20">x</button>', ['x+20', 'x+20'], 'x'],
    // Somebody who has not moved has not seen that the button is another.
    [SAVE, ['Save+20', 300, 'Save+30'], 'Save'],
    [SAVE, ['Save+20', 300, 'Save+45'], 'Save Open'],
    [SAVE, ['Save+20', 500, 'Save+30'], 'Save Open'],
    [SAVE, ['Save+20', 'Shift', 500, 'Save+20'], 'Save Open'],
  ],
  'a second click leaves the focus where the first has led it': [
    [amountIn('dialog'), ['Ask+20', 'Ask+20', '5', 'Enter'], 'Ask 5'],
  ],
  'a press on a row does nothing just after that row has moved': [
    [rows('ABCD', 'AB'), ['A+20', 'B+20'], 'A B'],
    [rows('AB', 'ABC'), ['A+20', 'B+20'], 'A B'],
    [rows('ABCD', 'ABD'), ['A+20', 'B+20'], 'A B'],
    [`<input>${rows('AB', 'AB')}`, ['Tab', 'B+20'], 'B'],
    // Another one stands there now.
    [rows('ABCD', 'ABD'), ['A+20', 'C+20', 500, 'C+20'], 'A D'],
    [rows('ABC', 'BC'), ['A+20', 'B+20', 500, 'B+20'], 'A C'],
    [rows('AB', 'AC'), ['A+20', 'B+20', 500, 'B+20'], 'A C'],
  ],
  'Enter adds nothing new before a person can have read what': [
    ['<button data-adds="<p data-offer>">1</button>', ['Tab', 'Enter', 'Enter', 500, 'Enter'], '1 1'],
    ['<button data-adds="<p><b data-offer>">1</button>', ['Tab', 'Enter', 'Enter'], '1'],
    // A choice is marked, and Enter picks that one.
    ['<button data-adds="<p data-offer>" aria-activedescendant="x">1</button>', ['Tab', 'Enter', 'Enter'], '1 1'],
  ],
  'a key that opens a dialog writes and presses nothing there': [
    ['<input data-opens="dialog"><dialog><button autofocus>Yes</button></dialog>', ['Tab', '5', 'Enter'], '5'],
  ],
  'a press waits for a part that is not ready': [
    ['<input data-waits="1">', ['Tab', '12', 'Enter'], '2'],
    ['<input data-waits="1">', ['Tab', '2', '1×4', 'Enter'], '2'],
    ['<button data-waits="click">1</button><button>2</button>', ['1+20', '2+20'], '2'],
    // Only the key waits: when it is given back, others wait behind it.
    ['<button data-waits="click">1</button>', ['Tab', 'Enter'], '1'],
  ],
}

const doPresses = async (presses: Presses): Promise<void> => {
  const touch = await page.context().newCDPSession(page)
  const keyboard = await openKeyboard(page)
  let now = Date.now()
  const wait = async (ms: number) => {
    now += ms
    await page.waitForTimeout(now - Date.now())
  }
  for (const one of presses) {
    if (typeof one === 'number') {
      await wait(one)
      continue
    }
    const [, button, edge, far] = /^(\w+)([+-])(\d+)$/.exec(one) ?? []
    const [key = '', times] = one.split('×')
    if (button) {
      // Its place is what counts: by then it may say something else.
      const { x, y, width } = places.get(button)!
      const touchPoints = [{ x: edge === '+' ? x + Number(far) : x + width - Number(far), y: y + 10 }]
      await touch.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints, timestamp: now / 1000 })
      await touch.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [], timestamp: now / 1000 })
    } else if (times) await holdDown(page, key, Number(times))
    else if (one.startsWith(BARCODE)) await scan(page, BARCODE, [one === ENDS_WITH_TAB ? 'Tab' : 'Enter'])
    else if (/^\d+$/.test(one)) {
      for (const digit of one) {
        await keyboard.press(digit, now)
        await wait(100)
      }
      continue
    } else await keyboard.press(one, now)
    if (times || one.startsWith(BARCODE)) now = Date.now()
    await wait(100)
  }
}

describe.each(Object.entries(RULES))('%s', (_, cases) => {
  test.each(cases)('%s, %j: "%s"', async (parts, presses, heard) => {
    await show(parts)
    await doPresses(presses)
    expect(await page.evaluate('heard.join(" ")')).toBe(heard)
  })
})
